#include "fs/ntfs/mft_record.h"

#include "base/rounding.h"
#include "fs/core/fs_time.h"
#include "fs/ntfs/boot_sector.h"
#include "fs/ntfs/sector_ends.h"

#include <algorithm>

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

uint64_t cNtfsAttribute::GetWrittenSize(uint32_t fileFlags) const
{
    constexpr uint32_t kSystemFile = 0x4;
    constexpr uint16_t kIsEncrypted = 0x4000;
    constexpr uint64_t kSectorSize = 512;
    uint64_t written = bytes_.U64(56);
    if ((bytes_.U16(12) & kIsEncrypted) != 0) // in whole sectors, or they cannot be decrypted
        written = RoundUp(written, kSectorSize);
    // Windows writes the stores of shadow copies past NTFS, which takes them for never written.
    return written == 0 && (fileFlags & kSystemFile) != 0 ? GetSize() : std::min(written, GetSize());
}

uint8_t cNtfsAttribute::GetCompressionUnit(uint32_t fileFlags) const
{
    constexpr uint16_t kIsCompressed = 0x00FF;
    constexpr uint32_t kFileIsCompressed = 0x800;
    const uint16_t flags = bytes_.U16(12);
    const bool isCompressed =
        flags != 0 ? (flags & kIsCompressed) != 0 : (fileFlags & kFileIsCompressed) != 0;
    return isCompressed ? bytes_.U8(34) : uint8_t{0};
}

uint32_t cNtfsAttribute::GetClusterSize() const
{
    const uint64_t clusters = IsResident() ? 0 : GetLastVcn() + 1;
    const uint64_t size = clusters == 0 ? 0 : GetAllocatedSize() / clusters;
    const bool isWhole = GetFirstVcn() == 0 && size * clusters == GetAllocatedSize();
    return isWhole && IsNtfsClusterSize(size) ? static_cast<uint32_t>(size) : 0;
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
    wholeBytes_ = CountWholeBytes(bytes);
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

bool cNtfsMftRecord::IsMeantBy(uint64_t reference, uint64_t folder, const cNtfsFileName &name) const
{
    constexpr uint16_t kInUse = 1;
    const uint64_t use = RecordUseOf(reference);
    if (use == 0 || use == GetBytes().U16(16))
        return true;
    if ((GetBytes().U16(22) & kInUse) == 0)
        return false;
    for (const cNtfsAttribute &attribute : GetAttributes()) {
        const cNtfsFileName own(attribute.GetValue());
        if (attribute.GetType() == eNtfsAttribute::FileName && own.GetParent() == folder &&
            own.GetNameBytes() == name.GetNameBytes())
            return true;
    }
    return false;
}

uint64_t cNtfsMftRecord::CountWhole(cByteView part) const
{
    return std::min<uint64_t>(part.Size(), wholeBytes_ - std::min(GetOffsetOf(part), wholeBytes_));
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

bool cNtfsMftRecord::IsFetchedWhenRead() const
{
    constexpr uint32_t kOffline = 0x1000;
    constexpr uint32_t kRecallOnDataAccess = 0x400000;
    return (GetStandardInformation().U32(32) & (kOffline | kRecallOnDataAccess)) != 0;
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
