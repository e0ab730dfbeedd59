#include "fs/ntfs/file_records.h"

namespace tessaro {

cNtfsAttributeList cNtfsFileRecords::GetList()
{
    if (!list_) {
        list_.emplace();
        // Bad sectors are marked, so that they cost only the list entries in them.
        cNTFSObj value(mft_.GetVolume(), eBadSectors::Mark);
        if (value.OpenAttribute(*this, eNtfsAttribute::AttributeList) && value.GetSize() <= longestList_) {
            listSize_ = value.GetSize();
            list_ = value.ReadAll(listSize_).value_or(std::vector<uint8_t>());
        }
    }
    return cNtfsAttributeList(*list_);
}

std::optional<cNtfsAttribute> cNtfsFileRecords::Find(eNtfsAttribute type, std::u16string_view name,
                                                     uint64_t vcn)
{
    const std::optional<cNtfsAttribute> inBase = base_.Find(type, name, vcn);
    isFoundInBase_ = inBase || type == eNtfsAttribute::AttributeList;
    if (isFoundInBase_)
        return inBase;

    const std::optional<uint64_t> record = FindInList(type, name, vcn);
    isFoundInBase_ = false; // GetList may have found the list itself there
    return record && OpenExtension(*record) ? extension_.Find(type, name, vcn) : std::nullopt;
}

std::optional<uint64_t> cNtfsFileRecords::FindInList(eNtfsAttribute type, std::u16string_view name,
                                                     uint64_t vcn)
{
    for (const cNtfsListEntry &entry : GetList()) {
        if (entry.GetType() == type && entry.GetFirstVcn() == vcn && entry.GetName() == name)
            return entry.GetRecord();
    }
    return std::nullopt;
}

bool cNtfsFileRecords::IsLost(eNtfsAttribute type)
{
    const cByteView used = base_.GetBytes();
    const bool isListLost = base_.Find(eNtfsAttribute::AttributeList) && GetList().begin() == GetList().end();
    return base_.CountWhole(used) < used.Size() || isListLost || FindInList(type, {}, 0);
}

int64_t cNtfsFileRecords::MapToDevice(cByteView part) const
{
    const uint64_t number = isFoundInBase_ ? number_ : extensionNumber_;
    const uint64_t offset = (isFoundInBase_ ? base_ : extension_).GetOffsetOf(part);
    return mft_.GetData().MapToDevice(number * mft_.GetRecordSize() + offset);
}

std::optional<cNtfsFileName> cNtfsFileRecords::FindFileName()
{
    if (const std::optional<cNtfsFileName> name = base_.FindFileName())
        return name;
    for (const cNtfsListEntry &entry : GetList()) {
        if (entry.GetType() == eNtfsAttribute::FileName)
            return OpenExtension(entry.GetRecord()) ? extension_.FindFileName() : std::nullopt;
    }
    return std::nullopt;
}

bool cNtfsFileRecords::OpenExtension(uint64_t number)
{
    if (number == extensionNumber_)
        return true;
    extensionNumber_ = mft_.ReadRecord(number, extension_) ? number : kNone;
    return extensionNumber_ != kNone;
}

} // namespace tessaro
