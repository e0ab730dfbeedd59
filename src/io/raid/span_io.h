// Members one behind the other (JBOD). The only array that can be written to.

#pragma once

#include "io/raid/raid_io.h"

namespace tessaro {

class cRaidJIO : public cRaidIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    // Only when one of its members is.
    bool IsRaidArray() const override;
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Span; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override;

private:
    std::vector<int64_t> starts_; // of each member in the array, and the array's end
};

} // namespace tessaro
