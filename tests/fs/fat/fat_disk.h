// A small FAT volume that a test writes by hand, with two FATs and clusters of one sector, each full of its
// own letter:
//
//   cFatDisk disk(16);
//   disk.Chain({5, 9});
//   disk.Add(disk.Root(), {.name = "LETTER", .extension = "TXT", .cluster = 5, .size = 700});

#pragma once

#include "fs/fat/vfat.h"
#include "support/memory_io.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace tessaro {

struct sFatTestEntry {
    std::string_view name; // 8 characters at the most, and 3
    std::string_view extension = "";
    uint8_t attributes = 0x20;
    uint8_t caseFlags = 0;
    uint32_t cluster = 0;
    uint32_t size = 0;
    sDosTime modified = {(44 << 9) + (7 << 5) + 1, 12 << 11, 0};
};

struct cFatDisk {
    static constexpr uint32_t kRootCluster = 7; // of FAT32, with clusters before it

    // 12, 16 or 32 bits.
    explicit cFatDisk(int entryBits)
        : bits(entryBits), clusters(bits == 16 ? 4085 : 400), fatBlocks(bits == 16 ? 16 : 4),
          io(std::vector<uint8_t>((FirstBlock() + clusters) * kBlockSize))
    {
        uint8_t *const boot = Block(0);
        Put<uint16_t>(boot + 11, kBlockSize);
        boot[13] = 1;
        Put<uint16_t>(boot + 14, 8);
        boot[16] = 2;
        Put<uint16_t>(boot + 17, bits == 32 ? 0 : 16);
        Put<uint32_t>(boot + 32, FirstBlock() + clusters);
        if (bits == 32) {
            Put<uint32_t>(boot + 36, fatBlocks);
            Put<uint32_t>(boot + 44, kRootCluster);
            Put<uint16_t>(boot + 50, 6);
            std::memcpy(boot + 82, "FAT32   ", 8);
            Chain({kRootCluster});
        } else {
            Put(boot + 22, static_cast<uint16_t>(fatBlocks));
            std::memcpy(boot + 54, bits == 12 ? "FAT12   " : "FAT16   ", 8);
        }
        for (uint32_t cluster = 2; cluster < clusters + 2; ++cluster)
            std::memset(Cluster(cluster), LetterOf(cluster), kBlockSize);
        std::memset(Root(), 0, kBlockSize);
    }

    static char LetterOf(uint32_t cluster) { return static_cast<char>('a' + cluster % 26); } // 2 is 'c'

    uint8_t *Block(uint32_t number) { return io.Bytes().data() + size_t{number} * kBlockSize; }
    uint8_t *Cluster(uint32_t cluster) { return Block(FirstBlock() + cluster - 2); }
    uint8_t *Root() { return bits == 32 ? Cluster(kRootCluster) : Block(FirstBlock() - 1); }
    uint8_t *Fat(uint32_t copy) { return Block(8 + copy * fatBlocks); }

    void SetNext(uint32_t cluster, uint32_t value)
    {
        for (const uint32_t copy : {0u, 1u}) {
            uint8_t *const fat = Fat(copy);
            if (bits == 32)
                Put(fat + 4 * cluster, value);
            else if (bits == 16)
                Put(fat + 2 * cluster, static_cast<uint16_t>(value));
            else {
                uint8_t *const pair = fat + cluster * 3 / 2;
                const uint16_t before = cByteView(pair, 2).U16(0);
                Put(pair, static_cast<uint16_t>(cluster % 2 != 0 ? (before & 0xF) | value << 4
                                                                 : (before & 0xF000) | (value & 0xFFF)));
            }
        }
    }
    void Chain(const std::vector<uint32_t> &chain)
    {
        for (size_t i = 0; i < chain.size(); ++i)
            SetNext(chain[i], i + 1 < chain.size() ? chain[i + 1] : 0x0FFFFFFF);
    }

    // Writes the entry into the first free place of a folder's sector.
    void Add(uint8_t *folder, const sFatTestEntry &entry)
    {
        uint8_t *const at = FreePlace(folder);
        std::memset(at, ' ', 11);
        std::ranges::copy(entry.name, at);
        std::ranges::copy(entry.extension, at + 8);
        at[11] = entry.attributes;
        at[12] = entry.caseFlags;
        Put(at + 20, static_cast<uint16_t>(entry.cluster >> 16));
        Put(at + 22, entry.modified.time);
        Put(at + 24, entry.modified.date);
        Put(at + 26, static_cast<uint16_t>(entry.cluster));
        Put(at + 28, entry.size);

        const uint8_t sum = cFatDirEntry({at, kFatEntrySize}).GetNameSum(*at);
        for (uint8_t *piece = at; piece != folder && piece[11 - 32] == 0x0F; piece -= 32)
            piece[13 - 32] = sum;
    }
    // The pieces of a long name that belongs to the entry that is added next.
    void AddLongName(uint8_t *folder, std::u16string name, bool isDeleted = false)
    {
        const size_t pieces = (name.size() + 12) / 13;
        if (name.size() % 13 != 0)
            name += u'\0';
        name.resize(pieces * 13, u'\xFFFF');
        for (size_t piece = pieces; piece-- > 0;) {
            uint8_t *const at = FreePlace(folder);
            const char16_t *const characters = name.data() + piece * 13;
            at[0] = isDeleted ? 0xE5 : static_cast<uint8_t>(piece + 1 + (piece + 1 == pieces ? 0x40 : 0));
            at[11] = 0x0F;
            std::memcpy(at + 1, characters, 10);
            std::memcpy(at + 14, characters + 5, 12);
            std::memcpy(at + 28, characters + 11, 4);
        }
    }
    void AddDots(uint32_t cluster, uint32_t above)
    {
        std::memset(Cluster(cluster), 0, kBlockSize);
        Add(Cluster(cluster), {.name = ".", .attributes = 0x10, .cluster = cluster});
        Add(Cluster(cluster), {.name = "..", .attributes = 0x10, .cluster = above});
    }

    template <class Number> static void Put(uint8_t *at, Number value)
    {
        std::memcpy(at, &value, sizeof value);
    }

    uint32_t FirstBlock() const { return 8 + 2 * fatBlocks + (bits == 32 ? 0 : 1); }
    static uint8_t *FreePlace(uint8_t *folder)
    {
        while (*folder != 0)
            folder += 32;
        return folder;
    }

    const int bits;
    const uint32_t clusters;
    const uint32_t fatBlocks;
    cMemoryIO io;
};

} // namespace tessaro
