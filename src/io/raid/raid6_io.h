// RAID6: two parities in each row. P is the sum of the data, Q the sum of the data with a coefficient for
// each member; controllers differ in how they choose those.

#pragma once

#include "io/raid/parity_io.h"

namespace tessaro {

// Which number k a data member has in its row.
enum class eCoefficientIndex { AmongData = 0, Member = 1, AfterParity = 2 };

enum class eCoefficientSource {
    Linear = 0, // k + 1
    PowersOfTwo = 1,
    Table = 2,
    TwoTables = 3, // P has coefficients too
    Given = 255,
};

struct sRaid6Coding {
    bool isPBeforeQ = true;
    uint8_t family = 0; // others keep their parity in parts of stripes, and cannot be opened
    ePolynomial polynomial = ePolynomial::X11D;
    eCoefficientIndex index = eCoefficientIndex::AfterParity;
    eCoefficientSource source = eCoefficientSource::PowersOfTwo;
    std::vector<uint8_t> given{};

    bool operator==(const sRaid6Coding &) const = default;
};

class cRaid6IO : public cParityRaidIO {
public:
    cRaid6IO() : cParityRaidIO(2) {}
    bool OpenWithLayout(const cBaseIoResource &members, const sParityLayout &layout,
                        const sRaid6Coding &coding, bool parallel, bool readOnly);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid6; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    bool HasSameParameters(const cRaidIO &other) const override;
    int64_t PlaceParity(int64_t step) const override;
    sParityEquations GetEquations(int64_t row) const override;

private:
    std::optional<sParityEquations::sWeight> GetWeight(uint32_t index) const;

    sRaid6Coding coding_;
};

// RAID5EE: laid out as RAID6, with a spare stripe in the place of Q.
class cAdaptecRaid5EEIO : public cRaid6IO {
public:
    bool OpenRaid5EE(const cBaseIoResource &members, eParityLayout kind, uint32_t stripeBlocks);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid5EE; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return 1; }
    sParityEquations GetEquations(int64_t row) const override;
};

} // namespace tessaro
