// Where the cursor has been, to go back and forth. The oldest places give way to the new.

#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace tessaro {

class cPositionRing {
public:
    static constexpr int kCapacity = 4096;

    // It begins at position 0.
    cPositionRing() { places_[0] = 0; }

    // What lay ahead is forgotten.
    void Push(int64_t position)
    {
        Step(1);
        places_[index_] = position;
        places_[IndexAt(1)].reset();
    }
    // The step is -1 or 1.
    std::optional<int64_t> Peek(int step) const { return places_[IndexAt(step)]; }
    void Step(int step) { index_ = IndexAt(step); }

private:
    size_t IndexAt(int step) const { return (index_ + size_t(kCapacity + step)) % kCapacity; }

    std::array<std::optional<int64_t>, kCapacity> places_;
    size_t index_ = 0;
};

} // namespace tessaro
