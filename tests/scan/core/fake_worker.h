// A worker that does what a test tells it. Without being told anything it takes part, and finds nothing.

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/store/virtual_rfs.h"

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace tessaro {

// Each member stands behind the method of cFakeWorker that calls it, so a test sets just those it
// cares about. The defaults have to be callable, as calling an empty std::function throws.
struct sFakeWorker {
    std::function<bool()> attach = [] { return true; };
    std::function<std::optional<sFreeSpaceHolder>(cProgressNotifyTarget &)> mapVolume =
        [](cProgressNotifyTarget &) { return std::nullopt; };
    std::function<void(const cScanChunk &)> scan = [](const cScanChunk &) {};
    std::function<void(cProgressNotifyTarget &)> build = [](cProgressNotifyTarget &) {};
    std::vector<std::u16string> finds = {}; // a file system of that name each ...
    std::function<void(cVFSRSharedMemoryStorageV4 &)> fill = [](auto &store) { // ... with a file of 4 bytes
        // The 5 is also the number that CollectResults gives to cVirtualRFS, so the two have to
        // change together.
        store.PutDataFile(16, {5, u"file", {}}, std::string_view("data"));
    };
};

class cFakeWorker : public cVRFSUniScanWorker {
public:
    explicit cFakeWorker(sFakeWorker acts) : acts_(std::move(acts)) {}

    bool Attach(sPartRecord &source, const sScanSettings &) override
    {
        // Kept before the test has its say and used by CollectResults, so Attach has to come
        // first, and the record has to live until the results are collected.
        source_ = &source;
        return acts_.attach();
    }
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &, cProgressNotifyTarget &progress) override
    {
        return acts_.mapVolume(progress);
    }
    void ScanSectors(const cScanChunk &chunk) override { acts_.scan(chunk); }
    void BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &progress, eImported) override
    {
        acts_.build(progress);
    }
    std::vector<sScanResultEntry> CollectResults() override
    {
        std::vector<sScanResultEntry> results;
        // Each call makes new file systems and hands them over to the caller. Files are linked
        // into the tree after fill, which puts them into the store.
        for (const std::u16string &name : acts_.finds) {
            auto found = std::make_unique<cVirtualRFS>(eFsType::Ntfs, 5);
            found->Mount(*source_);
            acts_.fill(found->GetStore());
            found->GetStore().LinkObjectsIntoTree(nullptr);
            results.push_back({.fileSystem = std::move(found), .name = name, .type = eFsType::Ntfs});
        }
        return results;
    }

private:
    const sFakeWorker acts_;
    sPartRecord *source_ = nullptr;
};

} // namespace tessaro
