// What the program and its decoder say to each other. A decoder answers one question and ends.
//
//   decoder                          program
//   Ready                    -->                      it is confined
//                            <--     sQuestion
//   Read (number, offset)    -->                      at any time
//                            <--     u32 count, bytes
//   Count (number)           -->                      the answer to eQuestion::Count; to the others:
//   Page, sStoredPage        -->
//                            <--     sPageCut         of the stored page; or the end, when the size was all
//   Row (number), pixels     -->                      of the output, in any order, as many as can be had
//
// Both are built together, so records go as they lie in memory. The program trusts nothing that it gets.

#pragma once

#include "pictures/common/formats.h"
#include "pictures/common/page.h"

namespace tessaro {

// A thumbnail may be made of a smaller picture that the file holds. A size is what the file states, whether
// or not it has the pixels.
enum class eQuestion { Count, Size, Page, Thumbnail };

struct sQuestion {
    uint64_t fileSize;
    ePictureFormat format;
    eQuestion kind;
    int64_t page;
};

struct sDecoderMessage {
    enum class eKind { Ready, Read, Count, Page, Row };

    eKind kind;
    uint32_t number = 0;
    uint64_t offset = 0;
};

constexpr uint32_t kLongestRead = 1 << 20;

template <class Item> std::span<uint8_t> BytesOf(std::span<Item> items)
{
    return {reinterpret_cast<uint8_t *>(items.data()), items.size_bytes()};
}
template <class Record> std::span<uint8_t> BytesOfRecord(Record &record)
{
    return BytesOf(std::span(&record, 1));
}

} // namespace tessaro
