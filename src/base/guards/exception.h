// A failed check of our own: an index outside its array, a promise that another part broke. Nothing else
// throws it, and only GuardedCall catches it; what can be expected to fail answers with a value instead.

#pragma once

#include <exception>
#include <source_location>
#include <string>

namespace tessaro {

class cException : public std::exception {
public:
    explicit cException(std::string message, std::source_location where = std::source_location::current())
        : message_(std::move(message)), where_(where)
    {
    }

    const char *what() const noexcept override { return message_.c_str(); }
    const std::source_location &Where() const { return where_; }

private:
    std::string message_;
    std::source_location where_;
};

} // namespace tessaro
