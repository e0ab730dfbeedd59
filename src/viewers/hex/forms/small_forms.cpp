// The forms that ask for one thing.

#include "gui/views/list_view_child.h"
#include "viewers/hex/forms/forms.h"
#include "viewers/hex/forms/hex_form.h"
#include "viewers/hex/panels/data_inspector.h"

namespace tessaro {
namespace {

// Accept writes to value_, a reference to the caller's variable, only after the number has passed
// the range check, so a cancelled or refused entry leaves that variable as it was.
class cSetEnterIntFrom : public cHexForm {
public:
    cSetEnterIntFrom(std::string_view section, int64_t &value, int64_t minimum, int64_t maximum)
        : cHexForm(section), value_(value), minimum_(minimum), maximum_(maximum),
          edit_(Add<cEditChild>({5, 5, -11, kRowHeight}))
    {
        edit_.SetNumber(value);
    }

private:
    bool Accept() override
    {
        const std::optional<int64_t> value = NumberIn(edit_);
        // Both bounds are allowed values. Text that gives no number is refused in the same way as
        // a number out of range.
        if (!value || *value < minimum_ || *value > maximum_)
            return Refuse(edit_);
        value_ = *value;
        return End(1);
    }

    int64_t &value_;
    const int64_t minimum_;
    const int64_t maximum_;
    cEditChild &edit_;
};

// The form refers to this function's own copy of value, which outlives the Run call. After a
// successful Run the copy holds the accepted number, and after a cancel it is dropped.
std::optional<int64_t> AskNumber(cChildElement &owner, std::string_view section, int64_t value,
                                 int64_t minimum, int64_t maximum)
{
    auto form = std::make_unique<cSetEnterIntFrom>(section, value, minimum, maximum);
    return cHexForm::Run(owner, {200, 110}, std::move(form)) ? std::optional(value) : std::nullopt;
}

class cMarkPosForm : public cHexForm {
public:
    explicit cMarkPosForm(_guardchar<char16_t> &comment)
        : cHexForm("wyhex::hvbook"), comment_(comment), edit_(Add<cEditChild>({100, 5, -105, kRowHeight}))
    {
        AddLabel(3, {5, 5, 90, kRowHeight});
        edit_.SetText(comment);
    }

private:
    bool Accept() override
    {
        if (edit_.GetTextView().empty())
            return Refuse(edit_);
        comment_ = edit_.GetText();
        return End(1);
    }

    _guardchar<char16_t> &comment_;
    cEditChild &edit_;
};

// The items of its list are numbered by their bits.
class cDataITypeConfigForm : public cHexForm {
public:
    explicit cDataITypeConfigForm(uint64_t &mask)
        : cHexForm("wyhex::dticfg"), mask_(mask), list_(Add<cListViewChild>({0, 0, -1, -1}))
    {
        list_.SetConsumesEnterKey(false);
        list_.ShowHeader(false);
        list_.ShowCheckBoxes(true);
        list_.AddColumn(0, u"", 240);
        for (const sInspectorType &type : GetInspectorTypes()) {
            list_.SetItem(type.bit, 0, type.name);
            // The shift binds tighter than the &, so this tests one bit: with a mask of 5, the
            // items of bits 0 and 2 are checked and that of bit 1 is not.
            list_.SetItemChecked(type.bit, mask >> type.bit & 1);
        }
    }

private:
    bool Accept() override
    {
        // The mask is rebuilt from zero, so a bit that belongs to no listed type is lost on
        // accepting. Checked items with bits 0 and 3 give 1 | 8 = 9. Widening to 64 bits before
        // the shift keeps bits from 32 upwards intact.
        mask_ = 0;
        for (const sInspectorType &type : GetInspectorTypes())
            mask_ |= uint64_t{list_.IsItemChecked(type.bit)} << type.bit;
        return End(1);
    }

    uint64_t &mask_;
    cListViewChild &list_;
};

} // namespace

std::optional<int64_t> AskBlockSize(cChildElement &owner, int64_t size)
{
    // The lower bound of 1 keeps a block size of zero from being accepted.
    return AskNumber(owner, "wyhex::gbsz", size, 1, 0x100000);
}

std::optional<int64_t> RunGetVOffsForm(cChildElement &owner, int64_t maximum)
{
    return AskNumber(owner, "wyhex::hvrpos", 0, 0, maximum);
}

std::optional<_guardchar<char16_t>> RunMarkPosForm(cChildElement &owner, std::u16string_view comment)
{
    // The form edits this copy, so the caller's text stays untouched and the new one is handed
    // back only after a successful Run.
    _guardchar<char16_t> text(comment);
    return cHexForm::Run(owner, {400, 110}, std::make_unique<cMarkPosForm>(text)) ? std::optional(text)
                                                                                  : std::nullopt;
}

std::optional<uint64_t> RunInspectorTypesForm(cChildElement &owner, uint64_t mask)
{
    return cHexForm::Run(owner, {300, 400}, std::make_unique<cDataITypeConfigForm>(mask))
               ? std::optional(mask)
               : std::nullopt;
}

} // namespace tessaro
