// An array of several devices that reads as one. This class keeps the members; a layout says where each block
// lies on them, and how it is had when its member fails.
//
// A block that can neither be read nor rebuilt becomes a filler. A caller with a read map gets all its
// blocks, and the map tells the fillers. One without a map could not tell them from data: its read ends
// before the first filler, as it would before a bad sector of a disk.

#pragma once

#include "io/base_io.h"
#include "io/io_resource.h"

#include <span>

namespace tessaro {

class cIONodePool;

enum class eRaidLevel {
    None = 0,
    Span = 1,
    Raid0 = 3,
    Raid1 = 4,
    Raid3 = 5,
    Raid5 = 6,
    Raid6 = 7,
    AdaptecRaid6 = 8,
    Raid1E = 11,
    RaidZ = 12,
    Raid5EE = 13,
};

// A read of one member. Its blocks count from the first one that the array uses, here and everywhere below.
struct sIORequest {
    int32_t member;
    int64_t first;
    uint32_t count;
    uint8_t *buffer;
    uint32_t done = 0;
};

class cRaidIO : public cBaseIO {
public:
    static constexpr int32_t kMostMembers = 4096;

    // What a byte of a member is to the array.
    struct sArrayOffset {
        enum eStatus { Data, Nowhere, Parity };
        eStatus status = Nowhere;
        uint64_t offset = 0; // of data

        bool operator==(const sArrayOffset &) const = default;
    };

    ~cRaidIO() override;

    // The resource is a cNestedIOResourceChain without gaps, with placeholders for the missing members.
    // Layouts that have parameters are opened by their OpenWithLayout.
    bool Open(const cBaseIoResource &members, bool readOnly) override;
    void Close() override;

    bool IsSameSource(const cBaseIO &other) const override;
    bool IsRaidArray() const override { return true; }
    // More members were unplugged than the layout can do without.
    bool IsGone() const override;
    std::optional<sMapping> MapToUnderlying(uint64_t offset) override;
    std::vector<sPart> GetPartsOf(int64_t first, int64_t count) const override;
    int64_t GetBlockCount() const override { return blockCount_; }
    eIOKind GetIOKind() const override { return eIOKind::VirtualRaid; }
    eResourceKind GetResourceKind() const override { return eResourceKind::Members; }

    virtual eRaidLevel GetRaidLevel() const = 0;
    // The same level, parameters and number of members, whichever those are.
    bool HasSameLayout(const cRaidIO &other) const;
    sArrayOffset MemberToArrayOffset(int32_t member, uint64_t offset) const;

    const cNestedIOResourceChain &GetMembers() const { return members_; }
    int32_t GetMemberCount() const { return static_cast<int32_t>(slots_.size()); }
    bool IsMissing(int32_t member) const;
    bool HasMissingMembers() const { return members_.CountMissingMembers() > 0; }
    bool ContainsIO(const cBaseIO &io) const { return members_.ContainsSource(io); }
    // Puts a clone of the device in a member's place; null makes it a missing one. When the layout cannot
    // work with that, the answer is false and nothing has changed.
    bool SetMember(int32_t member, const cBaseIO *io, int64_t firstBlock = 0,
                   int64_t blockCount = cNestedIOResourceChain::kToTheEnd);

    // How many blocks the layouts without stripes of their own ask of a member at once. Answers what it
    // became.
    virtual uint32_t SetTransferLimit(uint32_t blocks);
    // From now on no thread but the caller's reads, in this array and in those that are its members.
    void DisableParallelReads();

protected:
    friend class cMemberBand;

    // Where a block of the array lies, and how many follow it there, itself included.
    struct sPlace {
        int32_t member;
        int64_t block;
        int64_t run;

        uint32_t Limit(uint32_t count) const { return run < count ? static_cast<uint32_t>(run) : count; }
    };

    cRaidIO();
    cRaidIO(const cRaidIO &other);

    template <class Layout> static std::unique_ptr<cBaseIO> CloneOf(const Layout &array)
    {
        auto clone = std::make_unique<Layout>(array);
        return clone->GetMemberCount() > 0 ? std::move(clone) : nullptr;
    }

    bool OpenArray(const cBaseIoResource &members, bool parallel, bool readOnly);

    // Called whenever the members have changed. The array's blocks, or nothing when the members do not suit.
    virtual std::optional<int64_t> Measure() = 0;
    virtual int32_t GetMostMissing() const { return 0; }
    // The other has the same level.
    virtual bool HasSameParameters(const cRaidIO & /*other*/) const { return true; }
    virtual sPlace Locate(int64_t block) const = 0;
    // The member exists.
    virtual sArrayOffset FindInArray(int32_t member, uint64_t offset) const = 0;

    // Reads the places one after the other, for the layouts that have each block once.
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

    // A missing member gives nothing, or zeros that the map marks.
    uint32_t ReadMember(int32_t member, int64_t first, uint8_t *buffer, uint32_t count,
                        cBitMap *readMap = nullptr);
    // Asks each once; with parallel reads, all members at the same time.
    void ReadRequests(std::span<sIORequest> requests);
    // Whether the member will give no block from this one on, however often it is asked.
    bool IsMemberOver(int32_t member, int64_t block) const;
    // Block `index` of a read is lost: a filler takes its place. Answers whether the read goes on behind it.
    bool PassLostBlock(uint8_t *buffer, uint32_t index, cBitMap *readMap) const;

    // The blocks of the shortest member that is there; nothing when too many are missing.
    std::optional<int64_t> GetShortestMember() const;
    cNestedIOResourceChain::sMember &GetMember(int32_t member) const
    {
        return *slots_[static_cast<size_t>(member)];
    }

    bool isParallel_ = false;
    uint32_t transferLimit_ = 128;

private:
    void ListSlots();
    bool TakeMembers();

    cNestedIOResourceChain members_;
    std::vector<cNestedIOResourceChain::sMember *> slots_; // the same by index
    int64_t blockCount_ = 0;
    std::unique_ptr<cIONodePool> pool_; // made by the first parallel read
};

} // namespace tessaro
