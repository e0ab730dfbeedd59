#include "app/steps/explorer/forecast.h"

#include "base/zeros.h"
#include "gui/look/file_kinds.h"
#include "rawdetect/raw_detect.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace tessaro {
namespace {

// What was recognised, and the extensions that such content has too.
constexpr std::pair<std::u16string_view, std::u16string_view> kOtherExtensions[] = {
    {u"ole", u"doc xls ppt msg db msm msi"},
    {u"jpg", u"jpeg"},
    {u"rwl", u"rw2"},
    {u"heic", u"hif avif"},
    {u"tiff", u"tif nef cr2 dng gpr arw nrw orf iiq mos"},
    {u"raw", u"cr2 3fr kdc mef nef orf tif nrw srw"},
    {u"zip", u"docx xlsx pptx"},
    {u"dll", u"mui sys exe efi ocx sfx"},
    {u"exe", u"mui sys dll efi ocx sfx"},
    {u"html", u"htm"},
    {u"xml", u"plist manifest vmxf config vsixmanifest"},
    {u"xsl", u"xslt"},
};

std::shared_ptr<cIRawUniStorage> FindHeaders(const cVFS &fileSystem)
{
    const auto *extension = fileSystem.GetRecord().Find<cRawFileHeaderMapStorageExtension>();
    return extension ? extension->GetStorage() : nullptr;
}

eForecast ForecastOf(std::u16string_view name, uint32_t type, const cIRawUniStorage &headers)
{
    if (type == 0)
        return eForecast::Unknown;
    return IsCompatible(name, headers.GetExtensionById(type)) ? eForecast::Fits : eForecast::Differs;
}

} // namespace

bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension)
{
    const _guardchar<char16_t> extension = GetFoldedExtension(name);
    if (extension.empty())
        return false;
    const auto *row = std::ranges::find_if(kOtherExtensions,
                                           [&](const auto &one) { return one.first == detectedExtension; });
    const auto isIt = [&](const auto &other) { return std::ranges::equal(other, extension); };
    return extension == detectedExtension ||
           (row != std::end(kOtherExtensions) &&
            std::ranges::any_of(std::views::split(row->second, u' '), isIt));
}

sForecast LookUpForecast(const cFSObject &object)
{
    const auto *found = dynamic_cast<const cVirtualRFS *>(object.fileSystem);
    const auto headers = found && object.kind == eFsObject::File ? FindHeaders(*found) : nullptr;
    const int64_t start = headers ? found->GetObjectDataStart(object) : kSparse;
    if (start < 0 || start % kBlockSize != 0)
        return {};
    const auto sector = static_cast<uint64_t>(start / kBlockSize);
    const cIRawUniStorage::sHeader header = headers->GetHeaderType(sector);
    const bool isOverwritten = found->GetObjectFlags(object) & vrfs_flag::kOverwritten;
    if (header.type == 0 && !header.wasScanned && !isOverwritten)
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
    const std::shared_ptr<sSource> source = source_;

    lock.unlock();
    const eForecast state = DetectContent(detector, *source, request);
    lock.lock();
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
    if (type == 0 && sectors > 0 && IsZeroFilled(data)) {
        // The image of an optical disc begins with zeros when all is well.
        return GetFoldedExtension(request.name) == u"iso" ? eForecast::None : eForecast::Zeros;
    }
    source.headers->SetHeaderType(request.sector, type);
    return ForecastOf(request.name, type, *source.headers);
}

} // namespace tessaro
