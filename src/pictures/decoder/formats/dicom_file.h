// The elements of a DICOM file, which begin at byte 132:
//
//   u16 group, u16 element, two letters of a type, u16 length (or 0, and a u32 for the long types), value
//
// Behind group 2 the transfer syntax holds, which may leave out the type (the length is a u32 then) or be
// big-endian. A length of all ones is followed by items up to a delimiter.

#pragma once

#include "pictures/decoder/input.h"

#include <map>
#include <optional>

namespace tessaro {

class cDicomFile {
public:
    enum class eCoding { Plain, Runs, Jpeg, Jpeg2000, Unknown };

    explicit cDicomFile(cPictureInput &input);

    // Values of elements outside all sequences, by group << 16 | element. One that is missing is empty or 0.
    std::string_view GetText(uint32_t tag) const;
    std::optional<double> GetDecimal(uint32_t tag) const; // the first of several
    uint16_t GetWord(uint32_t tag, size_t index = 0) const;
    size_t GetLength(uint32_t tag) const { return GetValue(tag).Size(); }

    bool IsBigEndian() const { return isBigEndian_; }
    eCoding GetCoding() const;
    int GetFrameCount() const;
    // As it is coded, or as much of it as there is. Plain frames are that long.
    std::vector<uint8_t> ReadFrame(int frame, uint64_t plainLength) const;

private:
    struct sElement {
        uint32_t tag;
        uint32_t length;
    };

    cByteView GetValue(uint32_t tag) const;
    std::optional<sElement> ReadElementHead();

    cPictureInput &input_;
    std::map<uint32_t, std::vector<uint8_t>> values_;
    bool isBigEndian_ = false;
    uint64_t pixelsAt_ = 0; // 0 without any
    bool hasFragments_ = false;
};

} // namespace tessaro
