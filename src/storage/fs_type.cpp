#include "storage/fs_type.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace tessaro {
namespace {

constexpr std::pair<eFsType, std::u16string_view> kNames[] = {
    {eFsType::Unknown, u"Unknown"},
    {eFsType::Ntfs, u"NTFS"},
    {eFsType::Ext, u"Ext2/3/4"},
    {eFsType::Ufs, u"UFS"},
    {eFsType::UfsBigEndian, u"UFS (big endian)"},
    {eFsType::AdaptecUfs, u"Adaptec UFS"},
    {eFsType::Fat, u"FAT"},
    {eFsType::Fat32, u"FAT32"},
    {eFsType::Xfs, u"SGI XFS"},
    {eFsType::Hfs, u"HFS"},
    {eFsType::HfsPlus, u"HFS+"},
    {eFsType::Iso9660, u"ISO9660"},
    {eFsType::Nwfs, u"NWFS"},
    {eFsType::ReiserFs, u"ReiserFS"},
    {eFsType::Udf, u"UDF"},
    {eFsType::Vmfs, u"VMFS"},
    {eFsType::Gfs, u"GFS"},
    {eFsType::Search, u"Reconstructed"},
    {eFsType::Zfs, u"ZFS"},
    {eFsType::Distributed, u"VYM Distributed"},
    {eFsType::LinuxJfs, u"Linux JFS"},
    {eFsType::AixJfs1, u"AIX/Legacy JFS1"},
    {eFsType::Btrfs, u"Btrfs"},
    {eFsType::Recovered, u"Recovered"},
    {eFsType::Nss, u"Novell Storage Services"},
    {eFsType::ExFat, u"ExFAT"},
    {eFsType::ReFs, u"ReFS"},
    {eFsType::CentraVision, u"CentraVision"},
    {eFsType::Eafs, u"EAFS"},
    {eFsType::Htfs, u"HTFS"},
    {eFsType::Dtfs, u"DTFS"},
    {eFsType::AixJ2fs, u"AIX J2FS"},
    {eFsType::Gpfs, u"IBM GPFS"},
    {eFsType::VxFs4, u"VxFS4"},
    {eFsType::VxFs6, u"VxFS6/7"},
    {eFsType::ZeteraSan, u"Zetera Z-SAN"},
    {eFsType::Wafl, u"NetApp WAFL"},
    {eFsType::ReFs3, u"ReFS3"},
    {eFsType::Apfs, u"APFS"},
    {eFsType::IExt, u"iEXT"},
    {eFsType::ECryptFs, u"eCryptFS filter"},
    {eFsType::Vmfs6, u"VMFS6"},
    {eFsType::NxFs, u"Urive NxFS"},
    {eFsType::Video, u"Video"},
    {eFsType::Wfs, u"WFS"},
    {eFsType::Dhfs, u"DHFS"},
    {eFsType::Hikvision, u"HIKvision"},
    {eFsType::Bkfl, u"BKFL"},
    {eFsType::Mdfs, u"MDFS"},
    {eFsType::Database, u"Database"},
    {eFsType::F2fs, u"F2FS"},
    {eFsType::Hpfs, u"HPFS"},
    {eFsType::Dvfe, u"dVfE"},
    {eFsType::MirageStorage, u"Mirage Storage"},
    {eFsType::Rsfs, u"Rsfs"},
    {eFsType::TangoStorage, u"Tango Storage"},
    {eFsType::Qzfs, u"QZFS"},
};

} // namespace

std::u16string_view GetFsTypeName(eFsType type)
{
    const auto known = std::ranges::find(kNames, type, &std::pair<eFsType, std::u16string_view>::first);
    return known == std::end(kNames) ? GetFsTypeName(eFsType::Unknown) : known->second;
}

} // namespace tessaro
