#include "fs/detection/readers.h"

#include "fs/apfs/vapfs.h"
#include "fs/btrfs/vbtrfs.h"
#include "fs/exfat/vexfat.h"
#include "fs/ext/vext23.h"
#include "fs/fat/vfat.h"
#include "fs/gpfs/vgpfs.h"
#include "fs/hfs/vhfs.h"
#include "fs/hfsplus/vhfsx.h"
#include "fs/iso9660/viso9660.h"
#include "fs/jfs/vjfs.h"
#include "fs/nss/vnss.h"
#include "fs/ntfs/vntfs.h"
#include "fs/nwfs/vnwfs.h"
#include "fs/nxfs/vanxfs.h"
#include "fs/refs/vrefs.h"
#include "fs/refs/vrefs2.h"
#include "fs/reiser/vreiser.h"
#include "fs/udf/vudf.h"
#include "fs/ufs/vufs.h"
#include "fs/vmfs/vvmfs.h"
#include "fs/xfs/vxfs.h"
#include "fs/zfs/vzfs.h"

#include <vector>

namespace tessaro {

std::span<const sFsReader> GetFsReaders()
{
    // The order decides where several file systems left their signs on one volume.
    static const std::vector<sFsReader> readers = {
        {ePass::First, eFsType::Ntfs, cVNTFS::Probe, MakeReader<cVNTFS>},
        {ePass::First, eFsType::Fat32, cVFAT::ProbeFat32, MakeReader<cVFAT>},
        {ePass::First, eFsType::ExFat, cVExFAT::Probe, MakeReader<cVExFAT>},
        {ePass::First, eFsType::Apfs, cVAPFS::Probe, MakeReader<cVAPFS>},
        {ePass::First, eFsType::Ext, cVExt23::Probe, MakeReader<cVExt23>},
        {ePass::First, eFsType::Xfs, cVXFS::Probe, MakeReader<cVXFS>},
        {ePass::First, eFsType::ReiserFs, cVReiser::Probe, MakeReader<cVReiser>},
        {ePass::First, eFsType::Fat, cVFAT::ProbeFat, MakeReader<cVFAT>},
        {ePass::First, eFsType::HfsPlus, cVHFSx::Probe, MakeReader<cVHFSx>},
        {ePass::First, eFsType::Hfs, cVHFS::Probe, MakeReader<cVHFS>},
        {ePass::First, eFsType::Udf, cVUDF::Probe, MakeReader<cVUDF>},
        {ePass::First, eFsType::Iso9660, cVISO9660::Probe, MakeReader<cVISO9660>},
        {ePass::First, eFsType::AdaptecUfs, cVSnapUFS::Probe, MakeReader<cVSnapUFS>},
        {ePass::First, eFsType::LinuxJfs, cVJFS::Probe, MakeReader<cVJFS>},
        {ePass::First, eFsType::Nwfs, cVNWFS::Probe, MakeReader<cVNWFS>},
        {ePass::First, eFsType::Nss, cVNSS::Probe, MakeReader<cVNSS>},
        {ePass::First, eFsType::Ufs, cVUFS::Probe, MakeReader<cVUFS>},
        {ePass::First, eFsType::UfsBigEndian, cVUFSBs::Probe, MakeReader<cVUFSBs>},
        {ePass::First, eFsType::ReFs3, cVReFS2::Probe, MakeReader<cVReFS2>},
        {ePass::First, eFsType::ReFs, cVReFS::Probe, MakeReader<cVReFS>},
        {ePass::Further, eFsType::AixJ2fs, cVJ2FS::Probe, MakeReader<cVJ2FS>},
        {ePass::Further, eFsType::Vmfs, cVVMFS::ProbeVmfs3, MakeReader<cVVMFS>},
        {ePass::Further, eFsType::Vmfs6, cVVMFS::ProbeVmfs6, MakeReader<cVVMFS>},
        {ePass::Further, eFsType::NxFs, cVANxFS::Probe, MakeReader<cVANxFS>},
        {ePass::Further, eFsType::Gpfs, cVGPFS::Probe, MakeReader<cVGPFS>},
        {ePass::Further, eFsType::Btrfs, cVBTRFS::Probe, MakeReader<cVBTRFS>},
        {ePass::Further, eFsType::Zfs, cVZFS::Probe, MakeReader<cVZFS>},
        {ePass::Backup, eFsType::Ntfs, cVNTFS::ProbeBackup, MakeReader<cVNTFS>},
        {ePass::Backup, eFsType::Fat32, cVFAT::ProbeFat32Backup, MakeReader<cVFAT>},
        {ePass::Backup, eFsType::HfsPlus, cVHFSx::ProbeBackup, MakeReader<cVHFSx>},
        {ePass::Backup, eFsType::ExFat, cVExFAT::ProbeBackup, MakeReader<cVExFAT>},
        {ePass::Backup, eFsType::Apfs, cVAPFS::ProbeBackup, MakeReader<cVAPFS>},
        {ePass::Backup, eFsType::Ext, cVExt23::ProbeBackup, MakeReader<cVExt23>},
        {ePass::Backup, eFsType::Btrfs, cVBTRFS::ProbeBackup, MakeReader<cVBTRFS>},
    };
    return readers;
}

} // namespace tessaro
