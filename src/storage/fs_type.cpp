#include "storage/fs_type.h"

#include <cstddef>
#include <iterator>

namespace tessaro {
namespace {

// The name of each type, by its code. Many are known by name only.
constexpr std::u16string_view kNames[] = {
    u"Unknown",
    u"NTFS",
    u"Ext2/3/4",
    u"UFS",
    u"UFS (big endian)",
    u"Adaptec UFS",
    u"FAT",
    u"FAT32",
    u"SGI XFS",
    u"HFS",
    u"HFS+",
    u"ISO9660",
    u"NWFS",
    u"ReiserFS",
    u"UDF",
    u"VMFS",
    u"GFS",
    u"Reconstructed",
    u"ZFS",
    u"VYM Distributed",
    u"Linux JFS",
    u"AIX/Legacy JFS1",
    u"Btrfs",
    u"Recovered",
    u"Novell Storage Services",
    u"ExFAT",
    u"ReFS",
    u"CentraVision",
    u"EAFS",
    u"HTFS",
    u"DTFS",
    u"AIX J2FS",
    u"IBM GPFS",
    u"VxFS4",
    u"VxFS6/7",
    u"Zetera Z-SAN",
    u"NetApp WAFL",
    u"ReFS3",
    u"APFS",
    u"iEXT",
    u"eCryptFS filter",
    u"VMFS6",
    u"Urive NxFS",
    u"Video",
    u"WFS",
    u"DHFS",
    u"HIKvision",
    u"BKFL",
    u"MDFS",
    u"Database",
    u"F2FS",
    u"HPFS",
    u"dVfE",
    u"Mirage Storage",
    u"Rsfs",
    u"Tango Storage",
    u"QZFS",
};

} // namespace

std::u16string_view GetFsTypeName(eFsType type)
{
    const auto code = static_cast<size_t>(type);
    return code < std::size(kNames) ? kNames[code] : kNames[0];
}

} // namespace tessaro
