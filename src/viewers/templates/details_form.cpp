#include "viewers/templates/details_form.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/views/sheet/prop_sheet_child.h"

namespace tessaro {
namespace {

// The member itself, or the element of an array.
const cRawDataStructField &ItemOf(const sStructMember &member)
{
    return member.field->AsArray() ? member.field->AsArray()->GetElement() : *member.field;
}

_guardchar<char16_t> DescribeType(const sStructMember &member)
{
    const cRawDataStructField &item = ItemOf(member);
    const _guardchar<char16_t> name = item.AsStruct() ? Utf8ToWideText(item.AsStruct()->name)
                                                      : _guardchar<char16_t>(StructTypeName(item.GetType()));
    const cRawDataStructFieldArray *array = member.field->AsArray();
    return array ? FormatWideText(u"%s[%lld]", name, array->GetCount()) : name;
}

class cStructPropsDisplay : public cCustomForm {
public:
    enum eText { kTitle, kClose, kDetails, kName, kDetectable, kYes, kNo, kLevel, kFields, kNoDefinition };

    cStructPropsDisplay(cStructPtr definition, const cStructDefinitionStore &store)
        : definition_(std::move(definition)), store_(store),
          sheet_(GetBody().AddAnchoredChild(std::make_unique<cPropSheetChild>(), {0, 0, -1, -1}))
    {
    }

private:
    static constexpr int kDetailsSection = 1;
    static constexpr int kFieldsSection = 2;

    std::string_view GetLangSectionName() const override { return "wyhex::strprop"; }
    bool Accept() override { return End(0); }
    bool Cancel() override { return End(0); }

    void OnInit() override
    {
        cCustomForm::OnInit();
        AddButtonBar({{LangText(kClose), kCancelPicture}});
        sheet_.BeginUpdate();
        AddDetails();
        AddFields();
        sheet_.EndUpdate();
    }

    void AddDetails()
    {
        const auto add = [this](int row, eText label, std::u16string_view value) {
            sheet_.AddRow(kDetailsSection, row, LangText(label), {}, value, eRowType::Static);
        };
        sheet_.SetSectionTitle(kDetailsSection, LangText(kDetails));
        add(1, kName, Utf8ToWideText(definition_->name));
        add(2, kDetectable, LangText(definition_->GetPatterns().empty() ? kNo : kYes));
        add(3, kLevel, FormatWideText(u"%u", definition_->level));
    }

    void AddFields()
    {
        sheet_.SetSectionTitle(kFieldsSection, LangText(kFields));
        int row = 0;
        for (const sStructMember &member : definition_->GetMembers())
            sheet_.AddRow(kFieldsSection, ++row, Utf8ToWideText(member.name), {}, DescribeType(member),
                          ItemOf(member).AsStruct() ? eRowType::Link : eRowType::Static);
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (&origin != &sheet_ || action.kind != cPropSheetChild::kLinkPressed)
            return cCustomForm::HandleAction(origin, action);
        const int row = static_cast<cPropSheetChild::cPropSheetAction &>(action).row;
        const sStructMember &member = definition_->GetMembers().at(static_cast<size_t>(row - 1));
        if (const cStructPtr stored = store_.Find(ItemOf(member).AsStruct()->name))
            ShowStructDetails(*this, stored, store_);
        else
            ShowError(*this, LangText(kNoDefinition));
        return true;
    }

    const cStructPtr definition_;
    const cStructDefinitionStore &store_;
    cPropSheetChild &sheet_;
};

} // namespace

void ShowStructDetails(cChildElement &owner, cStructPtr definition, const cStructDefinitionStore &store)
{
    auto form = std::make_unique<cStructPropsDisplay>(std::move(definition), store);
    const std::u16string_view title = form->LangTextOf(owner, cStructPropsDisplay::kTitle);
    owner.RunModalForm(title, {350, 400}, std::move(form));
}

} // namespace tessaro
