#include "storage/parsers/marks/swap_and_drobo.h"

namespace tessaro {

bool DetectSwapSpace(const sPartStart &start)
{
    if (!start.blocks.Sub(4086).StartsWith("SWAPSPACE2"))
        return false;
    start.item.record.SetExtension(std::make_unique<cSWAPIndicator>());
    return true;
}

bool DetectDroboVolume(const sPartStart &start)
{
    if (start.blocks.U32(0) != 0xFEEDBEEF || start.blocks.U32(92) != 0xDEADC01D)
        return false;
    if (!cByteView(start.ReadBlocks(1152)).StartsWith("RMMD"))
        return false;
    start.item.record.SetExtension(std::make_unique<cDroboIndicator>());
    return true;
}

} // namespace tessaro
