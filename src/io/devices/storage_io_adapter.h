// Hardware between the machine and a disk that has settings of its own, and may switch the disk off and on.

#pragma once

#include "io/base_io.h"

#include <chrono>
#include <map>

namespace tessaro {

class cStorageIOAdapter : public cXInterface {
public:
    // Values by the number of their option, whose meaning is the adapter's.
    using cOptions = std::map<int32_t, uint64_t>;

    // Empty before the adapter was asked anything.
    virtual std::u16string_view GetAdapterName() const = 0;
    virtual int32_t GetAdapterFlags() const = 0;

    virtual bool CanRestart() const { return false; }
    virtual bool CanStartStop() const { return false; }
    // Stops the disk if it runs, leaves it so for the pause, and starts it.
    virtual bool RestartDevice(std::chrono::milliseconds /*pause*/) { return false; }
    virtual bool StartDevice() { return false; }
    virtual bool StopDevice() { return false; }
    virtual bool IsDeviceActive() { return true; }

    // False when there are none to be had.
    virtual bool GetOptions(cOptions &options) = 0;
    // None is applied when one is unknown or out of its range.
    virtual bool SetOptions(const cOptions &options) = 0;
    bool SetOption(int32_t option, uint64_t value) { return SetOptions({{option, value}}); }
    virtual std::optional<uint64_t> GetOption(int32_t option) = 0;

    // Whether the adapter still answers for this disk, and whether a disk is plugged into it.
    virtual bool ProbeDisk() { return true; }
    virtual bool HasDrive() const { return true; }
};

} // namespace tessaro
