// A store in a stream, all of it in the order of the ids:
//
//   "VRFSV204", root u64, number of objects u48
//   object      kind u8, tag u24, id u64, parent u64, name, flags u32, then by kind:
//     folder      [t2 t3] t1, 1 u8, number of children u64, their ids; or just 0 u8
//     on disk     [t2 t3] [transform u8, parameter u64] t1, size u64, packed runs
//     in memory   [t2 t3] [transform u8, parameter u64, size u64] t1, length u32, data
//     hard link   target u64
//   attributes  id u64, {name, kind u8, length u32, value}..., 0 u8; after the last object an id of ones
//
// Times are u32, t1 the modification, t2 the access, t3 the creation, and 0 when unknown; a kind that keeps
// none writes none. The tags count the records, so that one that was lost or is not a record is noticed.
//
// A u8 before a name is its length. Where the name of any object is longer than 255 bytes, that is a u16 for
// all of them, and the stream begins with "VRFSV205".
//
// "VRFSV203" knows no parents and no ids of children: after a folder come its children themselves, each
// behind a 1 u8, and a 0 u8 behind the last. Such streams are only read.

#include "base/rounding.h"
#include "scan/store/packed_runs.h"
#include "scan/store/scan_state.h"
#include "scan/store/vrfs_storage.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

constexpr std::string_view kMagic = "VRFSV204";
constexpr std::string_view kMagicOfLongNames = "VRFSV205";
constexpr std::string_view kFormerMagic = "VRFSV203";
constexpr size_t kMostAttributeName = 255;

// The sequence of record tags, which writer and reader generate alike.
class cVRFSIOSeqGenV5 {
public:
    uint32_t NextTag()
    {
        const auto scattered = static_cast<int32_t>(counter_++ * 0x01000193u);
        return static_cast<uint32_t>(scattered / kDivisor) & 0xFFFFFF;
    }

private:
    static constexpr int32_t kDivisor = 0x2F1D;
    uint32_t counter_ = uint32_t{kDivisor} ^ 0x5A3C;
};

uint32_t Written(uint32_t time) { return time == kNoTime ? 0 : time; }

} // namespace

class cStoreWriter {
public:
    cStoreWriter(const cVFSRSharedMemoryStorageV4 &store, cScanStateWriter &out) : store_(store), out_(out) {}

    eScanState Write()
    {
        const std::vector<const cVRFSObjPtr *> objects = store_.GetObjects();
        const bool hasLongNames = std::ranges::any_of(
            objects, [](const cVRFSObjPtr *object) { return object->GetName().size() > UINT8_MAX; });
        lengthOfNames_ = hasLongNames ? 2 : 1;
        out_.Bytes(hasLongNames ? kMagicOfLongNames : kMagic);
        out_.Number(store_.GetRootId(), 8);
        out_.Number(objects.size(), 6);
        for (const cVRFSObjPtr *object : objects)
            WriteObject(*object);
        const bool isComplete = WriteAttributes();
        return out_.HasFailed() ? eScanState::StreamFailed
               : isComplete     ? eScanState::Done
                                : eScanState::Impossible;
    }

private:
    void WriteObject(const cVRFSObjPtr &object)
    {
        const sVRFSKind &kind = object.GetKind();
        out_.Number(object.GetKindNumber(), 1);
        out_.Number(tags_.NextTag(), 3);
        out_.Number(object.GetId(), 8);
        out_.Number(object.parent, 8);
        const std::string_view name = object.GetName().substr(0, UINT16_MAX);
        out_.Number(name.size(), lengthOfNames_);
        out_.Bytes(name);
        out_.Number(object.flags, 4);

        if (kind.times == 3) {
            out_.Number(Written(object.GetAccessTime()), 4);
            out_.Number(Written(object.GetCreateTime()), 4);
        }
        if (kind.isTransformed) {
            out_.Number(static_cast<uint64_t>(object.GetTransform().id), 1);
            out_.Number(object.GetTransform().parameter, 8);
            if (kind.data == eVRFSData::Memory)
                out_.Number(object.GetSize(), 8);
        }
        if (kind.times > 0)
            out_.Number(Written(object.GetModifyTime()), 4);
        WriteContent(object);
    }

    void WriteContent(const cVRFSObjPtr &object)
    {
        if (object.IsFolder()) {
            out_.Number(1, 1);
            out_.Records(object.GetChildren(), [this](uint64_t child) { out_.Number(child, 8); });
        } else if (object.IsHardLink()) {
            out_.Number(object.GetHardLinkTarget(), 8);
        } else if (object.GetKind().data == eVRFSData::Memory) {
            out_.Number(object.GetData().Size(), 4);
            out_.Bytes(object.GetData());
        } else {
            out_.Number(object.GetSize(), 8);
            out_.Bytes(PackRuns(object.GetRunList()));
        }
    }

    // Names stand in whole words of four bytes, as far as there is room for that.
    bool WriteAttributes()
    {
        uint64_t id = kNoObject;
        for (const auto &[key, attribute] : *store_.extAttrs_) {
            const std::string_view name = key.second;
            if (name.size() > kMostAttributeName)
                return false;
            if (key.first != id) {
                if (id != kNoObject)
                    out_.Number(0, 1);
                id = key.first;
                out_.Number(id, 8);
            }
            _guardchar<char> padded(name);
            padded.resize(std::clamp<size_t>(RoundUp(name.size(), 4), 1, kMostAttributeName));
            out_.ShortText(padded);
            out_.Number(static_cast<uint64_t>(attribute.kind), 1);
            out_.Number(attribute.value.Size(), 4);
            out_.Bytes(attribute.value);
        }
        if (id != kNoObject)
            out_.Number(0, 1);
        out_.Number(kNoObject, 8);
        return true;
    }

    const cVFSRSharedMemoryStorageV4 &store_;
    int lengthOfNames_ = 1;
    cScanStateWriter &out_;
    cVRFSIOSeqGenV5 tags_;
};

class cStoreReader {
public:
    cStoreReader(cVFSRSharedMemoryStorageV4 &store, cScanStateReader &in) : store_(store), in_(in) {}

    eScanState Read()
    {
        store_.ResetWithRoot(0);
        store_.EraseObject(0);
        const std::vector<uint8_t> magic = in_.Bytes(kMagic.size());
        lengthOfNames_ = cByteView(magic) == kMagicOfLongNames ? 2 : 1;
        if (lengthOfNames_ == 2 || cByteView(magic) == kMagic)
            ReadObjects();
        else if (cByteView(magic) == kFormerMagic)
            ReadFormerObjects();
        else
            state_ = eScanState::Damaged;
        ReadAttributes();
        if (cVRFSObjPtr *root = store_.FindObject(store_.rootId_))
            root->parent = store_.rootId_;
        return in_.HasFailed() ? eScanState::StreamFailed : state_;
    }

private:
    // A folder of the former format, while its children are read.
    struct sOpenFolder {
        cVRFSObjPtr &folder;
        std::vector<uint64_t> children;
    };

    bool IsGoingOn() const { return state_ == eScanState::Done && !in_.HasFailed(); }

    void ReadObjects()
    {
        const uint64_t root = in_.Number(8);
        if (root == kNoObject) {
            state_ = eScanState::Damaged;
            return;
        }
        store_.rootId_ = root;
        for (uint64_t left = in_.Number(6); left > 0 && IsGoingOn(); --left) {
            cVRFSObjPtr *object = ReadObject(std::nullopt);
            if (!object || !object->IsFolder() || in_.Number(1) == 0)
                continue;
            std::vector<uint64_t> children;
            in_.Records(8, [&](cByteView child) { return children.push_back(child.U64(0)), true; });
            SetChildren(*object, children);
        }
    }

    // Folders may lie in each other as deep as the stream is long.
    void ReadFormerObjects()
    {
        std::vector<sOpenFolder> open;
        uint64_t marker = 1;
        do {
            if (marker == 1) {
                cVRFSObjPtr *object = ReadObject(open.empty() ? 0 : open.back().folder.GetId());
                if (object && open.empty())
                    store_.rootId_ = object->GetId();
                else if (object)
                    open.back().children.push_back(object->GetId());
                if (object && object->IsFolder())
                    open.push_back({*object, {}});
            } else if (marker == 0) {
                SetChildren(open.back().folder, open.back().children);
                open.pop_back();
            } else {
                state_ = eScanState::Damaged;
            }
            marker = open.empty() ? 0 : in_.Number(1);
        } while (!open.empty() && IsGoingOn());
    }

    // Up to the children of a folder. Null when there is no object, or none that could be read.
    cVRFSObjPtr *ReadObject(std::optional<uint64_t> formerParent)
    {
        const uint64_t kind = in_.Number(1);
        if (kind == 0)
            return nullptr;
        if (kind >= kVRFSKinds.size())
            return Fail(eScanState::Impossible);
        if (in_.Number(3) != tags_.NextTag())
            return Fail(eScanState::OutOfStep);
        const uint64_t id = in_.Number(8);
        if (id == kNoObject)
            return Fail(eScanState::Damaged);
        if (!formerParent && store_.FindObject(id))
            return Fail(eScanState::IdTwice);

        store_.EraseObject(id);
        cVRFSObjPtr &object = store_.objects_[store_.SlotOf(id)];
        object.Become(static_cast<uint8_t>(kind));
        object.parent = formerParent ? *formerParent : in_.Number(8);
        const std::vector<uint8_t> name = in_.Bytes(in_.Number(lengthOfNames_));
        store_.SetName(object, cVRFSName(std::string(name.begin(), name.end()), false));
        object.flags = static_cast<uint16_t>(in_.Number(4) & ~uint64_t{vrfs_flag::kMet});
        ReadContent(object);
        return IsGoingOn() ? &object : nullptr;
    }

    void ReadContent(cVRFSObjPtr &object)
    {
        const sVRFSKind kind = object.GetKind();
        const bool isInMemory = kind.data == eVRFSData::Memory;
        if (kind.times == 3) {
            object.accessed_ = ReadTime();
            object.created_ = ReadTime();
        }
        uint64_t size = 0;
        if (kind.isTransformed) {
            object.transform_ = static_cast<eVRFSTransform>(in_.Number(1));
            object.transformParameter_ = in_.Number(8);
            size = isInMemory ? in_.Number(8) : 0;
        }
        if (kind.times > 0)
            object.modified_ = ReadTime();

        if (object.IsFolder())
            return;
        if (object.IsHardLink()) {
            object.target_ = in_.Number(8);
        } else if (isInMemory) {
            const std::vector<uint8_t> data = in_.Bytes(in_.Number(4));
            object.kept_ = store_.Keep(data);
            object.size_ = data.size();
            store_.SetSize(object, size);
        } else {
            ReadRuns(object);
        }
    }

    void ReadRuns(cVRFSObjPtr &file)
    {
        const bool isOneRun = file.GetKind().data == eVRFSData::OneRun;
        const uint64_t size = in_.Number(8);
        std::optional<cExtentMap> runs = UnpackRuns(in_);
        if (!runs) {
            Fail(eScanState::StreamFailed);
            return;
        }
        if (isOneRun && !runs->GetExtents().empty()) {
            if (runs->GetExtents().front().fileOffset != 0)
                Fail(eScanState::Damaged);
            runs->TruncateAt(runs->GetExtents().front().End());
        }
        store_.SetRunList(file, *runs);
        if (!isOneRun)
            store_.SetSize(file, size);
    }

    uint32_t ReadTime() { return TimeFromUnix(static_cast<uint32_t>(in_.Number(4))); }

    void SetChildren(cVRFSObjPtr &folder, const std::vector<uint64_t> &children)
    {
        // The former format may have used the id of an open folder again.
        if (!folder.IsFolder() || children.empty())
            return;
        const auto count = static_cast<uint32_t>(children.size());
        folder.children_ = store_.NewChildList(count);
        folder.childRoom_ = {count, count};
        std::ranges::copy(children, folder.children_);
    }

    void ReadAttributes()
    {
        while (IsGoingOn()) {
            const uint64_t id = in_.Number(8);
            if (id == kNoObject)
                return;
            if (!store_.GetExtAttrs(id).empty())
                state_ = eScanState::Damaged;
            for (_guardchar<char> name = in_.ShortText(); !name.empty() && IsGoingOn();
                 name = in_.ShortText()) {
                name.resize(name.find_last_not_of('\0') + 1);
                const auto kind = static_cast<sVRFSExtAttr::eKind>(in_.Number(1));
                const std::vector<uint8_t> value = in_.Bytes(in_.Number(4));
                if (store_.FindExtAttr(id, name) && !name.empty())
                    state_ = eScanState::Damaged;
                store_.PutExtAttr(id, name, kind, value);
            }
        }
    }

    std::nullptr_t Fail(eScanState state)
    {
        state_ = state;
        return nullptr;
    }

    cVFSRSharedMemoryStorageV4 &store_;
    cScanStateReader &in_;
    cVRFSIOSeqGenV5 tags_;
    int lengthOfNames_ = 1;
    eScanState state_ = eScanState::Done;
};

eScanState VRFSSaveState(const cVFSRSharedMemoryStorageV4 &store, cScanStateWriter &out)
{
    return cStoreWriter(store, out).Write();
}

eScanState VRFSLoadState(cVFSRSharedMemoryStorageV4 &store, cScanStateReader &in)
{
    return cStoreReader(store, in).Read();
}

} // namespace tessaro
