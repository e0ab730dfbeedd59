/*
 * Drives the real disk helper in two ways. The first group forks it with one end of a socket as
 * its standard input and sends raw questions, right and wrong, each with a socket for the answer;
 * EPERM and ENODEV then tell a refused command from an allowed one that found no device. The
 * second puts a loop device into a made-up /sys within a separate process, starts the helper as
 * root, gives up root's rights and reads the disk through it. Those tests need root and are
 * skipped without it.
 */
#include "io/devices/ata.h"
#include "platform/disks/access.h"
#include "platform/disks/messages.h"
#include "platform/files.h"
#include "platform/program.h"
#include "support/machine.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <grp.h>
#include <linux/loop.h>
#include <linux/major.h>
#include <sched.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

const std::string &HelperPath()
{
    static const std::string path = FindCompanion("libexec", "tessaro-disks");
    return path;
}

// The helper, with someone at its socket who need not keep to what the program asks.
class DiskHelper : public testing::Test {
protected:
    static constexpr int kMostOpen = 70;

    void SetUp() override
    {
        // Both ends close on exec, so the helper keeps just the copy that dup2 makes at descriptor
        // 0, and closing socket_ here is the end of its input.
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
        socket_ = cFile(ends[0]);
        const cFile itsEnd(ends[1]);
        helper_ = fork();
        if (helper_ == 0) {
            const rlimit few{kMostOpen, kMostOpen};
            setrlimit(RLIMIT_NOFILE, &few);
            sigset_t all; // as a thread may have it that starts the helper
            sigfillset(&all);
            sigprocmask(SIG_SETMASK, &all, nullptr);
            dup2(itsEnd.Descriptor(), 0);
            execl(HelperPath().c_str(), "tessaro-disks", nullptr);
            _exit(127);
        }
    }
    void TearDown() override
    {
        // Has to come before waitpid, for the closed socket is what makes the helper end.
        socket_.Close();
        int status = -1;
        EXPECT_EQ(waitpid(helper_, &status, 0), helper_);
        EXPECT_EQ(status, 0) << "it ended in another way than by its socket";
    }

    // Sends so many bytes of the question, and answers the error; nothing when there is no answer.
    std::optional<int> ErrorOf(sDiskQuestion question, size_t length = sizeof(sDiskQuestion))
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
        const cFile ownEnd(ends[0]);
        cFile itsEnd(ends[1]);
        std::vector<std::byte> packet(length);
        // A shorter length cuts the question off, a longer one leaves zeros after it.
        std::ranges::copy(std::as_bytes(std::span(&question, 1)).first(std::min(length, sizeof(question))),
                          packet.begin());
        SendPacket(socket_.Descriptor(), packet, itsEnd.Descriptor());
        // With this copy still open, Receive would wait for ever when the helper drops the
        // question without an answer.
        itsEnd.Close();
        sDiskAnswer answer;
        if (Receive(ownEnd.Descriptor(), answer) != sizeof(answer))
            return {};
        EXPECT_LT(answer.descriptor, 0);
        return answer.error;
    }

    cFile socket_;
    pid_t helper_ = 0;
};

TEST_F(DiskHelper, OpensNothingButDisksAndVolumes)
{
    struct stat terminal, file;
    ASSERT_EQ(stat("/dev/tty", &terminal), 0);
    ASSERT_EQ(stat("/etc/passwd", &file), 0);
    for (const uint64_t device : {terminal.st_rdev, dev_t{0}, makedev(4095, 5), dev_t{UINT64_MAX}})
        for (const auto kind :
             {sDiskQuestion::kOpen, sDiskQuestion::kOpenPastCache, sDiskQuestion::kReadNvmePage})
            EXPECT_EQ(ErrorOf({.kind = kind, .device = device}), ENODEV) << device;
}

TEST_F(DiskHelper, SendsNoCommandThatCouldChangeADrive)
{
    // Bytes left out are zero. In the 16-byte ATA pass-through, 0x85, the ATA command is at index
    // 14: 0x30 and 0xF4 here. The last row has the permitted 0xEC there, and is refused for the 1
    // that follows it.
    const std::array<uint8_t, 16> refused[] = {
        {},
        {0x2A, 0, 0, 0, 0, 0, 0, 0, 1},                               // WRITE (10)
        {0x04},                                                       // FORMAT UNIT
        {0x85, 0x0A, 0x26, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0x30},    // ATA: WRITE SECTORS
        {0x85, 0x08, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xF4},    // ATA: SECURITY ERASE UNIT
        {0x85, 0x08, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC, 1}, // more than the question who it is
    };
    for (const auto &command : refused)
        EXPECT_EQ(ErrorOf({.kind = sDiskQuestion::kSendScsi, .command = command}), EPERM);
    EXPECT_EQ(ErrorOf({.kind = static_cast<sDiskQuestion::eKind>(4)}), EPERM);
    // "Who are you" to a disk is "blank the disc" to a burner.
    EXPECT_EQ(ErrorOf({.kind = sDiskQuestion::kSendScsi,
                       .device = makedev(SCSI_CDROM_MAJOR, 0),
                       .command = {0xA1, 0x08, 0x2E, 0, 1, 0, 0, 0, 0, 0xEC}}),
              EPERM);
}

// Remembers the commands, and answers each with the same byte.
class cListeningDrive : public cDrive {
public:
    explicit cListeningDrive(uint8_t answer) : answer_(answer) {}
    const sDriveInfo &Info() const override { return info_; }
    sTransfer ReadAt(std::span<uint8_t>, uint64_t, eCache) const override { return {}; }
    sScsiAnswer SendScsi(const sScsiRequest &request) const override
    {
        std::ranges::fill(request.fromDrive, answer_);
        // heard gets a new array of zeros first, so commands shorter than 16 bytes are padded as
        // in a question.
        std::ranges::copy(request.command, heard.emplace_back().begin());
        return {.error = {}, .transferred = request.fromDrive.size()};
    }
    mutable std::vector<std::array<uint8_t, 16>> heard;

private:
    const uint8_t answer_;
    const sDriveInfo info_;
};

TEST_F(DiskHelper, AsksDrivesWhoTheyAreThroughEveryBridge)
{
    for (const auto bridge : {eBridgeKind::Sat16, eBridgeKind::Sat12, eBridgeKind::JMicron,
                              eBridgeKind::JMicronLong, eBridgeKind::JMicronThird, eBridgeKind::SunPlus}) {
        for (const uint8_t port : {uint8_t{2}, uint8_t{0x40}}) {
            const cListeningDrive drive(port);
            std::array<uint8_t, 512> identity;
            const auto transport = CreateAtaTransport(drive, eBusKind::Usb, bridge);
            EXPECT_TRUE(IdentifyThroughTransport(*transport, drive, identity));
            // ENODEV is the good answer: the command was let through, and only the device, which
            // the question leaves out, is missing. EPERM would mean that the helper refuses what
            // the program's own transports send.
            for (const auto &command : drive.heard)
                EXPECT_EQ(ErrorOf({.kind = sDiskQuestion::kSendScsi, .command = command}), ENODEV)
                    << int(bridge);
        }
    }
}

TEST_F(DiskHelper, LivesOnAfterQuestionsThatAreNone)
{
    // Zero is among the lengths: an empty packet reads as 0 bytes, just as a closed socket does,
    // and must not end the helper.
    for (size_t length = 0; length < sizeof(sDiskQuestion); ++length)
        EXPECT_FALSE(ErrorOf({}, length));
    EXPECT_FALSE(ErrorOf({}, sizeof(sDiskQuestion) + 1));
    EXPECT_FALSE(ErrorOf({}, 100'000));
    Send(socket_.Descriptor(), sDiskQuestion{}); // it cannot be answered
    EXPECT_EQ(ErrorOf({}), ENODEV);
}

TEST_F(DiskHelper, KeepsNothingOfAQuestion)
{
    // That is 140 questions against a limit of 70 descriptors: if the socket of each stayed open,
    // the helper would run out about halfway.
    for (int i = 0; i < 2 * kMostOpen; ++i)
        ASSERT_EQ(ErrorOf({}), ENODEV);
}

TEST_F(DiskHelper, LivesOnAfterAFloodOfQuestionsWhoseAnswersNobodyReads)
{
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
    cFile ownEnd(ends[0]), itsEnd(ends[1]);
    for (int i = 0; i < 5000; ++i)
        Send(socket_.Descriptor(), sDiskQuestion{.descriptor = itsEnd.Descriptor()});
    // Nobody can read the answers from here on, so a send that waits for room fails instead of
    // waiting on.
    ownEnd.Close();
    while (ErrorOf({}) != ENODEV) { // until those who waited for room there have ended
    }
}

// A file as a block device that only root may open.
class cLoopDevice {
public:
    explicit cLoopDevice(const std::string &file)
    {
        std::error_code error;
        const cFile control = cFile::Open("/dev/loop-control", cFile::eAccess::ReadWrite, error);
        do {
            // The number is only reported as free, not reserved, so another process may take it
            // before SetFile does. EBUSY, or ENXIO on opening, leads to another try; any other
            // failure, such as missing rights, leaves isThere_ false.
            path_ = "/dev/loop" + std::to_string(ioctl(control.Descriptor(), LOOP_CTL_GET_FREE));
            device_ = cFile::Open(path_, cFile::eAccess::Read, error);
            isThere_ = SetFile(LOOP_SET_FD, file);
        } while (error.value() == ENXIO || (!isThere_ && errno == EBUSY)); // somebody else has just taken it
    }
    ~cLoopDevice() { ioctl(device_.Descriptor(), LOOP_CLR_FD); }

    // As if it were unplugged: nothing of it can be read any more, and what is at its place is another disk.
    void Break()
    {
        const std::string other = folder_ / "other";
        WriteContent(other, "");
        // LOOP_CHANGE_FD takes only a file of the same size, and the first one has 131072 numbers
        // of 8 digits, 1 MiB. Cut to nothing afterwards, it leaves the device its size but no data
        // to read.
        std::filesystem::resize_file(other, 1 << 20);
        EXPECT_TRUE(SetFile(LOOP_CHANGE_FD, other));
        std::filesystem::resize_file(other, 0);
    }

    bool IsThere() const { return isThere_; }
    const std::string &Path() const { return path_; }

private:
    bool SetFile(unsigned long request, const std::string &file)
    {
        std::error_code error;
        // Opened for reading only, which makes the loop device read-only, as LOOP_CHANGE_FD
        // demands. The kernel keeps its own hold on the file, so it may be closed on return.
        const cFile backing = cFile::Open(file, cFile::eAccess::Read, error);
        return ioctl(device_.Descriptor(), request, backing.Descriptor()) == 0;
    }

    const cTemporaryFolder folder_;
    cFile device_;
    std::string path_;
    bool isThere_ = false;
};

// Someone with a helper, in front of a disk that only root may open: a loop device that a made-up /sys shows
// as one.
class DiskAccess : public testing::Test {
protected:
    void SetUp() override
    {
        std::string content;
        // Number i thus lies at byte 8 * i.
        for (int i = 0; i < 1 << 17; ++i)
            content += Number(i);
        WriteContent(file_, content);
        disk_ = std::make_unique<cLoopDevice>(file_);
        if (!disk_->IsThere())
            GTEST_SKIP() << "needs root and loop devices";
        std::filesystem::permissions(machine_.Root(), std::filesystem::perms{0755});
    }

    // "virtual" is how /sys shows it truly.
    std::string Plug(const cLoopDevice &disk, const std::string &bus, const std::string &sequence = "1")
    {
        const std::string name = std::filesystem::path(disk.Path()).filename(),
                          place = bus + "/block/" + name;
        // For loop3 this is 7:3, the number the real device has, since the loop driver's major is
        // 7.
        machine_.Plug(place, "7:" + name.substr(4), {{"diskseq", sequence}});
        return place;
    }

    // In a process of its own.
    void Try(const std::function<void()> &person)
    {
        // The order matters: /sys is made private so that the bind mount stays in this process's
        // namespace, and the helper is started and the groups are dropped while the process is
        // still root.
        const auto result = [&] {
            EXPECT_EQ(unshare(CLONE_NEWNS), 0);
            EXPECT_EQ(mount(nullptr, "/sys", nullptr, MS_PRIVATE, nullptr), 0);
            EXPECT_EQ(mount((machine_.Root() + "/sys").c_str(), "/sys", nullptr, MS_BIND, nullptr), 0);
            EXPECT_TRUE(StartDiskHelper({HelperPath()}) && setgroups(0, nullptr) == 0);
            BecomeRoot(false);
            person();
            // Failed expectations stay in the child process, so the exit code has to carry them
            // out.
            return HasFailure() ? 1 : 0;
        };
        EXPECT_EXIT(_exit(result()), testing::ExitedWithCode(0), "");
    }
    // Changes the effective user alone, so the process can become root again.
    static void BecomeRoot(bool root) { EXPECT_EQ(seteuid(root ? 0 : 65534), 0); }

    // What the disk holds: no other one has the same, also where this test runs twice at once.
    static std::string Number(int index)
    {
        // Set once, in SetUp, so the child that Try forks goes on with its parent's numbers
        // although its own getpid() differs.
        static const int first = 10'000'000 + getpid();
        return std::to_string(first + index);
    }
    static std::string Read(const cDrive &drive, uint64_t offset,
                            cDrive::eCache cache = cDrive::eCache::Bypass)
    {
        // Reads past the cache need an aligned buffer. Only the first 8 bytes, one number, are
        // returned, and nothing when the read failed.
        alignas(4096) static char sectors[4096];
        const sTransfer read =
            drive.ReadAt({reinterpret_cast<uint8_t *>(sectors), sizeof(sectors)}, offset, cache);
        return {sectors, std::min<size_t>(read.bytes, 8)};
    }

    cMachine machine_;
    const std::string file_ = machine_.Root() + "/disk";
    std::unique_ptr<cLoopDevice> disk_;
};

TEST_F(DiskAccess, ReadsWhatOnlyRootMayOpenAndCannotWriteIt)
{
    Plug(*disk_, "pci0000:00");
    Try([&] {
        EXPECT_LT(open(disk_->Path().c_str(), O_RDONLY), 0);
        EXPECT_LT(OpenWithHelp(disk_->Path(), O_RDWR), 0);
        std::error_code error;
        const std::shared_ptr<cDrive> drive = OpenDrive(disk_->Path(), error);
        ASSERT_TRUE(drive) << error.message();
        EXPECT_EQ(Read(*drive, 4096), Number(512));
        EXPECT_EQ(Read(*drive, 8192, cDrive::eCache::Use), Number(1024));

        const int descriptor = OpenWithHelp(disk_->Path(), O_RDONLY);
        EXPECT_LT(write(descriptor, "y", 1), 0);
        // Opening it anew through /proc must not turn a descriptor for reading into one for
        // writing.
        EXPECT_LT(open(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), O_RDWR), 0);
        EXPECT_EQ(fcntl(descriptor, F_GETFD), FD_CLOEXEC);
        EXPECT_EQ(prctl(PR_GET_DUMPABLE), 0) << "others could take it";
    });
}

TEST_F(DiskAccess, RefusesLoopDevices)
{
    Plug(*disk_, "virtual");
    Try([&] {
        EXPECT_LT(OpenWithHelp(disk_->Path(), O_RDONLY), 0);
        EXPECT_EQ(errno, EACCES);
    });
}

TEST_F(DiskAccess, ReadsOnWhenTheDiskComesBackUnderAnotherName)
{
    const std::string place = Plug(*disk_, "pci0000:00");
    Try([&] {
        std::error_code error;
        const std::shared_ptr<cDrive> drive = OpenDrive(disk_->Path(), error);
        ASSERT_TRUE(drive) << error.message();
        EXPECT_EQ(Read(*drive, 4096), Number(512));
        BecomeRoot(true);
        machine_.Unplug(place);
        disk_->Break();
        BecomeRoot(false);
        EXPECT_EQ(Read(*drive, 8192), "");
        EXPECT_TRUE(drive->IsGone());
        EXPECT_FALSE(drive->ComeBack());

        BecomeRoot(true);
        // disk_ still occupies its loop device, so the same content now appears under another
        // name, with another diskseq.
        const cLoopDevice again(file_);
        Plug(again, "pci0000:00", "2");
        BecomeRoot(false);
        EXPECT_TRUE(drive->ComeBack());
        EXPECT_EQ(Read(*drive, 8192), Number(1024));
        // again is taken down at the end of this block, which is root's work as setting it up was.
        BecomeRoot(true);
    });
}

TEST(DiskHelperStart, KnowsWhenNobodyBecomesTheHelper)
{
    EXPECT_FALSE(StartDiskHelper({"/bin/false"})); // as pkexec ends when a password is refused
    EXPECT_FALSE(StartDiskHelper({"/missing"}));
    EXPECT_FALSE(HasDiskHelper());
}

} // namespace
} // namespace tessaro::platform
