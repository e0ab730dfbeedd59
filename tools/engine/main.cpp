// Drives the engine without a window, on the road that the wizard takes. For developers: tests of whole
// images, measurements, and a look into a disk.

#include "copying.h"
#include "disk_text.h"
#include "listing.h"
#include "scanning.h"
#include "serial_image.h"
#include "stages.h"
#include "tree.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "copyout/source_facts.h"
#include "fs/detection/detect_manager.h"
#include "io/images/open_source.h"
#include "platform/drives.h"
#include "platform/machine.h"
#include "platform/places.h"
#include "platform/program.h"
#include "scan/store/virtual_rfs.h"
#include "storage/raid/assembly.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tessaro::engine {
namespace {

constexpr const char *kUsage = "engine tree IMAGE...\n"
                               "    the partition tree of each, and of the arrays that they make up\n"
                               "engine list IMAGE... [--hash]\n"
                               "    every file system that mounts, and every object on it\n"
                               "engine scan IMAGE... [--hash]\n"
                               "    every file system that a scan of the whole image finds\n"
                               "engine copy IMAGE... --to DIR [--scan]\n"
                               "    the same, copied to DIR, a numbered folder for each file system\n"
                               "[--partition N]  only the Nth partition of each image\n"
                               "[--workers ntfs,...]  what a scan looks for; else all that it can\n"
                               "[--degraded]  also the arrays that lack members\n"
                               "[--serial TEXT]  of the disk that the next image was taken from\n"
                               "[--threads N]\n";

// The parsers of foreign disks never run as root.
constexpr const char *kOwnRights = ", for you may not do that yourself; sudo lends its rights only to disks";

// An image as the command line names it. The serial stays empty unless --serial came before the
// path, and an empty one makes Open add the image unwrapped.
struct sImage {
    std::string path;
    std::string serial;
};

// What one run is to do, filled by ReadCommand and only read afterwards. The options for listing
// and scanning are both carried along, whichever command was given.
struct sCommand {
    std::string_view name;
    std::vector<sImage> images;
    sAssemblyOptions assembly;
    // Set by the scan command and by --scan alike, so that copy can work on what a scan finds
    // instead of on what mounts.
    bool scans = false;
    int partition = 0; // 0: the whole image
    sListingOptions listing;
    sScanOptions scan;
    std::string target; // of a copy
};

// Returns nothing for a command that cannot be carried out, upon which main prints the usage.
// Options and images may come in any order, save that --serial holds for the image after it.
std::optional<sCommand> ReadCommand(int count, char **arguments)
{
    if (count < 2)
        return std::nullopt;
    sCommand command;
    command.name = arguments[1];
    command.scans = command.name == "scan";
    // Only the listing starts with the number of processors. The scan's own count stays 0 unless
    // --threads is given, which leaves the choice to the scan.
    command.listing.threads = platform::ProcessorCount();
    std::string serial;
    for (int i = 2; i < count; ++i) {
        const std::string_view argument = arguments[i];
        // An option that lacks its value fails this test, falls through to the branch for unknown
        // options and is refused: "list a.img --threads" yields the usage and does not take the
        // option for an image.
        const bool hasValue = i + 1 < count;
        if (argument == "--hash") {
            command.listing.hash = true;
        } else if (argument == "--scan") {
            command.scans = true;
        } else if (argument == "--degraded") {
            command.assembly.allowIncomplete = true;
        } else if (argument == "--serial" && hasValue) {
            serial = arguments[++i];
        } else if (argument == "--threads" && hasValue) {
            // One number serves both the listing and the scan. atoi gives 0 for what is not a
            // number, and the clamp turns that into 1, while 200 becomes 64.
            command.listing.threads = command.scan.threads = std::clamp(std::atoi(arguments[++i]), 1, 64);
        } else if (argument == "--partition" && hasValue) {
            command.partition = std::atoi(arguments[++i]);
        } else if (argument == "--workers" && hasValue) {
            command.scan.workers = ReadWorkerNames(arguments[++i]);
            // An empty list would mean every worker to Scan, so a misspelt name has to end the
            // command here instead of widening the scan.
            if (command.scan.workers.empty())
                return std::nullopt;
        } else if (argument == "--to" && hasValue && *arguments[i + 1]) {
            command.target = std::filesystem::absolute(arguments[++i]).lexically_normal();
        } else if (argument.starts_with("--")) {
            return std::nullopt;
        } else {
            // The exchange empties the serial as it hands it over, so that it does not stick to
            // later images: in "--serial A x.img y.img" only x.img gets A.
            command.images.push_back({std::string(argument), std::exchange(serial, {})});
        }
    }
    // A command needs a known name and at least one image, and a copy needs a target too. An empty
    // value for --to has been refused above.
    const bool isWhole = !command.images.empty() &&
                         (command.name == "tree" || command.name == "list" || command.name == "scan" ||
                          (command.name == "copy" && !command.target.empty()));
    return isWhole ? std::optional(command) : std::nullopt;
}

// Tries the path once more as a drive, merely to learn the error code. The answer is the tail of a
// message, and empty for any cause but a lack of rights.
const char *WhyNotOpened(const std::string &image)
{
    std::error_code error;
    platform::OpenDrive(image, error);
    return error == std::errc::permission_denied ? kOwnRights : "";
}

// A place whose file system cannot be told does not count as forbidden.
bool IsForbidden(const std::string &target)
{
    const auto place = platform::FileSystemOf(target);
    return place && place->isForbidden;
}

// One run of the tool. Its parts answer whether all went well.
class cRun {
public:
    // Keeps a reference only, so the command must outlive the run.
    explicit cRun(const sCommand &command) : command_(command) {}

    // Opens the images, assembles arrays from them and then shows each storage. A failure along
    // the way makes the answer false but does not stop the rest, apart from a forbidden target,
    // which ends the run before an image is opened.
    bool Do()
    {
        if (command_.name == "copy" && IsForbidden(command_.target)) {
            std::fprintf(stderr, "%s cannot be written%s\n", command_.target.c_str(), kOwnRights);
            return false;
        }
        // Declared before the storages, which are built upon it, and therefore destroyed after
        // them.
        cVFSDetectManager detector;
        cQRNLStorageManager storages(detector);
        // Holds the images that did open, and no others, to keep step with the storages: a failed
        // image adds to neither.
        std::vector<std::string> names; // of the storages
        stages_.Begin("open");
        bool isWhole = true;
        for (const sImage &image : command_.images) {
            if (Open(image, storages))
                names.push_back(image.path);
            else
                isWhole = false;
        }
        AssembleVirtualRaids(storages, command_.assembly);

        size_t index = 0;
        // Relies on the storages coming in the order in which they were added, the arrays behind
        // the images. With two images and one array, the first two take their names from the list
        // and the third goes to NameOfArray, which accepts nothing but arrays.
        for (const sStorage &storage : storages.GetStorages()) {
            const std::string name = index < names.size() ? names[index++] : NameOfArray(*storage.io);
            if (command_.name == "tree")
                PrintTree(storage, name);
            else
                isWhole &= ShowImage(storage.tree, name);
        }
        // Finding nothing is a failure for a copy alone. The message is left out when something
        // else has failed, for that has been reported already.
        if (command_.name == "copy" && isWhole && count_ == 0) {
            std::fputs("no file system was found, so nothing was copied\n", stderr);
            isWhole = false;
        }
        std::fflush(stdout); // or the two outputs would mix in a line
        stages_.Print();
        return isWhole;
    }

private:
    static bool Open(const sImage &image, cQRNLStorageManager &storages)
    {
        std::unique_ptr<cBaseIO> io = OpenSource(image.path);
        // Two cases end here: no source at all, for which WhyNotOpened may add a reason, and one
        // that opens but holds not even one block.
        if (!io || io->GetBlockCount() == 0) {
            std::fprintf(stderr, "%s %s%s\n", image.path.c_str(),
                         io ? "is shorter than a sector" : "cannot be opened",
                         io ? "" : WhyNotOpened(image.path));
            return false;
        }
        // The wrapper takes over the image and has to be in place before AddStorage, which takes
        // ownership in turn.
        if (!image.serial.empty())
            io = std::make_unique<cSerialImage>(std::move(io), HostToWideText(image.serial));
        storages.AddStorage(std::move(io));
        return true;
    }

    // Shows either each record of the tree that has a file system, or what one scan finds. With
    // --partition both are confined to a single record.
    bool ShowImage(const cPartTree &tree, const std::string &image)
    {
        std::vector<sPartRecord *> all;
        std::vector<sPartRecord *> partitions;
        // Partitions are the items without children; a disk whose root holds two of them gives
        // three records in all, but two partitions.
        tree.ForEachItem([&](cPartTreeItem &item) {
            all.push_back(&item.record);
            if (item.GetChildren().empty())
                partitions.push_back(&item.record);
        });
        if (command_.partition != 0) {
            // The user counts from 1, so --partition 2 takes index 1. A negative number becomes a
            // huge one in the cast and is turned down by the same test as one beyond the end.
            const auto wanted = static_cast<size_t>(command_.partition) - 1;
            if (wanted >= partitions.size()) {
                std::fprintf(stderr, "%s has no partition %d\n", image.c_str(), command_.partition);
                return false;
            }
            all = {partitions[wanted]};
        }
        if (command_.scans) {
            // Scans the chosen partition, or else the first item of the tree. The list attached to
            // it names all partitions of the image even when one was chosen.
            all.front()->SetExtension(std::make_unique<cPartitionsWithin>(partitions));
            return ScanRange(*all.front(), image);
        }
        bool isWhole = true;
        for (sPartRecord *record : all)
            isWhole &= ShowMounted(*record, image);
        return isWhole;
    }

    // A record without a file system is nothing to show and counts as success, or each unformatted
    // partition would fail the run.
    bool ShowMounted(sPartRecord &record, const std::string &image)
    {
        auto *fileSystem = record.Find<cVFS>();
        const auto *label = record.Find<cPartNameData>();
        return !fileSystem || Show(*fileSystem, image, fileSystem->GetTypeCode(), record.GetFirstBlock(),
                                   record.GetBlockCount(), label ? label->name : u"");
    }

    bool ScanRange(sPartRecord &range, const std::string &image)
    {
        bool isWhole = true;
        const std::vector<sScanResultEntry> results = Scan(range, command_.scan, stages_);
        // Results count their sectors from the start of the range, while the output counts from
        // the start of the storage: a volume at sector 0 of a partition that begins at 2048 is
        // shown with first=2048.
        for (const sScanResultEntry &found : results)
            isWhole &= Show(*found.fileSystem, image, found.type, range.GetFirstBlock() + found.firstSector,
                            found.sectorCount, found.name);
        // One result is asked on behalf of all, since they stem from the same scan. The warning
        // leaves the outcome of the run as it is.
        if (command_.name == "copy" && !results.empty() && WasWrittenSinceScan(*results.front().fileSystem))
            std::fputs("the disk was written to after the scan had begun: "
                       "copied files may hold that data instead of their own\n",
                       stderr);
        return isWhole;
    }

    // A lost volume may have begun before the image.
    bool Show(cVFS &fileSystem, const std::string &image, eFsType type, uint64_t firstSector,
              uint64_t sectorCount, std::u16string_view label)
    {
        // The cast brings out a start before the image as a negative number: a sum that has
        // wrapped to 2^64 - 8 is printed as -8. The count raised here also names the folder of the
        // copy, so "# 3" lands in DIR/3.
        std::fputs(FormatText("# %d %s first=%lld sectors=%llu label=%s source=%s\n", ++count_,
                              WordOf(GetFsTypeName(type)), static_cast<int64_t>(firstSector), sectorCount,
                              DiskText(label), image)
                       .c_str(),
                   stdout);

        if (command_.name == "copy") {
            stages_.Begin("copy");
            return CopyObjects(fileSystem, command_.target + '/' + std::to_string(count_));
        }
        // Stages of the same name add up, so the times of all file systems end in one entry.
        stages_.Begin(command_.listing.hash ? "read" : "list");
        ListObjects(fileSystem, command_.listing);
        return true;
    }

    const sCommand &command_;
    cStages stages_;
    // Runs on over all storages, which keeps the numbered folders of a copy apart.
    int count_ = 0; // of file systems
};

} // namespace
} // namespace tessaro::engine

// Ends with 0 when all went well, with EXIT_FAILURE when some part of the run failed, and with 2
// for a command that was not understood. Without arguments the usage is an answer and not an
// error, and goes to standard output.
int main(int count, char **arguments)
{
    using namespace tessaro::engine;

    // Has to stay the first call, ahead of the arguments and of any image.
    tessaro::platform::LeaveRightsToHelper();
    if (const auto command = ReadCommand(count, arguments))
        return cRun(*command).Do() ? EXIT_SUCCESS : EXIT_FAILURE;
    std::fputs(kUsage, count < 2 ? stdout : stderr);
    return count < 2 ? EXIT_SUCCESS : 2;
}
