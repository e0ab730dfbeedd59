#include "scan/workers/common/result_trees.h"

namespace tessaro {

std::unique_ptr<cVirtualRFS> MakeResultTree(sPartRecord &source, eFsType type, uint64_t rootId, int codePage)
{
    auto tree = std::make_unique<cVirtualRFS>(type, rootId);
    tree->SetCodePage(codePage);
    return tree->Mount(source) ? std::move(tree) : nullptr;
}

std::unique_ptr<cVirtualRFS> TakeImportedTree(std::unique_ptr<cVirtualRFS> &tree, eImported imported)
{
    if (imported == eImported::HandOver)
        return std::move(tree);
    auto copy =
        MakeResultTree(tree->GetRecord(), tree->GetScannedType(), tree->GetRootId(), tree->GetCodePage());
    if (copy)
        copy->GetStore().CopyFrom(tree->GetStore());
    return copy;
}

} // namespace tessaro
