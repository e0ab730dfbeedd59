// The driver of a USB stabilizer, installed while it lives. It answers for the disk whose path is kDisk.

#pragma once

#include "base/byte_view.h"
#include "base/text/format.h"
#include "io/devices/control_channel.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

namespace tessaro {

// Answers control requests in place of a real driver and logs them for a test to check. Open gives
// a channel for two paths and null for others; a channel refers back to the fake, which must
// outlive it. Control passes the request to Answer, which picks a case by code and input bytes,
// fills the output or changes the public state, and returns the text that goes into requests.
class cFakeStabilizer : public cControlDriver {
public:
    static constexpr const char *kDisk = "/dev/stabilized";

    cFakeStabilizer() { InstallControlDriver(this); }
    ~cFakeStabilizer() override { InstallControlDriver(nullptr); }

    std::unique_ptr<cControlChannel> Open(std::string_view path) override
    {
        return path == kDisk || path == R"(\\.\DDDF)" ? std::make_unique<cChannel>(*this) : nullptr;
    }

    std::array<uint8_t, 256> settings{};
    uint8_t model = 0;
    bool isRunning = false;
    size_t probeLength = 256;
    size_t spoiltProbeByte = 255;
    std::vector<std::string> requests;

private:
    struct cChannel : cControlChannel {
        explicit cChannel(cFakeStabilizer &owner) : driver(owner) {}
        std::optional<size_t> Control(uint32_t code, std::span<const uint8_t> input,
                                      std::span<uint8_t> output) override
        {
            driver.requests.push_back(driver.Answer(code, input, output));
            // Only this code reports a length that the test chooses, whatever the size of the
            // output.
            return code == 0x220DB4 ? driver.probeLength : output.size();
        }
        cFakeStabilizer &driver;
    };

    std::string Answer(uint32_t code, cByteView input, std::span<uint8_t> output)
    {
        if (code == 0x220C84 && input.U8(0) == 5 && input.U16(66) == 0xFFFE) {
            std::ranges::copy(settings, output.begin());
            return "read";
        }
        // Takes what the read case above left over, so that case must stay first. The input
        // replaces the start of settings and may hold at most 256 bytes.
        if (code == 0x220C84) {
            std::ranges::copy(input, settings.begin());
            return "write";
        }
        if (code == 0x220C88 && input.U32(0) == 0xFFFFFFFE) {
            output[536] = isRunning;
            return "state";
        }
        if (code == 0x220C9C && input.U32(0) == 0xFFFFFFFE) {
            std::ranges::copy(cByteView(std::string_view("S123")), output.begin() + 6);
            output[128] = model;
            return "about";
        }
        if (code == 0x220CAC && input.U16(4) == 3 && input.U32(64) == 0xFFFFFFFE) {
            // Command 6 starts it and any other stops it; the next state request shows that in
            // byte 536.
            isRunning = input.U8(44) == 6;
            return FormatText("command %d", input.U8(44));
        }
        if (code == 0x220CB4 && input.U16(2) == 0xFFFE)
            return FormatText("link %X %d", input.U16(0), input.U32(4));
        if (code == 0x220DB4) {
            output[4] = 1;
            // Flips one bit of what the output already holds there, so the other bytes stay as the
            // caller sent them, but for byte 4.
            output[spoiltProbeByte] ^= 2;
            return "probe";
        }
        return "unknown";
    }
};

} // namespace tessaro
