// An APFS image that a test may change.

#pragma once

#include "fs/apfs/vapfs.h"
#include "io/raid/span_io.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <algorithm>
#include <cstring>

namespace tessaro {

// Holds the image in memory and edits it there, below the file system. Find and ForEachRecord
// locate what to change, Set changes it, and Mount reads the result.
class cApfsDisk {
public:
    static constexpr uint64_t kBlock = 4096;

    explicit cApfsDisk(const std::string &name = "apfs") : io(OpenImage(name)) {}

    // Anew, so that it sees the changes.
    cVAPFS &Mount()
    {
        record = sPartRecord(*io, 0, static_cast<uint64_t>(io->GetBlockCount()));
        // Replaces the reader, so a reference from an earlier Mount is dead. InodeOf, Leaves and
        // the methods that call them mount too.
        reader_ = std::make_unique<cVAPFS>();
        if (!reader_->Mount(record))
            throw std::runtime_error("the container does not mount");
        return *reader_;
    }

    std::span<uint8_t> Block(uint64_t block) const { return io->Span().subspan(block * kBlock, kBlock); }
    void Zero(uint64_t block) const { std::ranges::fill(Block(block), uint8_t{0}); }
    // Changes a number of an object, and mends its checksum.
    template <class Number> void Set(uint64_t position, Number value) const
    {
        // The value goes in first because the sum covers the changed block. It has to lie within
        // one block, or the next one would keep its old sum.
        std::memcpy(&io->Span()[position], &value, sizeof(value));
        const uint64_t sum = apfs::ComputeObjectChecksum(Block(position / kBlock));
        std::memcpy(Block(position / kBlock).data(), &sum, sizeof(sum));
    }
    // The blocks that hold objects of that type and subtype, whatever their flags.
    std::vector<uint64_t> Find(uint32_t type, uint32_t subtype = 0) const
    {
        std::vector<uint64_t> blocks;
        // Looks at the raw blocks, not at what the container refers to, so a copy no longer in use
        // is found as well.
        for (uint64_t block = 0; block < io->Span().size() / kBlock; ++block) {
            const apfs::cObject object(Block(block));
            if ((object.GetType() & 0xFFFF) == type && object.GetSubtype() == subtype)
                blocks.push_back(block);
        }
        return blocks;
    }
    uint64_t InodeOf(std::u16string_view path)
    {
        cVAPFS &reader = Mount();
        // A position in bytes from the start of the image, fit for Set.
        return static_cast<uint64_t>(reader.GetObjectRecordOffset(reader.FindObjectByPath(path, 0).value()));
    }
    void FlagAsCompressed(std::u16string_view path) { Set(InodeOf(path) + 68, uint32_t{0x20}); }

    // Of the first volume as it is now.
    apfs::cLeafIndex Leaves()
    {
        const cVAPFS::sVolEntry volume = Mount().GetVolumes().at(0);
        const apfs::sBlockSource blocks{kBlock, [this](uint64_t block, std::span<uint8_t> buffer) {
                                            std::ranges::copy(Block(block), buffer.begin());
                                            return true;
                                        }};
        return BuildLeafIndex(blocks, apfs::cObjectMap::ReadObjectMap(blocks, volume.objectMapTree),
                              volume.rootTreeId, volume.xid);
    }
    // With the position of each value.
    void ForEachRecord(apfs::eRecord type,
                       const std::function<void(const apfs::sRecord &, uint64_t)> &onRecord)
    {
        for (const apfs::sLeaf &leaf : Leaves()) {
            const apfs::cNode node = apfs::cNode::From(Block(*leaf.block)).value();
            for (uint32_t i = 0; i < node.GetCount(); ++i) {
                if (const apfs::sRecord found = node.GetRecord(i).value(); apfs::TypeOf(KeyOf(found)) == type)
                    onRecord(found, *leaf.block * kBlock + found.valueOffset);
            }
        }
    }

    // As if the block lay at the place of the tweak.
    void Encrypt(uint64_t block, uint64_t tweak, cByteView key) const
    {
        cAPFSDecrypt cipher;
        cipher.SetKey(key);
        // Sectors are numbered on from the tweak: with 8 in a block, tweak 1000 covers 8000 to
        // 8007.
        for (size_t i = 0; i < kBlock / kBlockSize; ++i) {
            const std::span<uint8_t> sector = Block(block).subspan(i * kBlockSize, kBlockSize);
            cipher.EncryptSector(sector, sector, tweak * (kBlock / kBlockSize) + i);
        }
    }
    // Every third extent looks as if it had been moved since.
    void EncryptVolume(cByteView key)
    {
        // Encryption waits until all tweaks are known, since after it the tree could no longer be
        // walked nor its checksums mended. The map also keeps a block that two extents share from
        // being encrypted twice.
        std::map<uint64_t, uint64_t> tweaks;
        ForEachRecord(apfs::eRecord::Extent, [&](const apfs::sRecord &extent, uint64_t position) {
            const uint64_t block = extent.value.U64(8);
            // Block 300 gets tweak 1300 and block 301 keeps 301; the further blocks of an extent
            // count on from there. Block 0 stands for a hole, which has nothing to encrypt.
            const uint64_t tweak = block % 3 == 0 ? block + 1000 : block;
            for (uint64_t i = 0; block != 0 && i < extent.value.U64(0) / kBlock; ++i)
                tweaks[block + i] = tweak + i;
            // Byte 7 is the top byte of the length read above, so this has to come after the loop.
            Set(position + 7, uint8_t{1});
            Set(position + 16, tweak);
        });
        for (const uint32_t type : {apfs::kRootNodeType, apfs::kNodeType}) {
            for (const uint64_t block : Find(type, apfs::kFileTreeType))
                tweaks[block] = block;
        }
        for (const auto &[block, tweak] : tweaks)
            Encrypt(block, tweak, key);
        // The volume blocks themselves stay plain, so their checksums can still be mended here.
        for (const uint64_t block : Find(apfs::kVolumeType))
            Set(block * kBlock + 264, uint64_t{8});
    }

    // Moves the only block of a file to a second device, and answers the two joined.
    std::unique_ptr<cBaseIO> MakeFusionDrive(std::u16string_view path)
    {
        const uint64_t number = Mount().FindObjectByPath(path, 0).value().id & apfs::kNumberMask;
        ForEachRecord(apfs::eRecord::Extent, [&](const apfs::sRecord &extent, uint64_t position) {
            if (apfs::NumberOf(KeyOf(extent)) != number)
                return;
            // The old place gets the zeros of the second device, so a reader that still looks
            // there cannot find the data. The new place is fixed, so one disk can move one file.
            std::ranges::swap_ranges(Block(extent.value.U64(8)), secondHalf_.Span().subspan(5 * kBlock));
            // Bit 50 of the block number points to the second device, and 5 is the block just
            // filled there.
            Set(position + 8, uint64_t{1} << 50 | 5);
        });
        cNestedIOResourceChain members;
        auto both = std::make_unique<cRaidJIO>();
        if (!members.AddMember(*io) || !members.AddMember(secondHalf_) || !both->Open(members, true))
            throw std::runtime_error("the halves do not join");
        return both;
    }

    std::unique_ptr<cMemoryIO> io;
    sPartRecord record;

private:
    // Comes after io and record so that it is destroyed before them.
    std::unique_ptr<cVAPFS> reader_;
    cMemoryIO secondHalf_{std::vector<uint8_t>(8 * kBlock)};
};

} // namespace tessaro
