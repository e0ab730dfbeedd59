/*
 * Checks PassesFilter() with a table in which each case pairs options with the names that should
 * pass. The same four objects go through every case in a fixed order, so names are compared as
 * ordered lists.
 */
#include "copyout/job/copy_filter.h"

#include "support/fs/fake_vfs.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(CopyFilter, LeavesOutWhatTheOptionsSay)
{
    cFakeVFS files;
    const auto object = [&files](std::u16string_view name, uint64_t size, uint32_t modified) {
        cFSObject made = files.Add(name).object;
        made.size = size;
        made.modified = modified;
        made.fileSystem = &files;
        return made;
    };
    const cFSObject objects[] = {object(u"letter.DOC", 10, 100), object(u"photo.jpg", 2000, 200),
                                 object(u"undated.jpg", 0, kNoTime), object(u"pictures/", 0, 100)};
    using cNames = std::vector<std::u16string>;
    // The letter has exactly 10 bytes and the date 100, so it shows that minSize and notNewerThan
    // include their own value. A file without a date passes both limits of time. The folder passes
    // limits of size and date and also copyExisting, and masks concern it only with
    // masksApplyToFolders, but a skip rule can leave it out.
    const struct {
        sCopyFilterOptions options;
        cNames passed;
    } cases[] = {
        {{}, {u"letter.DOC", u"photo.jpg", u"undated.jpg", u"pictures"}},
        {{.minSize = 10, .maxSize = 1999}, {u"letter.DOC", u"pictures"}},
        {{.notOlderThan = 101}, {u"photo.jpg", u"undated.jpg", u"pictures"}},
        {{.notNewerThan = 100}, {u"letter.DOC", u"undated.jpg", u"pictures"}},
        {{.includeMasks = u"*.doc;p*"}, {u"letter.DOC", u"photo.jpg", u"pictures"}},
        {{.includeMasks = u"*.doc;p*", .masksCaseSensitive = true}, {u"photo.jpg", u"pictures"}},
        {{.excludeMasks = u"p*"}, {u"letter.DOC", u"undated.jpg", u"pictures"}},
        {{.excludeMasks = u"p*", .masksApplyToFolders = true}, {u"letter.DOC", u"undated.jpg"}},
        {{.skipRules = {[](const cFSObject &one) { return one.size == 0; }}}, {u"letter.DOC", u"photo.jpg"}},
        {{.copyExisting = false}, {u"pictures"}},
    };
    for (const auto &[options, passed] : cases) {
        cNames found;
        for (const cFSObject &one : objects) {
            if (PassesFilter(one, options))
                found.push_back(one.name);
        }
        EXPECT_EQ(found, passed);
    }
}

} // namespace
} // namespace tessaro
