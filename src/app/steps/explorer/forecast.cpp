/*
 * Compares what a found file begins with to what its name promises. LookUpForecast answers at once
 * from the header types noted by the scan, and names a sector to read where those notes do not
 * settle the matter. cForecastJob takes such sectors as requests, reads them on its own thread and
 * notes the detected type in the same header storage. One mutex guards the queue, the answers and
 * the current source, but it is released while the disk is read.
 */
#include "app/steps/explorer/forecast.h"

#include "base/text/letter_case.h"
#include "base/zeros.h"
#include "copyout/source_facts.h"
#include "rawdetect/name_check.h"
#include "rawdetect/raw_detect.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace tessaro {
namespace {

std::shared_ptr<cIRawUniStorage> FindHeaders(const cVFS &fileSystem)
{
    const auto *extension = fileSystem.GetRecord().Find<cRawFileHeaderMapStorageExtension>();
    return extension ? extension->GetStorage() : nullptr;
}

eForecast ForecastOf(std::u16string_view name, uint32_t type, const cIRawUniStorage &headers)
{
    // Type 0 means that no format was recognised, which speaks neither for nor against the name.
    if (type == 0)
        return eForecast::Unknown;
    return IsCompatible(name, headers.GetExtensionById(type)) ? eForecast::Fits : eForecast::Differs;
}

} // namespace

sForecast LookUpForecast(const cFSObject &object)
{
    const auto *found = dynamic_cast<const cVirtualRFS *>(object.fileSystem);
    const auto headers = found && object.kind == eFsObject::File ? FindHeaders(*found) : nullptr;
    // Without headers the start is kSparse, which has to fail the next test, because headers is
    // dereferenced right after it. Types are noted by sector, so a start within a sector gets no
    // forecast either.
    const int64_t start = headers ? found->GetObjectDataStart(object) : kSparse;
    if (start < 0 || start % kBlockSize != 0)
        return {};
    const auto sector = static_cast<uint64_t>(start / kBlockSize);
    const cIRawUniStorage::sHeader header = headers->GetHeaderType(sector);
    const bool isOverwritten = found->GetObjectFlags(object) & vrfs_flag::kOverwritten;
    // The scan does not tell erased places from those of an unknown kind.
    if (header.type == 0 && (header.wasScanned ? WasDeleted(object) : !isOverwritten))
        return {.unreadSector = sector};
    // What begins there as it should may be the file that was written over this one.
    const eForecast state = ForecastOf(object.name, header.type, *headers);
    return {isOverwritten && state == eForecast::Fits ? eForecast::Unknown : state};
}

// --- The job

void cForecastJob::Request(const cVFS &fileSystem, std::deque<sRequest> requests)
{
    {
        const std::lock_guard lock(mutex_);
        const sPartRecord &record = fileSystem.GetRecord();
        if (!source_)
            source_ = std::make_shared<sSource>(
                sSource{record.GetIO()->Clone(), record.GetFirstBlock(), FindHeaders(fileSystem)});
        requests_ = std::move(requests);
        // A row that was begun is not read again before the next Reset, however often the list
        // asks for it.
        std::erase_if(requests_,
                      [this](const sRequest &request) { return begunRows_.contains(request.row); });
    }
    woken_.Signal();
    if (!IsRunning())
        Start();
}

std::vector<cForecastJob::sAnswer> cForecastJob::TakeAnswers()
{
    const std::lock_guard lock(mutex_);
    return std::exchange(answers_, {});
}

void cForecastJob::Reset()
{
    const std::lock_guard lock(mutex_);
    source_.reset();
    requests_.clear();
    begunRows_.clear();
    answers_.clear();
}

int cForecastJob::Run()
{
    cIRawDetect detector;
    while (!IsStopRequested()) {
        if (!AnswerNext(detector))
            woken_.Wait();
    }
    return 0;
}

// False when nothing waits.
bool cForecastJob::AnswerNext(cIRawDetect &detector)
{
    std::unique_lock lock(mutex_);
    if (requests_.empty())
        return false;
    const sRequest request = std::move(requests_.front());
    requests_.pop_front();
    begunRows_.insert(request.row);
    // This copy keeps the device and the headers alive during the unlocked read, even if Reset
    // drops source_ meanwhile.
    const std::shared_ptr<sSource> source = source_;

    lock.unlock();
    const eForecast state = DetectContent(detector, *source, request);
    lock.lock();
    // A Reset during the read leaves source_ null or pointing to a newer object, so the late
    // answer is dropped. onAnswer_ runs with the mutex held and must not call Request, TakeAnswers
    // or Reset itself.
    if (source == source_) {
        answers_.push_back({request.row, state});
        onAnswer_();
    }
    return true;
}

eForecast cForecastJob::DetectContent(cIRawDetect &detector, const sSource &source, const sRequest &request)
{
    std::array<uint8_t, 2 * kBlockSize> buffer;
    const auto first = static_cast<int64_t>(source.firstBlock + request.sector);
    const size_t sectors = source.device ? source.device->ReadBlocksAt(first, buffer.data(), 2) : 0;
    const cByteView data(buffer.data(), sectors * kBlockSize);
    const uint32_t type = sectors > 0 ? detector.ReportAtSector(data, request.sector) : 0;
    // Both returns below come before SetHeaderType, so these zeros are not noted as a type.
    if (type == 0 && sectors > 0 && IsZeroFilled(data)) {
        // The image of an optical disc begins with zeros when all is well, and so may others.
        if (GetFoldedExtension(request.name) == u"iso")
            return eForecast::None;
        if (request.wasDeleted)
            return eForecast::Zeros;
    }
    source.headers->SetHeaderType(request.sector, type);
    return ForecastOf(request.name, type, *source.headers);
}

} // namespace tessaro
