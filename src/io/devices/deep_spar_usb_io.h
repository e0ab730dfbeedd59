// A disk behind a USB stabilizer, a device that keeps a dying disk from hanging the machine. It is read like
// any other; the stabilizer's driver has the settings, and switches the disk off and on.
//
// Without a disk the stabilizer shows a small one of its own, which counts as no blocks here.

#pragma once

#include "io/devices/control_channel.h"
#include "io/devices/stabilizer_settings.h"
#include "io/devices/storage_io_adapter.h"
#include "io/devices/win_hd_io.h"

#include <atomic>

namespace tessaro {

class cDeepSparUSBIO : public cWinHDIO, public cStorageIOAdapter {
public:
    // Whether the stabilizer's driver answers for the disk of this path.
    static bool ProbeAdapter(std::string_view path);

    cXInterface *QueryInterface(eInterface wanted) override;
    std::unique_ptr<cBaseIO> Clone() const override { return CloneAs(*this); }
    bool Open(const cBaseIoResource &number, bool readOnly) override;
    int64_t GetBlockCount() const override { return HasDrive() ? cWinHDIO::GetBlockCount() : 0; }
    _guardchar<char16_t> Describe() const override;

    bool SupportsAccessMode(eAccessMode mode) const override { return mode != eAccessMode::Ata; }
    std::optional<eAccessMode> GetForcedAccessMode() const override { return eAccessMode::Plain; }

    std::u16string_view GetAdapterName() const override;
    int32_t GetAdapterFlags() const override { return 0; }
    bool CanRestart() const override { return true; }
    bool CanStartStop() const override { return true; }
    bool RestartDevice(std::chrono::milliseconds pause) override;
    bool StartDevice() override;
    bool StopDevice() override;
    bool IsDeviceActive() override;
    bool GetOptions(cOptions &options) override;
    bool SetOptions(const cOptions &options) override;
    std::optional<uint64_t> GetOption(int32_t option) override;
    bool ProbeDisk() override { return drive_ && ProbeAdapter(drive_->Info().path); }
    bool HasDrive() const override;

private:
    // Shared by all clones.
    struct sConfig {
        static constexpr int32_t kNotSent = -1;

        std::atomic<int32_t> model = 0;
        std::atomic<int32_t> linkMode = kNotSent;
    };

    // Fetches the settings and the model.
    bool Refresh();
    std::optional<uint64_t> ReadOption(int32_t option) const;
    void TakeIdentityOfAdapter();

    std::shared_ptr<sConfig> config_; // null before the first refresh
    cStabilizerSettings settings_;
};

} // namespace tessaro
