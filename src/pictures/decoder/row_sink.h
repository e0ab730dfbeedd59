// Where a reader puts the rows of a page. The sink cuts, flattens and averages them, and hands each row of
// the output on as soon as it is whole: so a format only has to deliver rows, and a crash loses few of them.

#pragma once

#include "pictures/common/protocol.h"

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <vector>

namespace tessaro {

class cRowSink {
public:
    // Answers a cut that lies inside the page, or nothing when no pixels are wanted.
    using cAsk = std::function<std::optional<sPageCut>(const sStoredPage &)>;
    using cEmit = std::function<void(int y, std::span<const uint32_t> row)>;

    cRowSink(cAsk ask, cEmit emit, eQuestion question = eQuestion::Page)
        : ask_(std::move(ask)), emit_(std::move(emit)), question_(question)
    {
    }

    // Whether a smaller picture of the same scene will do.
    bool IsThumbnail() const { return question_ == eQuestion::Thumbnail; }
    bool WantsOnlySize() const { return question_ == eQuestion::Size; }

    // Once. False for an absurd size, and when no pixels are wanted.
    bool Begin(const sStoredPage &page);
    bool HasBegun() const { return hasBegun_; }

    // How often a reader may halve the page's sides without harm to the output, and the size that it makes of
    // it.
    int GetHalvings() const;
    void SetReducedSize(sPageSize size);

    // Rows before the first and from the end on are not needed.
    int GetFirstRow() const { return cut_.top; }
    int GetEndRow() const { return cut_.top + cut_.size.height; }

    // Each row once, from the top or from the bottom.
    void Put(int y, std::span<const uint32_t> row);
    // All rows at once, the top one first.
    void PutAll(std::span<const uint32_t> pixels);
    // Hands on the rows of the output of which only a part has come.
    void Finish();

private:
    // Of an output row: each channel of each column of the cut, weighted by how much of the row it covers.
    struct sSums {
        std::vector<float> channels;
        int64_t weight = 0;
    };

    void Add(int outputY, int64_t weight);
    void Emit(int outputY, const sSums &sums);

    const cAsk ask_;
    const cEmit emit_;
    const eQuestion question_;
    bool hasBegun_ = false;
    sPageSize size_;
    sPageCut cut_;
    std::vector<uint32_t> flat_; // the cut of the current row
    std::vector<uint32_t> output_;
    std::map<int, sSums> pending_;
};

} // namespace tessaro
