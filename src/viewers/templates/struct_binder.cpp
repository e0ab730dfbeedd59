/*
 * Places structure definitions over data and records them in the layers of a hex view. A call that
 * binds makes a cRun, which carries the data, the limits and the visited places for that one call.
 * In it Bind instantiates a definition, gives its layout an id and places the id in the layer of
 * its level; BindWithDerived follows the derivations from there, and AutoAssign starts the same
 * way from patterns it finds. Listing goes back: FindStructureAt gets the instance from the id of
 * a placement, and ListStructureRows decodes it from the data.
 */
#include "viewers/templates/struct_binder.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "viewers/hex/data/data_source.h"
#include "viewers/templates/struct_data.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

// One call may come in the middle of painting. Whatever the data says, it ends when the steps of its data are
// spent, or after making colours for so many bytes.
constexpr int64_t kMostColouredBytes = 4 * kMostStructBytes;
// That many bytes are compared with a pattern in the time of any other step.
constexpr size_t kComparisonsInStep = 256;

int LayerOf(const cRawDataStructFieldStruct &definition) { return static_cast<int>(definition.level); }

// The reader keeps a reference to the source, so the result must not outlive it.
cStructData DataOf(cRawGridDataProvider &source)
{
    return {source.GetSize(),
            [&source](int64_t position, std::span<uint8_t> buffer) { return source.Read(position, buffer); }};
}

// Nothing for an offset of 0, which is how formats say "none", and outside the data. Offsets may be negative.
std::optional<int64_t> FindTarget(const sStructDerivation &derivation, const sPlacedStruct &placed)
{
    // Taken as signed, so 0xFFFFFFFFFFFFFFF8 is -8: without a base, a structure at 100 then leads
    // to 92.
    const auto offset = static_cast<int64_t>(derivation.offset.Evaluate(placed));
    int64_t target = 0;
    // The builtin adds the unsigned base and the signed offset as whole numbers and reports a sum
    // that does not fit into 64 signed bits, so no wrapped position gets through.
    if (offset == 0 || __builtin_add_overflow(
                           derivation.base.value_or(static_cast<uint64_t>(placed.position)), offset, &target))
        return {};
    return target >= 0 && target < placed.data.GetSize() ? std::optional(target) : std::nullopt;
}

void AddStructureRows(const cRawDataStructField &field, const _guardchar<char16_t> &path, int64_t position,
                      cStructData &data, std::vector<sStructRow> &rows)
{
    // Asked before each step down, so that a huge array stops at kMostRows instead of running
    // through its count.
    const auto hasRoom = [&] { return rows.size() < cStructBinder::kMostRows; };
    const auto bytes = [&] { return data.At(position, static_cast<size_t>(field.GetSize())); };
    const auto addRow = [&](_guardchar<char16_t> label, _guardchar<char16_t> value) {
        rows.push_back({std::move(label), field.description, std::move(value), position, field.GetSize()});
    };

    if (const cRawDataStructFieldStruct *structure = field.AsStruct()) {
        const _guardchar<char16_t> prefix = path.empty() ? path : path + u'.';
        for (const sStructMember &member : structure->GetMembers())
            if (hasRoom())
                AddStructureRows(*member.field, prefix + Utf8ToWideText(member.name),
                                 position + member.offset, data, rows);
    } else if (const cRawDataStructFieldArray *array = field.AsArray()) {
        const cRawDataStructField &element = array->GetElement();
        // Serves two kinds of label: name[16] with the count for an array shown as one text, and
        // name[0], name[1] and so on for single elements.
        const auto indexed = [&](int64_t index) { return FormatWideText(u"%s[%d]", path, index); };
        if (IsShownAsOneText(element.GetType()))
            return addRow(indexed(array->GetCount()), DecodeStructArray(element.GetType(), bytes()));
        for (int64_t i = 0; i < array->GetCount() && hasRoom(); ++i)
            AddStructureRows(element, indexed(i), position + i * element.GetSize(), data, rows);
    } else {
        addRow(path, DecodeStructValue(field.GetType(), bytes()).value_or(sStructValue()).text);
    }
}

} // namespace

// The work of one call.
class cStructBinder::cRun {
public:
    // Uses source_ without a check, so the callers test it first.
    explicit cRun(cStructBinder &binder) : binder_(binder), data_(DataOf(*binder.source_)) {}

    bool HasBound() const { return bindings_ > 0; }

    // Null when nothing was bound.
    cStructPtr Bind(const cStructPtr &definition, int64_t position)
    {
        return Bind(definition, position, [](const sPlacedStruct &) { return true; });
    }

    // Depth first, and by a list: a chain of records is as long as the data likes.
    cStructPtr BindWithDerived(const cStructPtr &definition, int64_t position)
    {
        const cStructPtr first = Bind(definition, position);
        std::vector<sDerived> ahead;
        if (first)
            AddDerived(*definition, {*first, data_, position}, ahead);
        while (!ahead.empty() && !IsSpent()) {
            const sDerived next = std::move(ahead.back());
            ahead.pop_back();
            if (const cStructPtr instance = BindDerived(next))
                AddDerived(*next.definition, {*instance, data_, next.position}, ahead);
        }
        return first;
    }

    void AutoAssign(int64_t start, cByteView block)
    {
        data_.Offer(start, block);
        for (const cStructPtr &definition : binder_.store_.Enumerate()) {
            for (const sStructPattern &pattern : definition->GetPatterns()) {
                if (pattern.position && !pattern.modulus)
                    TryAnchored(definition, pattern, start, block);
                else
                    Scan(definition, pattern, start, block);
            }
        }
    }

private:
    struct sDerived {
        cStructPtr definition;
        int64_t position;
        int layerOfOrigin;
    };

    bool IsSpent() const
    {
        return bindings_ >= kMostBindings || data_.IsSpent() || colouredBytes_ >= kMostColouredBytes;
    }

    cStructPtr Bind(const cStructPtr &definition, int64_t position,
                    const std::function<bool(const sPlacedStruct &)> &isWanted)
    {
        if (position < 0 || IsSpent())
            return nullptr;
        sInstantiation over{data_};
        // An empty instance is refused, as Scan goes on at the end of what it bound and would not
        // get ahead. isWanted sees the finished instance before anything is recorded, so a refused
        // one leaves no id and no placement.
        const cStructPtr instance = definition->InstantiateStruct(over, position);
        if (!instance || instance->GetSize() == 0 || !isWanted({*instance, data_, position}))
            return nullptr;

        // An id stands for a definition with its counts, and records of the same layout share it.
        // With 5 ids known a new layout gets 6, while emplace leaves a known one alone and returns
        // its old id. The numbers stay unique as long as nothing is erased from ids_.
        const int newId = static_cast<int>(binder_.ids_.size()) + 1;
        const int id = binder_.ids_.emplace(cLayout(definition, std::move(over.counts)), newId).first->second;
        binder_.instances_.emplace(id, instance);
        // The layer lacks the colours of a new id, and all of them after the data was replaced.
        cHexViewCellColorProvider &layer = binder_.layers_.GetLayer(LayerOf(*definition));
        // When the first try fails, the colours are made, counted against the limit and set, and
        // the second try places the id.
        if (!layer.Place(position, id)) {
            colouredBytes_ += instance->GetSize();
            layer.SetDef(id, instance->GetColorMap());
            layer.Place(position, id);
        }
        ++bindings_;
        visited_.emplace(definition.get(), position);
        return instance;
    }

    void AddDerived(const cRawDataStructFieldStruct &definition, const sPlacedStruct &placed,
                    std::vector<sDerived> &ahead)
    {
        data_.AddSteps(definition.derivations.size());
        // BindWithDerived takes from the back of the list, so these are added backwards to be
        // followed in the order they were written.
        for (auto last = definition.derivations.rbegin(); last != definition.derivations.rend(); ++last) {
            // Looked up by name at this moment, so a definition deleted since the template was
            // read is skipped.
            const cStructPtr derived = binder_.store_.Find(last->name);
            if (!derived || !AllHold(last->conditions, placed))
                continue;
            if (const std::optional<int64_t> target = FindTarget(*last, placed))
                ahead.push_back({derived, *target, LayerOf(definition)});
        }
    }

    cStructPtr BindDerived(const sDerived &derived)
    {
        // The second test ends circles that the first misses: a structure at 0 in layer 0 leads to
        // one at 100 in layer 1, and that one back to 0. Layer 1 is empty there, but visited_
        // knows the pair.
        if (binder_.layers_.HasPlacementAt(derived.layerOfOrigin, derived.position) ||
            visited_.contains({derived.definition.get(), derived.position}))
            return nullptr;
        const std::vector<cStructConditions> &groups = derived.definition->detectionGroups;
        // These conditions belong to the derived structure and are tested on its own instance;
        // those of the derivation were tested on the origin in AddDerived.
        return Bind(derived.definition, derived.position, [&](const sPlacedStruct &placed) {
            return groups.empty() ||
                   std::ranges::any_of(groups, [&](const auto &group) { return AllHold(group, placed); });
        });
    }

    void TryAnchored(const cStructPtr &definition, const sStructPattern &pattern, int64_t start,
                     cByteView block)
    {
        const auto position = static_cast<int64_t>(*pattern.position);
        // An anchor before the block is passed over; one at 4100 is compared 4 bytes into a block
        // that starts at 4096. Where the layer has a placement already nothing is bound, so
        // repeated calls do not bind it again.
        if (position >= start && pattern.bytes->Matches(block.Sub(static_cast<uint64_t>(position - start))) &&
            !binder_.layers_.HasPlacementAt(LayerOf(*definition), position))
            BindWithDerived(definition, position);
    }

    // Steps over what is bound at the level of the definition.
    void Scan(const cStructPtr &definition, const sStructPattern &pattern, int64_t start, cByteView block)
    {
        const uint64_t step = pattern.modulus.value_or(1);
        // A modulus of 0 would divide by zero below.
        if (step == 0)
            return;
        // The search is paid for in advance, as if the whole pattern were compared at each byte: 4
        // bytes of pattern in a block of 65536 cost 1024 steps.
        data_.AddSteps(pattern.bytes->GetLength() * block.Size() / kComparisonsInStep);
        for (int64_t from = start; !IsSpent();) {
            // Paid in each round, so that a flood of matches that bind nothing comes to an end
            // too.
            data_.AddSteps(1);
            const std::optional<size_t> found =
                pattern.bytes->FindFirst(block.Sub(static_cast<uint64_t>(from - start)));
            if (!found)
                return;
            const int64_t position = from + static_cast<int64_t>(*found);
            // The least way ahead, for a match that binds nothing. An existing placement or a new
            // binding moves it on to its end: 32 bytes bound at 100 give 132.
            from = position + 1;
            if (static_cast<uint64_t>(position) % step != 0)
                continue;
            if (const auto placed = binder_.layers_.FindLayerPlacement(LayerOf(*definition), position))
                from = placed->start + placed->length;
            else if (const cStructPtr bound = BindWithDerived(definition, position))
                from = position + bound->GetSize();
        }
    }

    cStructBinder &binder_;
    cStructData data_;
    std::set<std::pair<const cRawDataStructFieldStruct *, int64_t>> visited_;
    int bindings_ = 0;
    int64_t colouredBytes_ = 0;
};

_guardchar<char16_t> sBoundStruct::GetName() const { return Utf8ToWideText(instance->name); }

cStructBinder::cStructBinder(cHexViewLayers &layers, const cStructDefinitionStore &store)
    : layers_(layers), store_(store)
{
}

bool cStructBinder::BindStructureAt(const cStructPtr &definition, int64_t position)
{
    return source_ && cRun(*this).Bind(definition, position);
}

bool cStructBinder::BindWithDerivedAt(const cStructPtr &definition, int64_t position)
{
    return source_ && cRun(*this).BindWithDerived(definition, position);
}

bool cStructBinder::UnbindStructureAt(int64_t position)
{
    // The position may lie inside the structure; the placement that is found gives the start, by
    // which it is removed.
    const std::optional<sPlacement> placed = layers_.FindDefAt(position);
    return placed && layers_.GetLayer(placed->layer).Unplace(placed->start);
}

bool cStructBinder::AutoAssignStructures(int64_t start, cByteView block)
{
    if (!source_)
        return false;
    cRun run(*this);
    run.AutoAssign(start, block);
    return run.HasBound();
}

std::optional<sBoundStruct> cStructBinder::FindStructureAt(int64_t position) const
{
    const std::optional<sPlacement> placed = source_ ? layers_.FindDefAt(position) : std::nullopt;
    // An id without an instance gives nothing here, where at would throw.
    if (!placed || !instances_.contains(placed->definition))
        return {};
    return sBoundStruct{instances_.at(placed->definition), placed->start};
}

std::vector<sStructRow> cStructBinder::ListStructureRows(const sBoundStruct &bound) const
{
    std::vector<sStructRow> rows;
    if (source_) {
        cStructData data = DataOf(*source_);
        AddStructureRows(*bound.instance, {}, bound.start, data, rows);
    }
    return rows;
}

} // namespace tessaro
