// The records of one file: the base record, and the others that its attribute list names.

#pragma once

#include "fs/ntfs/attribute_list.h"
#include "fs/ntfs/mft.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace tessaro {

class cNtfsFileRecords {
public:
    // The base record must stay while this is used. Without a list that is longer, the file has what its base
    // record holds.
    cNtfsFileRecords(cNtfsMft &mft, uint64_t number, const cNtfsMftRecord &base,
                     uint64_t longestList = kLongestNtfsAttributeList)
        : mft_(mft), number_(number), base_(base), longestList_(longestList)
    {
    }
    cNtfsFileRecords(const cNtfsFileRecords &) = delete;
    cNtfsFileRecords &operator=(const cNtfsFileRecords &) = delete;

    cNtfsMft &GetMft() const { return mft_; }
    uint64_t GetNumber() const { return number_; }
    const cNtfsMftRecord &GetBase() const { return base_; }
    // Empty when the base record holds everything.
    cNtfsAttributeList GetList();
    // How many bytes of it had to be read so far.
    uint64_t GetListSize() const { return listSize_; }

    // The fragment of an attribute that begins with this cluster, in whichever record it stands. It stays
    // until the next call.
    std::optional<cNtfsAttribute> Find(eNtfsAttribute type, std::u16string_view name = {}, uint64_t vcn = 0);
    // Whether an attribute that was not found stood where the file's records are lost, or may have done so.
    bool IsLost(eNtfsAttribute type);
    // Where a part of the attribute that was found last lies on the volume.
    int64_t MapToDevice(cByteView part) const;
    // How many bytes of it are whole; see cNtfsMftRecord.
    uint64_t CountWhole(cByteView part) const
    {
        return (isFoundInBase_ ? base_ : extension_).CountWhole(part);
    }

    // The name that people see. It too is valid until the next call.
    std::optional<cNtfsFileName> FindFileName();

private:
    // The record that holds the fragment by the list.
    std::optional<uint64_t> FindInList(eNtfsAttribute type, std::u16string_view name, uint64_t vcn);
    bool OpenExtension(uint64_t number);

    cNtfsMft &mft_;
    uint64_t number_;
    const cNtfsMftRecord &base_;
    uint64_t longestList_;
    std::optional<std::vector<uint8_t>> list_;
    uint64_t listSize_ = 0;
    // The extension record that was read last.
    cNtfsMftRecord extension_;
    uint64_t extensionNumber_ = kNone;
    bool isFoundInBase_ = true;

    static constexpr uint64_t kNone = UINT64_MAX;
};

} // namespace tessaro
