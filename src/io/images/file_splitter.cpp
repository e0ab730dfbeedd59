#include "io/images/file_splitter.h"

#include "base/text/format.h"
#include "io/streams/file_io.h"

#include <algorithm>

namespace tessaro {
namespace {

class cFileIOSplitter : public cFileIOTarget {
public:
    cFileIOSplitter(std::u16string_view path, uint64_t fragmentSize)
        : path_(path), fragmentSize_(fragmentSize)
    {
    }

    bool IsOpen() const override { return !isClosed_; }
    uint64_t GetSize() const override { return size_; }
    size_t Read(std::span<uint8_t>) override { return 0; }
    bool SetSize(uint64_t size) override { return size == size_; }

    size_t Write(cByteView data) override
    {
        size_t done = 0;
        while (done < data.Size()) {
            const uint64_t inFragment = position_ % fragmentSize_;
            const cByteView piece = data.Sub(done, fragmentSize_ - inFragment);
            if (!OpenFragment(position_ / fragmentSize_) || !fragment_.Seek(inFragment) ||
                !fragment_.WriteExact(piece)) {
                hasLostData_ = true;
                break;
            }
            done += piece.Size();
            position_ += piece.Size();
            size_ = std::max(size_, position_);
        }
        return done;
    }

    // Never beyond what was written.
    bool Seek(uint64_t position) override
    {
        position_ = std::min(position, size_);
        return !isClosed_;
    }

    bool Close() override
    {
        isClosed_ = true;
        CloseFragment();
        return !hasLostData_;
    }

    bool OpenFragment(uint64_t index)
    {
        if (fragment_.IsOpen() && index == index_)
            return true;
        CloseFragment();
        const std::optional<_guardchar<char16_t>> path = GetFragmentPath(path_, index);
        if (isClosed_ || !path ||
            !(index < madeCount_ ? fragment_.Open(*path, cFileIO::eAccess::ReadWrite)
                                 : fragment_.Create(*path)))
            return false;
        index_ = index;
        madeCount_ = std::max(madeCount_, index + 1);
        return true;
    }

private:
    void CloseFragment() { hasLostData_ |= fragment_.IsOpen() && !fragment_.Close(); }

    const _guardchar<char16_t> path_;
    const uint64_t fragmentSize_;
    uint64_t size_ = 0;
    uint64_t position_ = 0;
    cFileIO fragment_;
    uint64_t index_ = 0;
    uint64_t madeCount_ = 0; // fragments below it are ours; the others are emptied first
    bool isClosed_ = false;
    bool hasLostData_ = false;
};

} // namespace

std::optional<_guardchar<char16_t>> GetFragmentPath(std::u16string_view path, uint64_t index)
{
    const size_t mark = path.find(u'#', path.rfind(u'/') + 1);
    if (mark == path.npos)
        return FormatWideText(u"%s%02u", path, index);

    const std::u16string_view rest = path.substr(mark + 1);
    if (rest.find(u'#') != rest.npos)
        return {};
    const bool hasWidth = !rest.empty() && rest[0] >= u'0' && rest[0] <= u'9';
    return FormatWideText(u"%s%0*u%s", path.substr(0, mark), hasWidth ? rest[0] - u'0' : 3, index,
                          rest.substr(hasWidth ? 1 : 0));
}

std::unique_ptr<cFileIOTarget> CreateFileSplitter(std::u16string_view path, uint64_t fragmentSize)
{
    auto splitter = std::make_unique<cFileIOSplitter>(path, fragmentSize);
    return fragmentSize != 0 && splitter->OpenFragment(0) ? std::move(splitter) : nullptr;
}

} // namespace tessaro
