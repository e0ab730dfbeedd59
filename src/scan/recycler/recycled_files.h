// Windows recycle bins in a file system that a scan put together. Their files have made-up names; where each
// one came from stands in an index beside them.

#pragma once

namespace tessaro {

class cVirtualRFS;

// Every recycled file and folder of which that is known appears at its former place as well, as a deleted
// one; what was deleted from the bin too, only there. The code page is that of old indexes.
void RestoreRecycledFiles(cVirtualRFS &result, int windowsCodePage);

} // namespace tessaro
