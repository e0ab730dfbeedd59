#include "scan/core/scan_worker.h"

namespace tessaro {

eFsType GetWorkerType(eFsType type)
{
    switch (type) {
    case eFsType::Ufs:
    case eFsType::UfsBigEndian:
    case eFsType::AdaptecUfs:
        return eFsType::Ext;
    case eFsType::Fat32:
        return eFsType::Fat;
    default:
        return type;
    }
}

int GetWorkerOrdinal(eFsType type)
{
    constexpr struct {
        eFsType worker;
        int ordinal;
    } kOrdinals[] = {
        {eFsType::Unknown, 0},  {eFsType::Ntfs, 1},     {eFsType::Fat, 2},     {eFsType::ExFat, 3},
        {eFsType::ReFs, 4},     {eFsType::ReFs3, 4},    {eFsType::HfsPlus, 5}, {eFsType::Ext, 6},
        {eFsType::ReiserFs, 7}, {eFsType::LinuxJfs, 8}, {eFsType::Xfs, 9},     {eFsType::Apfs, 16},
    };
    for (const auto &[worker, ordinal] : kOrdinals) {
        if (worker == GetWorkerType(type))
            return ordinal;
    }
    return -1;
}

} // namespace tessaro
