// An array whose element access is checked. It is std::vector in everything else.
//
// One stray write ends the program, so whatever is indexed with a number that was computed from outside data
// stands in one of these.

#pragma once

#include "base/guards/exception.h"

#include <cstdint>
#include <vector>

namespace tessaro {

template <class T> class _typebuf : public std::vector<T> {
public:
    using std::vector<T>::vector;

    T &operator[](size_t index)
    {
        Check(index);
        return this->data()[index];
    }
    const T &operator[](size_t index) const
    {
        Check(index);
        return this->data()[index];
    }

private:
    void Check(size_t index) const
    {
        if (index >= this->size()) [[unlikely]]
            throw cException("_typebuf::Out of bounds");
    }
};

} // namespace tessaro
