// What the readers of this folder share. All of them get a found file as a stream that may end anywhere and
// hold anything; they answer nothing for what they cannot make sense of, and never throw.

#pragma once

#include "base/containers/ordered_view.h"
#include "base/text/text.h"
#include "io/streams/file_io_target.h"

#include <optional>
#include <vector>

namespace tessaro {

// As many of these bytes as the stream gives. The length is the caller's to limit.
std::vector<uint8_t> ReadUpTo(cFileIOTarget &stream, uint64_t offset, uint64_t length);
// All of them, or none.
std::vector<uint8_t> ReadAllOf(cFileIOTarget &stream, uint64_t offset, uint64_t length);

// What a file says of itself; either may be missing.
struct sContentName {
    _guardchar<char16_t> name;
    uint32_t time = 0; // in Unix seconds, as the clock showed it where the file was written
    friend bool operator==(const sContentName &, const sContentName &) = default;
};

// No name is made of more bytes or characters than this.
constexpr size_t kLongestContentName = 200;

// The beginning of a text as a name.
_guardchar<char16_t> DecodeName(std::string_view bytes, int codePage);

// What follows the first such mark, up to any of the ends; nothing when the mark is not there.
std::optional<std::string_view> TextAfter(std::string_view text, std::string_view mark,
                                          std::string_view ends = {});

// The time of year, month, day, hour, minute and second; those that are missing at the end are 0. It is 0
// when there are fewer than `least`, or when no calendar or clock shows them.
uint32_t TimeFromFields(std::vector<int> fields, size_t least = 6);

} // namespace tessaro
