#include "copyout/target/target_names.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(TargetNames, AreWhatAPersonWouldWrite)
{
    EXPECT_EQ(MakeTargetFileName(u"", 42), u"object00000042");
    EXPECT_EQ(MakeTargetFileName(u"cafe\u0301.txt", 42), u"café.txt"); // as Macs store it
    EXPECT_EQ(NumberedName(u"archive.tar.gz", 1, eNumberAt::BeforeExtension), u"archive.tar(1).gz");
    EXPECT_EQ(NumberedName(u"README", 12, eNumberAt::BeforeExtension), u"README(12)");
    EXPECT_EQ(NumberedName(u"folder.old", 2, eNumberAt::End), u"folder.old(2)");
}

} // namespace
} // namespace tessaro
