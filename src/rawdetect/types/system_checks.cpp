#include "rawdetect/types/checks.h"

#include <algorithm>
#include <array>

namespace tessaro::raw_check {

// A Java class begins with the same four bytes; its version stands where this counts its architectures.
bool MachO(sRawProbe &probe) { return probe.data.U32Be(4) < 16; }

bool WindowsImage(sRawProbe &probe)
{
    const uint32_t at = probe.data.U32(60);
    const cByteView header = probe.data.Sub(at, 24);
    if (at < 64 || header.Size() < 24 || !header.StartsWith("PE"))
        return false;
    probe.nested = {header.U8(22), header.U8(23)};
    return true;
}

// Libraries have this flag too, and so pass for programs until their version resource names them.
bool WindowsProgram(sRawProbe &probe) { return (probe.data.U16(0) & 0x0002) != 0; }

bool WindowsLibrary(sRawProbe &probe) { return (probe.data.U16(0) & 0x2000) != 0; }

// A program that runs at any address has the type of a library, but names the loader that is to start it.
bool ElfProgram(sRawProbe &probe)
{
    constexpr uint16_t kFixedProgram = 2;
    constexpr uint32_t kLoaderName = 3;

    const cByteView file = probe.data;
    const bool isWide = file.U8(4) == 2;
    const uint64_t entrySize = file.U16(isWide ? 54 : 42);
    cByteView entries = file.Sub(isWide ? file.U64(32) : file.U32(28));
    for (uint16_t left = file.U16(isWide ? 56 : 44); left > 0; --left) {
        if (entries.U32(0) == kLoaderName)
            return true;
        entries = entries.Sub(entrySize);
    }
    return file.U16(16) == kFixedProgram;
}

// Many sectors end like an MBR. One that heads a disk has a GPT behind it, or begins like common boot code.
bool DiskImage(sRawProbe &probe)
{
    constexpr std::array<uint32_t, 4> kBootCodes = {0xFBBE007C, 0xFA31C08E, 0xFC31C08E, 0x33C08ED0};
    return probe.data.Sub(512).StartsWith("EFI PART") ||
           std::ranges::count(kBootCodes, probe.data.U32Be(0)) > 0;
}

} // namespace tessaro::raw_check
