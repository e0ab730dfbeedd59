#include "scan/store/vrfs_storage.h"

#include <gtest/gtest.h>

#include <map>

namespace tessaro {
namespace {

using namespace vrfs_flag;

constexpr uint64_t kRoot = 5;
constexpr uint32_t kDay = 86400;

cExtentMap Runs(std::initializer_list<std::pair<int64_t, uint64_t>> placesAndLengths)
{
    cExtentMap runs;
    for (const auto &[place, length] : placesAndLengths)
        runs.AppendRun(place, length);
    return runs;
}

struct sStore : cVFSRSharedMemoryStorageV4 {
    sStore() { ResetWithRoot(kRoot); }

    cVRFSObjPtr *File(uint64_t id, uint64_t parent, std::u16string_view name = {})
    {
        return PutFile(id, {parent, name, {kDay, kDay, kDay}}, Runs({{4096, 100}}));
    }

    // The path of every object below the root, as the tree has it.
    std::vector<std::string> Tree()
    {
        std::vector<std::string> paths;
        List(kRoot, "", paths);
        return paths;
    }
    void List(uint64_t folder, const std::string &path, std::vector<std::string> &paths)
    {
        for (const uint64_t id : FindObject(folder)->GetChildren()) {
            const cVRFSObjPtr &child = *FindObject(id);
            const std::string name(child.GetName());
            paths.push_back(path + (name.empty() ? '#' + std::to_string(id) : name));
            if (child.IsFolder())
                List(id, paths.back() + '/', paths);
        }
    }
};

using cPaths = std::vector<std::string>;

// --- What a worker found

TEST(VRFSStorage, KeepsWhatEvidenceOfEachKindSays)
{
    sStore store;
    const cExtentMap one = Runs({{4096, 100}});
    const cExtentMap several = Runs({{8192, 512}, {kSparse, 1024}, {0, 10}});
    const sVRFSTransform compressed{eVRFSTransform::NtfsCompressed, 65536};
    const std::string text = "content";
    const struct {
        int kind;
        cVRFSObjPtr *object;
        uint64_t size;
    } cases[] = {
        {1, store.PutFolder(101, {}), 0},
        {2, store.PutFolder(102, {.times = kDay}), 0},
        {11, store.PutFolder(111, {.times = {kDay, 2 * kDay, 3 * kDay}}), 0},
        {3, store.PutFile(103, {}, one), 100},
        {4, store.PutFile(104, {}, several), 1546},
        {5, store.PutFile(105, {.times = kDay}, one), 100},
        {6, store.PutFile(106, {.times = kDay}, several), 1546},
        {12, store.PutFile(112, {.times = {kDay, 2 * kDay, 3 * kDay}}, one), 100},
        {13, store.PutFile(113, {.times = {kDay, 2 * kDay, 3 * kDay}}, several), 1546},
        {15, store.PutFile(115, {.times = {kDay, 2 * kDay, 3 * kDay}}, one, compressed), 100},
        {19, store.PutFile(119, {.times = {kDay, 2 * kDay, 3 * kDay}}, several, compressed), 1546},
        {10, store.PutDataFile(110, {}, text), 7},
        {17, store.PutDataFile(117, {.times = {kDay, 2 * kDay, 3 * kDay}}, text), 7},
        {20, store.PutDataFile(120, {.times = kDay}, text, {eVRFSTransform::WindowsDedup, 0}, 9000), 9000},
        {21, store.PutSymbolicLink(121, {.times = {kDay, 2 * kDay, 3 * kDay}}, text, eFsTarget::File), 7},
        {22, store.PutHardLink(122, {}, 103), 0},
    };
    for (const auto &[kind, object, size] : cases) {
        SCOPED_TRACE(kind);
        ASSERT_NE(object, nullptr);
        EXPECT_EQ(object->GetKindNumber(), kind);
        EXPECT_EQ(object->GetSize(), size);
        EXPECT_EQ(object->GetModifyTime(), kVRFSKinds[kind].times == 0 || kind == 10 ? kNoTime : kDay);
        EXPECT_EQ(object->GetCreateTime(), kVRFSKinds[kind].times == 3 ? 3 * kDay : kNoTime);
        const bool isMadeUp = kind == 1 || kind == 3 || kind == 4;
        EXPECT_EQ(object->flags, isMadeUp ? kMadeUp : 0);
        const bool isInMemory = kVRFSKinds[kind].data == eVRFSData::Memory;
        EXPECT_EQ(object->GetData().Text(), isInMemory ? text : "");
        const cExtentMap &runs = size == 100 ? one : several;
        EXPECT_EQ(object->GetRunList(), object->IsFile() && !isInMemory ? runs : cExtentMap());
    }
    EXPECT_EQ(store.FindObject(115)->GetTransform().parameter, 65536u);
    EXPECT_EQ(store.FindObject(122)->GetHardLinkTarget(), 103u);
    EXPECT_EQ(store.PutFile(123, {}, {}), nullptr);
    EXPECT_EQ(store.FindObject(123), nullptr);
}

TEST(VRFSStorage, PoorerEvidenceNeverReplacesRicher)
{
    const cExtentMap one = Runs({{4096, 100}});
    const cExtentMap several = Runs({{8192, 512}, {0, 10}});
    const sVRFSTimes three{kDay, kDay, kDay};
    sStore store;

    cVRFSObjPtr *folder = store.PutFolder(10, {kRoot, u"a", {}});
    folder->flags |= kDeleted;
    EXPECT_EQ(store.PutFolder(10, {kRoot, u"b", kDay}), nullptr);
    EXPECT_EQ(store.PutFolder(10, {.times = three}), folder);
    EXPECT_EQ(folder->GetKindNumber(), 11);
    EXPECT_EQ(folder->flags, 0);
    EXPECT_EQ(folder->GetName(), "a");
    EXPECT_EQ(store.PutFolder(10, {kRoot, u"b", {}}), nullptr);
    EXPECT_EQ(store.PutFolder(10, {.name = u"b", .times = 2 * kDay}), folder);
    EXPECT_EQ(folder->GetName(), "b");
    EXPECT_EQ(folder->parent, kRoot);
    EXPECT_EQ(folder->GetModifyTime(), 2 * kDay);

    cVRFSObjPtr *file = store.PutFile(11, {kRoot, u"f", three}, one);
    EXPECT_EQ(store.PutFile(11, {}, one), nullptr);
    EXPECT_EQ(store.PutFile(11, {.times = three}, several), nullptr);
    EXPECT_EQ(store.PutFolder(11, {.times = three}), nullptr);
    EXPECT_EQ(store.PutFile(11, {.times = 2 * kDay}, Runs({{512, 7}})), file);
    EXPECT_EQ(file->GetFirstRunStart(), 512);
    EXPECT_EQ(file->GetSize(), 7u);

    cVRFSObjPtr *data = store.PutDataFile(12, {kRoot, u"d", kDay}, std::string_view("old"));
    EXPECT_EQ(store.PutDataFile(12, {.times = three}, std::string_view("new!")), data);
    EXPECT_EQ(data->GetKindNumber(), 10);
    EXPECT_EQ(data->GetData().Text(), "new!");

    store.EraseObject(11);
    EXPECT_EQ(store.FindObject(11), nullptr);
    EXPECT_EQ(store.PutFile(11, {}, several)->GetKindNumber(), 4);
}

} // namespace
} // namespace tessaro
