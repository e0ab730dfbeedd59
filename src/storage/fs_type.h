// The kinds of file systems: readers report them, scans filter by them, people see their names. Many have no
// reader. Saved scans keep the numbers.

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
    Gfs = 16,
    Search = 17,
    Zfs = 18,
    Distributed = 19,
    LinuxJfs = 20,
    AixJfs1 = 21,
    Btrfs = 22,
    Recovered = 23,
    Nss = 24,
    ExFat = 25,
    ReFs = 26,
    CentraVision = 27,
    Eafs = 28,
    Htfs = 29,
    Dtfs = 30,
    AixJ2fs = 31,
    Gpfs = 32,
    VxFs4 = 33,
    VxFs6 = 34,
    ZeteraSan = 35,
    Wafl = 36,
    ReFs3 = 37,
    Apfs = 38,
    IExt = 39,
    ECryptFs = 40,
    Vmfs6 = 41,
    NxFs = 42,
    Video = 43,
    Wfs = 44,
    Dhfs = 45,
    Hikvision = 46,
    Bkfl = 47,
    Mdfs = 48,
    Database = 49,
    F2fs = 50,
    Hpfs = 51,
    Dvfe = 52,
    MirageStorage = 53,
    Rsfs = 54,
    TangoStorage = 55,
    Qzfs = 56,
};

std::u16string_view GetFsTypeName(eFsType type);

} // namespace tessaro
