// Drives the engine without a window, on the road that the wizard takes. For developers: tests of whole
// images, measurements, and a look into a disk.

#include "copying.h"
#include "listing.h"
#include "stages.h"

#include "base/format.h"
#include "base/utf8.h"
#include "fs/detection/detect_manager.h"
#include "io/devices/win_hd_io.h"
#include "io/flat_io.h"
#include "platform/files.h"
#include "platform/machine.h"
#include "storage/storage_manager.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tessaro::engine {
namespace {

constexpr const char *kUsage = "engine list IMAGE... [--hash] [--threads N]\n"
                               "    every file system that mounts, and every object on it\n"
                               "engine copy IMAGE... --to DIR\n"
                               "    the same, copied to DIR, a numbered folder for each file system\n";

struct sCommand {
    std::string_view name;
    std::vector<std::string> images;
    sListingOptions listing;
    std::string target; // of a copy
};

std::optional<sCommand> ReadCommand(int count, char **arguments)
{
    if (count < 2)
        return std::nullopt;
    sCommand command{arguments[1], {}, {.hash = false, .threads = platform::ProcessorCount()}, {}};
    for (int i = 2; i < count; ++i) {
        const std::string_view argument = arguments[i];
        if (argument == "--hash")
            command.listing.hash = true;
        else if (argument == "--threads" && i + 1 < count)
            command.listing.threads = std::clamp(std::atoi(arguments[++i]), 1, 64);
        else if (argument == "--to" && i + 1 < count)
            command.target = std::filesystem::absolute(arguments[++i]).lexically_normal();
        else if (argument.starts_with("--"))
            return std::nullopt;
        else
            command.images.emplace_back(argument);
    }
    const bool isWhole = !command.images.empty() &&
                         (command.name == "list" || (command.name == "copy" && !command.target.empty()));
    return isWhole ? std::optional(command) : std::nullopt;
}

std::string FileSystemLine(int number, cVFS &fileSystem, const std::string &image)
{
    sPartRecord &record = fileSystem.GetRecord();
    const auto *label = record.Find<cPartNameData>();
    std::string type = WideToHostText(GetFsTypeName(fileSystem.GetTypeCode()));
    std::ranges::replace(type, ' ', '_');
    return FormatText("# %d %s first=%llu sectors=%llu label=%s source=%s\n", number, type,
                      record.GetFirstBlock(), record.GetBlockCount(),
                      label ? WideToHostText(label->name) : "", image);
}

// An image is read through the system's cache, a disk with the care that a disk needs.
std::unique_ptr<cBaseIO> OpenSource(const std::string &path)
{
    std::unique_ptr<cBaseIO> io;
    if (platform::InfoOf(path).kind == platform::eKind::Device)
        io = std::make_unique<cNamedWinHDIO>();
    else
        io = std::make_unique<cFlatIO>();
    return io->Open(cNamedFileResource(HostToWideText(path)), true) ? std::move(io) : nullptr;
}

int Run(const sCommand &command)
{
    cStages stages;
    cVFSDetectManager detector;
    cQRNLStorageManager storages(detector);
    int number = 0;
    int failures = 0;
    for (const std::string &image : command.images) {
        stages.Begin("open");
        auto io = OpenSource(image);
        if (!io) {
            std::fprintf(stderr, "%s cannot be opened\n", image.c_str());
            ++failures;
            continue;
        }
        sStorage &storage = storages.AddStorage(std::move(io));

        const bool isCopy = command.name == "copy";
        stages.Begin(isCopy ? "copy" : command.listing.hash ? "read" : "list");
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            cVFS *fileSystem = item.record.Find<cVFS>();
            if (!fileSystem)
                return;
            std::fputs(FileSystemLine(++number, *fileSystem, image).c_str(), stdout);
            if (!isCopy)
                ListObjects(*fileSystem, command.listing);
            else if (!CopyObjects(*fileSystem, command.target + '/' + std::to_string(number)))
                ++failures;
        });
    }
    stages.Print();
    return failures == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

} // namespace
} // namespace tessaro::engine

int main(int count, char **arguments)
{
    using namespace tessaro::engine;

    if (const auto command = ReadCommand(count, arguments))
        return Run(*command);
    std::fputs(kUsage, count < 2 ? stdout : stderr);
    return count < 2 ? EXIT_SUCCESS : 2;
}
