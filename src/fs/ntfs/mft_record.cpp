#include "fs/ntfs/mft_record.h"

#include "fs/core/fs_time.h"
#include "fs/ntfs/sector_ends.h"

namespace tessaro {

// --- Attributes

bool cNtfsAttribute::IsThere() const
{
    if (GetType() == eNtfsAttribute::End || bytes_.U32(4) == 0 || bytes_.U8(8) > 1)
        return false;
    return IsResident() ? bytes_.Has(bytes_.U16(20), bytes_.U32(16)) : bytes_.Has(bytes_.U16(32), 0);
}

cByteView cNtfsAttribute::GetValue() const
{
    return IsResident() ? bytes_.Sub(bytes_.U16(20), bytes_.U32(16)) : cByteView();
}

cByteView cNtfsAttribute::GetRunList() const
{
    return IsResident() ? cByteView() : bytes_.Sub(0, bytes_.U32(4)).Sub(bytes_.U16(32));
}

// --- Records

bool cNtfsMftRecord::Load(cByteView bytes)
{
    bytes_.clear();
    const uint32_t used = bytes.U32(24);
    const bool isRecord = (bytes.StartsWith("FILE") || bytes.StartsWith("BAAD")) && used != 0 &&
                          used <= bytes.Size() && bytes.U32(28) == bytes.Size() &&
                          bytes.U16(20) < bytes.Size();
    if (!isRecord)
        return false;
    bytes_.assign(bytes.begin(), bytes.end());
    if (!RestoreSectorEnds(bytes_))
        bytes_.clear();
    return !bytes_.empty();
}

std::optional<cNtfsAttribute> cNtfsMftRecord::Find(eNtfsAttribute type, std::u16string_view name,
                                                   uint64_t vcn) const
{
    for (const cNtfsAttribute &attribute : GetAttributes()) {
        if (attribute.GetType() == type && attribute.GetName() == name &&
            (vcn == kAnyVcn || attribute.GetFirstVcn() == vcn))
            return attribute;
    }
    return std::nullopt;
}

std::optional<cNtfsFileName> cNtfsMftRecord::FindFileName() const
{
    std::optional<cNtfsFileName> best;
    for (const cNtfsAttribute &attribute : GetAttributes()) {
        const cNtfsFileName name(attribute.GetValue());
        if (attribute.GetType() == eNtfsAttribute::FileName && name.IsWhole() &&
            (!best || name.GetNameSpace() < best->GetNameSpace()))
            best = name;
    }
    return best;
}

int cNtfsMftRecord::CountLinks() const
{
    int links = GetBytes().U16(18);
    for (const cNtfsAttribute &attribute : GetAttributes()) {
        if (attribute.GetType() == eNtfsAttribute::FileName &&
            cNtfsFileName(attribute.GetValue()).GetNameSpace() == cNtfsFileName::Dos)
            --links;
    }
    return links;
}

cByteView cNtfsMftRecord::GetStandardInformation() const
{
    const auto information = Find(eNtfsAttribute::StandardInformation);
    return information ? information->GetValue() : cByteView();
}

sNtfsTimes cNtfsMftRecord::GetTimes(const cNtfsFileName &name) const
{
    const cByteView known = GetStandardInformation();
    const cByteView times = known.IsEmpty() ? name.GetBytes().Sub(8) : known;
    return {.modified = TimeFromWindows(times.U64(8)),
            .created = TimeFromWindows(times.U64(0)),
            .accessed = TimeFromWindows(times.U64(24))};
}

} // namespace tessaro
