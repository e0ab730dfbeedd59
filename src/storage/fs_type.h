// The kinds of file systems: readers report them, scans filter by them, people see their names.

#pragma once

#include <string_view>

namespace tessaro {

enum class eFsType {
    Unknown = 0,
    Ntfs = 1,
    Ext = 2,
    Ufs = 3,
    UfsBigEndian = 4,
    AdaptecUfs = 5,
    Fat = 6,
    Fat32 = 7,
    Xfs = 8,
    Hfs = 9,
    HfsPlus = 10,
    Iso9660 = 11,
    Nwfs = 12,
    ReiserFs = 13,
    Udf = 14,
    Vmfs = 15,
    Search = 17,
    Zfs = 18,
    LinuxJfs = 20,
    AixJfs1 = 21,
    Btrfs = 22,
    Recovered = 23,
    Nss = 24,
    ExFat = 25,
    ReFs = 26,
    Eafs = 28,
    Htfs = 29,
    Dtfs = 30,
    AixJ2fs = 31,
    Gpfs = 32,
    ReFs3 = 37,
    Apfs = 38,
    Vmfs6 = 41,
    NxFs = 42,
};

std::u16string_view GetFsTypeName(eFsType type);

} // namespace tessaro
