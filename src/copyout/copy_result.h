// How the copy of one object ended. The numbers are known to the panel's texts.

#pragma once

namespace tessaro {

enum class eCopyResult {
    Done = 0,
    SourceNotOpened = 2,
    SourceNotRead = 3,
    TargetNotWritten = 4,
    Aborted = 5, // ends the whole copy
    FileNotMade = 7,
    FolderNotMade = 8,
    EncryptionNotKnown = 11, // the keys of an encrypted file are not where they should be
    DoneWithReadErrors = 13,
    Skipped = 14, // by the person
    DoneWithoutStreams =
        15, // the data is whole, but a named stream, an attribute or the resource fork is not
    DoneStillEncrypted = 16, // what arrived is the backup that Windows makes of an encrypted file
    KeptExisting = 17,       // nothing was copied, for the person prefers the file that has the name
    DoneOverwritten = 18,    // in its place on the disk there may be data of other files
    CompressedByMac = 19,    // in a form that is not decoded
    DoneBlank = 20,          // a file that held more came back as zeros: its data were erased
};

// Whether the file stands in the target, whatever it may lack.
inline bool HasArrived(eCopyResult result)
{
    using enum eCopyResult;
    return result == Done || result == DoneWithReadErrors || result == DoneWithoutStreams ||
           result == DoneStillEncrypted || result == DoneOverwritten || result == DoneBlank;
}

// Whether the data in the target is what the file held, as far as anybody knows.
inline bool IsDataWhole(eCopyResult result)
{
    using enum eCopyResult;
    return result == KeptExisting || result == Done || result == DoneWithoutStreams ||
           result == DoneStillEncrypted;
}

} // namespace tessaro
