// Some kinds are told by a text anywhere in the data behind their header. A scan hands over the rest of its
// chunk, so in a folder of mails it would search the same megabytes for each of thousands of headers. This
// remembers where each text occurs next, and searches no byte twice.

#pragma once

#include "base/byte_view.h"

#include <vector>

namespace tessaro {

class cChunkSearch {
public:
    // The data that is examined next, and where in the source it begins. What was learned is kept as long as
    // this is a later part of the same chunk.
    void MoveTo(uint64_t offset, cByteView data)
    {
        if (offset <= offset_ || offset + data.Size() != end_)
            known_.clear();
        offset_ = offset;
        end_ = offset + data.Size();
    }

    // Where the text occurs first in that data, at `from` or later; or npos. The text is a literal.
    size_t Find(cByteView data, size_t from, std::string_view text);

private:
    struct sKnown {
        std::string_view text;
        uint64_t next; // in the source; UINT64_MAX when it occurs no more
    };

    uint64_t offset_ = 0;
    uint64_t end_ = 0;
    std::vector<sKnown> known_;
};

} // namespace tessaro
