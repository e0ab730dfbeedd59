// How the first two steps name and picture storages and partitions.

#pragma once

#include "app/steps/common/wizard.h"
#include "gui/core/child_element.h"
#include "storage/storage_manager.h"

namespace tessaro {

// The systems that file systems belong to, in the order of their pictures.
enum class eFsFamily { Windows, Linux, Apple, Other };
// Nothing for a partition without a mounted file system.
std::optional<eFsFamily> GetFsFamily(const sPartRecord &record);

// "Data (NTFS)", or "NTFS" for a volume without a name. Empty without a mounted file system.
_guardchar<char16_t> DescribeFileSystem(const sPartRecord &record);
bool HasVolumeName(const sPartRecord &record);
// "BitLocker". Empty unless nothing on the partition can be read without a password.
std::u16string_view GetEncryption(const sPartRecord &record);

// In whole megabytes or gigabytes, or in tenths of terabytes. The patterns are three texts of the element's
// section, in this order.
_guardchar<char16_t> FormatSize(uint64_t sectors, const cChildElement &element, int megabytesText);
_guardchar<char16_t> FormatTerabytes(uint64_t sectors, std::u16string_view pattern);

// In the order of their tabs.
enum class eDiskGroup { Volumes, Disks, Virtual, Arrays };
eDiskGroup GetDiskGroup(const cBaseIO &io);

// With the texts of the disk step. Reads nothing from the device.
sDiskRow MakeDiskRow(const sStorage &storage, const cChildElement &step);

// Tables leave this much free before and between partitions. It held nobody's files, unless a former volume
// began before them.
constexpr uint64_t kLargestPadding = 4096;

// The items that hold no others, in the order of the tree.
std::vector<sPartRecord *> GetLeaves(const cPartTree &tree);

} // namespace tessaro
