// Pictures that belong to the program and not to a theme. tools/resources/draw_artwork.py draws one for each
// name here.

#pragma once

#include "gui/draw/picture.h"

namespace tessaro {

enum class eArt {
    // For round buttons and bars of buttons, which paint them in their own colours: a white disc with a black
    // rim, and black signs that fit into it, all 48 x 48. The arrow is 18 x 18.
    Ring,
    DropArrow,
    FocusRing, // fits between the rim and a sign

    ArrowLeft,
    ArrowRight,
    ArrowUp,
    ArrowDown,
    Cross,
    Refresh,
    Question,
    Gear,
    SidePanel,
    Person,
    Folder,
    FolderChecked,
    FolderStack,
    Floppy,
    Eye,
    Encoding,
    Wand,

    Log,
    Page,
    Trash,

    ActualSize,
    FitToWindow,
    RotateLeft,
    RotateRight,

    GoTo,
    Link,
    LinkBigEndian,
    GoToParent,
    GoToResult,
    Mark,
    Marks,
    MarkPrevious,
    MarkNext,
    Structure,
    StructureBound,
    StructureUnbound,
    Find,
    SelectRange,
    Copy,
    CopyText,
    CopyUnicode,
    CopyUtf8,
    CopyHex,
    CopyPosition,
    Inspector,
    Pencil,
    Split,
    Sparse,
    SegmentStart,
    SegmentEnd,

    // Storages: disks and volumes by the systems that they belong to, and arrays by their level.
    DiskUnknown,
    DiskWindows,
    DiskLinux,
    DiskApple,
    DiskOther,
    DiskMixed,
    DiskUsb,
    VolumeUnknown,
    VolumeWindows,
    VolumeLinux,
    VolumeApple,
    VolumeOther,
    VolumeMixed,
    VolumeUsb,
    VirtualDisk,
    ArraySpan,
    Array0,
    Array1,
    Array3,
    Array5,
    Array6,
    Array3Incomplete,
    Array5Incomplete,
    Array6Incomplete,
    ArrayOther,

    // Files: large for the preview, small for lists; and how well their content fits.
    PreviewFile,
    PreviewArchive,
    PreviewAudio,
    PreviewDocument,
    PreviewExecutable,
    PreviewImage,
    PreviewVideo,
    PreviewNothing,
    RowFolder,
    RowFile,
    RowArchive,
    RowAudio,
    RowDocument,
    RowExecutable,
    RowImage,
    RowVideo,
    ForecastUnknown,
    ForecastGood,
    ForecastBad,
    ForecastEmpty,

    // The explorer. A root is a found file system, in the colour of its quality.
    TickEmpty,
    TickPartly,
    Tick,
    RowTickEmpty, // those of the file list are a pixel smaller
    RowTickPartly,
    RowTick,
    RootOwn,
    RootGood,
    RootFair,
    RootDoubtful,
    RootPoor,
    RootRaw,
    RootSearch,
    BackLink,
    BackLinkDisabled,
    SearchLink,
    SearchStop,
    PathSeparator,
    PathOverflow,
    SortUp,
    SortDown,

    // Pieces of bars. Shades are one column that says how bright a colour is in each row.
    ProgressFill,
    ProgressEnd,
    ProgressTrackEnd,
    ProgressDone,
    BarShade,
    PartitionShade,
    PartitionCap,
    PartitionTorn,
    StageDone,
    StageCurrent,
    StageLater,

    NoDisks,
    NoFiles,
    NoData,
    SelectedFiles,
    TargetFolder,
    OtherPlaces,
    RefreshScene, // 5 x 6 cells of 50 x 50
    CollectScene, // the same
    WarningBadge,
    DefectMark,
    DefectScene,
    CriticalMark,
    SkipFile,
    PagePlaceholder,

    // Of the program itself.
    Icon16,
    Icon24,
    Icon32,
    Icon48,
    Icon64,
    Icon128,
    Icon256,
};

// Never null.
cPictureRef GetArtwork(eArt art);

// The part of its size at which a picture for round buttons is usually shown.
constexpr double kUsualButtonScale = 2.0 / 3;

} // namespace tessaro
