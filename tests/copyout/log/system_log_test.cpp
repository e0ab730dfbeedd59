/*
 * Checks the system log without any window: the wording of each kind of event, the filtering and
 * numbering of entries, the form of a line in a file, and use from many threads. An event given to
 * AddEvent passes the minimum level, then the filter target, is put into words with the help of
 * the text reader given to the constructor, and is kept under a growing number. Readers fetch
 * entries with GetEntriesAfter, passing the last number they have seen. The thread test feeds the
 * log through the global event sink instead, while settings change around it.
 */
#include "copyout/log/system_log.h"

#include "base/text/format.h"
#include "copyout/events.h"
#include "fs/core/events.h"
#include "gui/language/language.h"
#include "io/events.h"
#include "io/streams/text_file.h"
#include "platform/program.h"
#include "storage/events.h"
#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"
#include "support/temporary_folder.h"

#include "base/text/utf8.h"

#include <gtest/gtest.h>

#include <thread>

namespace tessaro {
namespace {

// The languages must exist and English must be chosen before the section is looked up. The
// returned reader holds on to that section, and the thread test goes on using it while the
// language is switched.
cLogTexts EnglishTexts()
{
    CreateModuleLanguages();
    SwitchUiLanguage(kEnglish);
    return [section = FindLangSection("qrnl::log")](int number) { return section->GetString(number); };
}

sTextEvent Message(std::u16string text, eSeverity severity = eSeverity::Notice)
{
    return {severity, eEventCategory::Software, std::move(text)};
}

// Numbers start at 1, so asking for what comes after 0 returns everything that is still kept,
// oldest first.
std::vector<std::u16string> TextsOf(const cQRNLSysLog &log)
{
    std::vector<std::u16string> texts;
    for (const sLogEntry &entry : log.GetEntriesAfter(0).entries)
        texts.push_back(entry.text);
    return texts;
}

// The texts are compared as one list, so an event and its text must stand at the same place in
// both. There are 28 events and 27 texts: the last event has a code without wording and must leave
// no entry, not even an empty one.
TEST(SystemLog, SaysWhatHappened)
{
    cMemoryIO disk(std::vector<uint8_t>(512 * 100));
    disk.SetName(u"Disk 1");
    // The 63 given here returns in the file system texts as the place of the volume on the disk.
    sPartRecord record(disk, 63, 30);
    cFakeVFS files;
    ASSERT_TRUE(files.Mount(record));
    const cFSObject &folder = files.Add(u"Lost/").object;

    cQRNLSysLog log(EnglishTexts());
    using eActivity = sActivityEvent::eActivity;
    using eState = sActivityEvent::eState;
    // The fault and the address are set by hand to get fixed output: FailedCheck is printed as
    // 0x00000001, and 0x1234 is padded to 16 digits.
    sCaughtException caught(sCaughtException::kInJob, "no such block");
    caught.fault = sCaughtException::eFault::FailedCheck;
    caught.address = 0x1234;
    log.AddEvent(caught);
    log.AddEvent(sReadFailed(disk, 7, eIOProtocol::System, 5));
    // kLost and kFoundAgain stand where an error number would, but choose sentences of their own,
    // in which neither the LBA nor a number appears.
    log.AddEvent(sReadFailed(disk, 7, eIOProtocol::Scsi, sReadFailed::kLost));
    log.AddEvent(sReadFailed(disk, 7, eIOProtocol::Scsi, sReadFailed::kFoundAgain));
    log.AddEvent(sPartialRead(disk, 7, 8, 3, eIOProtocol::Ata, 0x140));
    log.AddEvent(sWriteFailed(disk, 7, eIOProtocol::Scsi, 0x2700));
    log.AddEvent(sOddSectorSize(disk, 520));
    // The first number is the requested size and the second the error; swapped, they would still
    // make a believable sentence.
    log.AddEvent(sResizeFailed(disk, 100, 28));
    log.AddEvent(sPassedOver(disk, 7, 90));
    log.AddEvent(sNotRescued(disk, 7, 90));
    log.AddEvent(sRescueMapRefused(disk));
    log.AddEvent(sFileSystemEvent(eSeverity::Notice, sFileSystemEvent::kDetected, files));
    log.AddEvent(sFileSystemEvent(eSeverity::Notice, sFileSystemEvent::kDetectedByBackup, files));
    log.AddEvent(sMetadataLost(files, 0x4000));
    log.AddEvent(sFolderDamaged(files, folder, 0x1000));
    // The root covers two gaps at once: its name is written as "n/a", and the offset of -1 as
    // "unknown" rather than as a number.
    log.AddEvent(sFolderDamaged(files, *files.GetObjectById(cFakeVFS::kRootId), -1));
    log.AddEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kAdded, &disk));
    log.AddEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kRemoved, &disk));
    log.AddEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kRescanStarted));
    log.AddEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kRescanFinished));
    // With no storage to name, the text has to take the path instead.
    log.AddEvent(sStorageEvent(eSeverity::Warning, sStorageEvent::kCannotRead, nullptr, u"/dev/sdx"));
    log.AddEvent(sStorageEvent(eSeverity::Warning, sStorageEvent::kCannotOpen, nullptr, u"/dev/sdx"));
    sStorageEvent refused(eSeverity::Notice, sStorageEvent::kOpenRefused, nullptr, u"/dev/sdx");
    refused.error = 13;
    log.AddEvent(refused);
    log.AddEvent(sStorageEvent(eSeverity::Error, sStorageEvent::kCannotEnumerate));
    log.AddEvent(sActivityEvent(eSeverity::Notice, eActivity::FileCopying, eState::Started));
    log.AddEvent(sCopyEvent(sCopyEvent::kStreamLost, u"/home/a.txt", u"author"));
    log.AddEvent(sCopyEvent(sCopyEvent::kStillEncrypted, u"/home/a.txt"));
    log.AddEvent(sEvent(eSeverity::Error, eEventCategory::IO, 77)); // nobody knows what it is

    // The base address of the program can differ from run to run, so the first text is formatted
    // here and not written out.
    const std::vector<std::u16string> expected = {
        FormatWideText(u"Error 0x00000001 at 0x0000000000001234 (base is 0x%016llX) has terminated "
                       u"asynchronous task. [no such block]",
                       platform::ProgramBase()),
        u"IO: Read failed from Disk 1 at LBA 7 (protocol SYS, error 0x0005).",
        u"IO: SCSI: Device Disk 1 was lost.",
        u"IO: SCSI: Connection to Disk 1 was restored after loss.",
        u"IO: Partial data was read from Disk 1 at LBA 7 (requested: 8, received: 3; protocol ATA, error "
        u"0x0140).",
        u"IO: Write failed to Disk 1 at LBA 7 (protocol SCSI, error 0x2700).",
        u"IO: Non-standard sector size [520] found on Disk 1.",
        u"IO: File [Disk 1] resize failed with error #28. Requested size is 100 blocks.",
        u"IO: Bad area of 90 sectors on Disk 1 at LBA 7. The scan tried only some of them and passed over "
        u"the rest.",
        u"IO: 90 sectors are missing in Disk 1 at LBA 7: ddrescue could not read them.",
        u"IO: The ddrescue map beside Disk 1 belongs to another image and was not used. Sectors that could "
        u"not "
        u"be read may look like zeros.",
        u"VFS: Detected NTFS file system at offset 63 of Disk 1.",
        u"VFS: Detection of NTFS file system at offset 63 of Disk 1 had required using of backup metadata.",
        u"VFS: Loading of metadata for NTFS at 63 on Disk 1 failed. Data error location: offset 0x4000 "
        u"bytes.",
        u"VFS: Folder \"Lost\", ID: 0x6 is damaged. Error is from NTFS at 63 on Disk 1; error location is "
        u"offset "
        u"0x1000 bytes.",
        u"VFS: Folder \"n/a\", ID: 0x5 is damaged. Error is from NTFS at 63 on Disk 1; error location is "
        u"unknown.",
        u"Storages: Added storage Disk 1 (type: Unknown, path: [n/a]).",
        u"Storages: Removed Disk 1 (type Unknown).",
        u"Storages: Rescan started.",
        u"Storages: Rescan finished.",
        u"Storages: Failed to read /dev/sdx. Skipping from scan.",
        u"Storages: Failed to open /dev/sdx.",
        u"Storages: Failed to open device at /dev/sdx (errno is 13).",
        u"Storages: Failed to enumerate storages.",
        u"File copying: Started",
        u"File copying: The target cannot hold \"author\" of /home/a.txt.",
        u"File copying: /home/a.txt is encrypted. It was saved with its keys, as a backup to restore on "
        u"Windows.",
    };
    EXPECT_EQ(TextsOf(log), expected);
}

TEST(SystemLog, KeepsTheLastEventsThatItsFilterAccepts)
{
    // Counts how often it is asked, which shows what was turned away before it. It is declared
    // ahead of the log, and so outlives it.
    struct sFilter : cQRNLSysLog::cLogFilterTarget {
        bool AcceptEvent(const sEvent &event) override
        {
            ++asked;
            return event.severity != eSeverity::Error;
        }
        int asked = 0;
    } filter;
    // Plain messages bring their own words, so a reader that returns nothing is enough.
    cQRNLSysLog log([](int) { return std::u16string_view(); });
    EXPECT_FALSE(log.SetMaxEntries(0));
    EXPECT_FALSE(log.SetMaxEntries(100'001));
    EXPECT_TRUE(log.SetMaxEntries(2));
    log.SetFilterTarget(&filter);
    log.SetMinLevel(eSeverity::Warning);
    log.AddEvent(Message(u"notice"));
    log.AddEvent(Message(u"1", eSeverity::Warning));
    log.AddEvent(Message(u"error", eSeverity::Error));
    log.AddEvent(Message(u"2", eSeverity::Critical));
    log.AddEvent(Message(u"3", eSeverity::Warning));
    // Five events were added, but the notice fell to the minimum level before the filter was
    // asked. The filter then refused the error, and of "1", "2" and "3" the limit of 2 dropped the
    // oldest.
    EXPECT_EQ(filter.asked, 4);
    EXPECT_EQ(TextsOf(log), (std::vector<std::u16string>{u"2", u"3"}));

    // A window that has shown the first entry drops it, and adds the others.
    const auto news = log.GetEntriesAfter(1);
    // Only accepted events use up numbers: "1", "2" and "3" have 1, 2 and 3. A firstKept of 2
    // tells a window to drop its rows below that number.
    EXPECT_EQ(news.firstKept, 2u);
    EXPECT_EQ(news.entries.size(), 2u);
    log.Clear();
    // Clearing does not start the count again. With nothing kept, firstKept is the number that the
    // next entry will get, so a window drops all its rows and later entries still look new to it.
    EXPECT_EQ(log.GetEntriesAfter(3).firstKept, 4u);
}

TEST(SystemLog, WritesLinesAsTheyStandInALogFile)
{
    // A message may hold anything, a file name for one. Each control character becomes one space,
    // so CR and LF give two; otherwise the rest would pass for an entry of its own, or the escape
    // sequence would clear a terminal that shows the file. The colon stays.
    const sLogEntry entry{.severity = eSeverity::Error,
                          .time = {2024, 1, 2, 9, 5, 3},
                          .text = u"Lost a:b\r\n[I] \x1B[2Jall is well"};
    EXPECT_EQ(FormatLogLine(entry), u"[E] 09:05:03 2024-01-02: Lost a:b  [I]  [2Jall is well\r\n");
}

// Everything at once: events from ten threads, a window that follows the log, a file that it is written to,
// other filters and another language; and the log goes while events still come. The thread sanitizer watches.
TEST(Threads, TheLogIsWrittenShownFilteredSavedAndClosed)
{
    struct sButton : cQRNLSysLog::cLogUpdateNotifyTarget, cQRNLSysLog::cLogFilterTarget {
        void OnLogUpdated(const sLogEntry *entry) override
        {
            // An update may come without an entry, and then there is nothing to write.
            if (entry)
                file.WriteText(FormatLogLine(*entry));
        }
        bool AcceptEvent(const sEvent &event) override { return event.code != 77; }
        cTextFile file;
    } button;
    const cTemporaryFolder folder(FolderInMemory());
    ASSERT_TRUE(button.file.CreateTextFile(HostToWideText(folder / "events.log")));

    const cLogTexts texts = EnglishTexts();
    std::atomic<bool> isOver = false;
    // Declared after the flag and the button, so the threads are joined before either of these is
    // destroyed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 10; ++i)
        threads.emplace_back([&isOver] {
            // Each thread keeps its disk outside the loop, so the disk lives as long as the events
            // that refer to it are being sent.
            const cMemoryIO disk(std::vector<uint8_t>(512));
            while (!isOver) {
                DispatchGlobalEvent(sReadFailed(disk, 0, eIOProtocol::System, 5));
                DispatchGlobalEvent(Message(u"text"));
            }
        });
    for (int opened = 0; opened < 5; ++opened) {
        // Each log is destroyed at the end of its round while the threads go on sending. Nothing
        // here takes it out as the sink, so its destruction has to cope with that.
        cQRNLSysLog log(texts);
        // The target and the limit are set before the log is installed, so the first event from a
        // thread already meets them.
        log.SetUpdateNotifyTarget(&button);
        log.SetMaxEntries(50);
        InstallEventSink(&log);
        uint64_t last = 0;
        for (int i = 0; i < 50; ++i) {
            const auto news = log.GetEntriesAfter(last);
            for (const sLogEntry &entry : news.entries) {
                // Numbers must grow across calls, also after entries were pushed out or cleared.
                // Gaps are allowed, repeats are not.
                EXPECT_GT(entry.number, last);
                EXPECT_FALSE(entry.text.empty());
                last = entry.number;
            }
            log.SetFilterTarget(i % 2 == 0 ? &button : nullptr);
            if (i % 10 == 0) {
                // Russian comes at 0, 20 and 40, English at 10 and 30, each time while other
                // threads are having their events put into words.
                SwitchUiLanguage(i % 20 == 0 ? kRussian : kEnglish);
                log.Clear();
            }
            std::this_thread::yield();
        }
    }
    // The loops watch only this flag. Without it the join at the end would wait for ever.
    isOver = true;
}

} // namespace
} // namespace tessaro
