#include "scan/store/vrfs_object.h"

#include "base/text/utf8.h"
#include "scan/store/packed_runs.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace tessaro {
namespace {

constexpr uint32_t Kinds(std::initializer_list<int> numbers)
{
    uint32_t bits = 0;
    for (const int number : numbers)
        bits |= uint32_t{1} << number;
    return bits;
}

// Packed runs as a source of UnpackRuns.
struct sPacked {
    uint64_t Number(int bytes)
    {
        uint64_t number = 0;
        for (int i = 0; i < bytes; ++i)
            number |= uint64_t{packed.U8(at++)} << 8 * i;
        return number;
    }
    bool HasFailed() const { return at > packed.Size(); }

    cByteView packed;
    uint64_t at = 0;
};

} // namespace

// clang-format off
const std::array<sVRFSKind, 23> kVRFSKinds{{
    /*  0 */ {eVRFSObject::OnlyNamed, eVRFSData::None,    0, false, 0},
    /*  1 */ {eVRFSObject::Folder,    eVRFSData::None,    0, false, Kinds({1})},
    /*  2 */ {eVRFSObject::Folder,    eVRFSData::None,    1, false, Kinds({2, 11})},
    /*  3 */ {eVRFSObject::File,      eVRFSData::OneRun,  0, false, Kinds({3})},
    /*  4 */ {eVRFSObject::File,      eVRFSData::RunList, 0, false, Kinds({4})},
    /*  5 */ {eVRFSObject::File,      eVRFSData::OneRun,  1, false, Kinds({5, 12})},
    /*  6 */ {eVRFSObject::File,      eVRFSData::RunList, 1, false, Kinds({6})},
    /*  7 */ {eVRFSObject::File,      eVRFSData::RunMap,  1, false, Kinds({7})},
    /*  8 */ {eVRFSObject::File,      eVRFSData::OneRun,  1, true,  Kinds({8, 15})},
    /*  9 */ {eVRFSObject::File,      eVRFSData::RunList, 1, true,  Kinds({9})},
    /* 10 */ {eVRFSObject::File,      eVRFSData::Memory,  1, false, Kinds({10})},
    /* 11 */ {eVRFSObject::Folder,    eVRFSData::None,    3, false, Kinds({1, 2, 11})},
    /* 12 */ {eVRFSObject::File,      eVRFSData::OneRun,  3, false, Kinds({5, 12})},
    /* 13 */ {eVRFSObject::File,      eVRFSData::RunList, 3, false, Kinds({6, 13})},
    /* 14 */ {eVRFSObject::File,      eVRFSData::RunMap,  3, false, Kinds({7, 14})},
    /* 15 */ {eVRFSObject::File,      eVRFSData::OneRun,  3, true,  Kinds({8, 15})},
    /* 16 */ {eVRFSObject::File,      eVRFSData::RunList, 3, true,  Kinds({9, 16})},
    /* 17 */ {eVRFSObject::File,      eVRFSData::Memory,  3, false, Kinds({10, 17})},
    /* 18 */ {eVRFSObject::File,      eVRFSData::RunMap,  1, true,  Kinds({18})},
    /* 19 */ {eVRFSObject::File,      eVRFSData::RunMap,  3, true,  Kinds({18, 19})},
    /* 20 */ {eVRFSObject::File,      eVRFSData::Memory,  1, true,  Kinds({20})},
    /* 21 */ {eVRFSObject::File,      eVRFSData::Memory,  3, true,  Kinds({21})},
    /* 22 */ {eVRFSObject::HardLink,  eVRFSData::None,    0, false, Kinds({22})},
}};
// clang-format on

cVRFSName::cVRFSName(_guardchar<char> name, bool isInCodePage)
    : bytes_(std::move(name)), isInCodePage_(isInCodePage)
{
    bytes_.resize(UpToZero(bytes_).size());
    if (bytes_ == "." || bytes_ == "..")
        bytes_.clear();
}

cVRFSName cVRFSName::FromWide(std::u16string_view name) { return {WideToUtf8Text(name), false}; }

cVRFSName cVRFSName::UpToControl() const
{
    const auto isControl = [](char character) { return static_cast<unsigned char>(character) < 0x20; };
    const auto end = std::find_if(bytes_.begin(), bytes_.end(), isControl);
    return {_guardchar<char>(bytes_.begin(), end), isInCodePage_};
}

void cVRFSObjPtr::SetTimes(const sVRFSTimes &times)
{
    const int kept = std::min(times.count, GetKind().times);
    if (kept >= 1)
        modified_ = times.modified;
    if (kept == 3) {
        accessed_ = times.accessed;
        created_ = times.created;
    }
}

void cVRFSObjPtr::Become(uint8_t kind)
{
    SetKind(kind);
    if (IsFolder())
        children_ = nullptr;
    else if (IsHardLink())
        target_ = kNoObject;
    else if (GetKind().data == eVRFSData::OneRun)
        runStart_ = kSparse;
    else
        kept_ = nullptr;
}

void cVRFSObjPtr::LeaveTree()
{
    flags &= static_cast<uint16_t>(~(vrfs_flag::kLinked | vrfs_flag::kMet));
    if (IsFolder()) {
        children_ = nullptr;
        childRoom_ = {};
    }
}

cExtentMap cVRFSObjPtr::GetRunList() const
{
    cExtentMap runs;
    switch (GetKind().data) {
    case eVRFSData::OneRun:
        runs.AppendRun(runStart_, size_);
        break;
    case eVRFSData::RunList:
    case eVRFSData::RunMap: {
        sPacked packed{Kept(kept_)};
        runs = UnpackRuns(packed).value_or(cExtentMap());
        break;
    }
    default:
        break;
    }
    runs.SetGaps(isPartLost_ ? eGaps::Lost : eGaps::Holes);
    return runs;
}

int64_t cVRFSObjPtr::GetFirstRunStart() const
{
    return GetKind().data == eVRFSData::OneRun ? runStart_ : GetRunList().MapOffset(0);
}

cByteView cVRFSObjPtr::GetData() const
{
    return GetKind().data == eVRFSData::Memory ? Kept(kept_) : cByteView();
}

sVRFSTransform cVRFSObjPtr::GetTransform() const
{
    return GetKind().isTransformed ? sVRFSTransform{transform_, transformParameter_} : sVRFSTransform();
}

std::span<const uint64_t> cVRFSObjPtr::GetChildren() const
{
    if (!IsFolder())
        return {};
    return {children_, childRoom_.used};
}

cByteView cVRFSObjPtr::Kept(const uint8_t *kept)
{
    uint32_t length = 0;
    if (kept)
        std::memcpy(&length, kept, sizeof(length));
    return kept ? cByteView(kept + sizeof(length), length) : cByteView();
}

} // namespace tessaro
