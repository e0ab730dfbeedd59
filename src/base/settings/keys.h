// Every setting of the program: where it is kept, and what holds while nobody has set it.
//
// Texts that are not set are empty. Where a text is a folder, it is that of the file chosen last, without the
// '/' at its end.

#pragma once

#include "base/settings/application_config.h"

namespace tessaro::settings {

// The program as a whole

constexpr sFlagKey kShowSplash{"te/ui/splash", true};
constexpr std::string_view kLanguage = "lang/current"; // 16 bits; not set: the program's own choice

// What file systems do with sectors that could not be read. 1: ask the device which sectors are known as
// empty or bad, and try the rest again one by one; 2: try all again one by one, and fill those that fail;
// others: give only what came before.
constexpr sNumberKey kBadSectorPolicy{"qrnl/vfsdef", 1};

// The event log

constexpr sNumberKey kLogMaxEvents{"qrnl/log/max", 10000, 1, 100000}; // 32 bits
constexpr sNumberKey kLogLeastSeverity{"qrnl/log/lvl", 0};            // 16 bits
constexpr std::string_view kLogFolder = "qrnl/log/file";

// Copying

constexpr sFlagKey kCopySkipUncreatable{"qrnl/copy/mkfail", false}; // go on without asking
constexpr sNumberKey kCopyConflictsToLog{"qrnl/copy/conflicts/log", 0};
constexpr sNumberKey kCopyConflictAction{"qrnl/copy/conflicts/act", 0};
constexpr sNumberKey kCopyTotalProgress{"qrnl/copy/totalprog", 1}; // 1: for rebuilt file systems; 2: always
constexpr sFlagKey kCopySummaryLog{"qrnl/copy/summlog", false};
constexpr std::string_view kCopyReportFolder = "qrnl/copy/log/savepath";
constexpr std::string_view kCopyTarget = "nvw/save/to";     // the whole path of the folder copied to last
constexpr std::string_view kCopySubfolder = "nvw/save/fld"; // its part that the copy made

// Names and what a scan looks for

constexpr std::string_view kWindowsCodePage = "vfs/enc/win"; // 32 bits, as are the next two
constexpr std::string_view kDosCodePage = "vfs/enc/dos";
constexpr sNumberKey kUnixCodePage{"vfs/enc/lin", 65001};
constexpr sFlagKey kUnixNamesFromUtf16{"vfs/enc/lin/reutf16", false};
constexpr sFlagKey kScanByContent{"vfs/recover/iraw", true};
constexpr sFlagKey kScanFat12{"vfs/recover/fat12", false};
constexpr sFlagKey kScanWithoutUserFiles{"vfs/recover/sysonly", false};
constexpr sFlagKey kScanRecycleBin{"vfs/recover/recycler", true};

// The code pages that hold while none are set depend on the language that the program speaks.
constexpr uint32_t DefaultWindowsCodePage(int languageId)
{
    return languageId == 1 ? 1251 : languageId == 5 ? 28597 : 1250;
}
constexpr uint32_t DefaultDosCodePage(int languageId) { return languageId == 1 ? 866 : 852; }

// The hex viewer

constexpr sNumberKey kHexCodePage{"wyhex/enc", 1250};                // 32 bits
constexpr std::string_view kHexFindEncoding = "wyhex/find/encoding"; // 32 bits; a row of the list
constexpr sFlagKey kHexDecimalPositions{"wyhex/dec", false};
constexpr sFlagKey kHexBlockAddresses{"wyhex/sba", false};
constexpr std::string_view kHexShowStructures = "wyhex/structs";      // 16 bits; as the viewer starts
constexpr std::string_view kHexAutoStructures = "wyhex/structs/auto"; // the same
constexpr sFlagKey kHexShowInspector{"wyhex/datai", true};
constexpr sNumberKey kHexInspectorTypes{"wyhex/datai/types", 0x15E38F}; // 64 bits, one for each type
constexpr std::string_view kHexSaveFolder = "wyhex/save/to";
constexpr std::string_view kHexFillPattern = "wyhex/save/zeropat";          // not set: "0"
constexpr sNumberKey kHexFragmentSize{"wyhex/save/chunksz", 0x80000000, 1}; // 64 bits
constexpr sNumberKey kHexMostClipboardMegabytes{"wyhex/cplim_mb", 64};      // more than 4095 counts as 4095
constexpr std::string_view kHexStructuresFolder = "wyhex/strdefs/path";
constexpr std::string_view kHexBookmarksFolder = "wyhex/posm/saved";

} // namespace tessaro::settings
