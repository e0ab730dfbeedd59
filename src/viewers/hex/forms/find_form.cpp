// Asks what to search for, and where.

#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/draw/text_layout.h"
#include "gui/views/simple_list_view_element.h"
#include "viewers/hex/forms/forms.h"
#include "viewers/hex/forms/hex_form.h"
#include "viewers/hex/hex_basics.h"

namespace tessaro {
namespace {

enum eText {
    kSearchFor = 3,
    kSearchAs,
    kFirstKind,
    kLastKind = 7,
    kDirection,
    kDownText,
    kUpText,
    kInSelection,
    kAtPosition,
    kOf,
    kBytesBlock,
    kEnumerate,
    kMaximum,
    kEncoding,
    kCaseSensitive,
    kSyntaxTitle,
    kSyntax,
    kUtf16Text,
};
enum eKind { kPlainText = 1, kHexValues, kAdvanced };
enum eDirection { kDown = 1, kUp };

constexpr int kUtf8Encoding = 1;

struct {
    int kind = kPlainText;
    int direction = kDown;
    int64_t blockStep = 0;
    int64_t offsetInBlock = 0;
    int mostHits = 0;
    int encoding = kUtf8Encoding;
    bool isCaseSensitive = false;
    std::map<int, std::vector<_guardchar<char16_t>>> histories; // by kind, the newest first
} remembered;

class cFindParamsForm : public cHexForm {
public:
    cFindParamsForm(bool hasSelection, sFindRequest &result);

private:
    cCheckBoxChild &AddCheckBox(int text, sPoint at, bool isChecked);
    void AddQuestion();
    void AddLimits(bool hasSelection);
    void AddTextOptions();
    void AddSyntaxHelp();
    void ShowKind();
    void EnableFields();
    bool ParsePattern(cBytePattern &pattern) const;
    void Remember(const sHexSearchRecord &search) const;
    void OnChanged(cChildElement &field) override;
    bool Accept() override;

    sFindRequest &result_;
    const int fieldsLeft_ = 14 + MeasureTexts({kSearchFor, kSearchAs, kDirection, kEncoding});
    cComboBoxChild *text_ = nullptr;
    cComboBoxChild *kind_ = nullptr;
    cComboBoxChild *direction_ = nullptr;
    cCheckBoxChild *inSelection_ = nullptr;
    cCheckBoxChild *atPosition_ = nullptr;
    cEditChild *offset_ = nullptr;
    cEditChild *step_ = nullptr;
    cCheckBoxChild *enumerates_ = nullptr;
    cCheckBoxChild *hasMaximum_ = nullptr;
    cEditChild *maximum_ = nullptr;
    cComboBoxChild *encoding_ = nullptr;
    cCheckBoxChild *caseSensitive_ = nullptr;
    std::multimap<int, cChildElement *> onlyFor_; // one kind of search
    int shownKind_ = 0;
};

cFindParamsForm::cFindParamsForm(bool hasSelection, sFindRequest &result)
    : cHexForm("wyhex::hvfind"), result_(result)
{
    AddQuestion();
    AddLimits(hasSelection);
    AddTextOptions();
    AddSyntaxHelp();
    ShowKind();
    EnableFields();
}

cCheckBoxChild &cFindParamsForm::AddCheckBox(int text, sPoint at, bool isChecked)
{
    cCheckBoxChild &box = Add<cCheckBoxChild>({});
    box.SetText(LangText(text));
    box.SetChecked(isChecked);
    box.SetTransparent(true);
    box.SetPlace({at.x, at.y, box.GetPreferredSize().width, kRowHeight});
    return box;
}

void cFindParamsForm::AddQuestion()
{
    AddLabel(kSearchFor, {10, 5, fieldsLeft_ - 10, kRowHeight});
    text_ = &Add<cComboBoxChild>({fieldsLeft_, 5, -(fieldsLeft_ + 11), kRowHeight});
    text_->GetEdit().ReserveText(1024);
    AddLabel(kSearchAs, {10, 30, fieldsLeft_ - 10, kRowHeight});
    kind_ = &AddChoice(kFirstKind, kLastKind, {fieldsLeft_, 30, 200, kRowHeight});
    kind_->SelectItem(remembered.kind);
    AddLabel(kDirection, {10, 55, fieldsLeft_ - 10, kRowHeight});
    direction_ = &AddChoice(kDownText, kUpText, {fieldsLeft_, 55, 140, kRowHeight});
    direction_->SelectItem(remembered.direction);
}

void cFindParamsForm::AddLimits(bool hasSelection)
{
    const auto behind = [](const cChildElement &before, int width) {
        return sPlace{before.GetRect().right + 4, before.GetRect().top, width, kRowHeight};
    };
    inSelection_ = &AddCheckBox(kInSelection, {20, 80}, hasSelection);
    inSelection_->Enable(hasSelection);

    atPosition_ = &AddCheckBox(kAtPosition, {20, 105}, remembered.blockStep > 0);
    offset_ = &Add<cEditChild>(behind(*atPosition_, 50));
    offset_->SetNumber(remembered.offsetInBlock);
    step_ = &Add<cEditChild>(behind(AddLabel(kOf, behind(*offset_, MeasureTexts({kOf}))), 50));
    step_->SetNumber(remembered.blockStep);
    AddLabel(kBytesBlock, behind(*step_, MeasureTexts({kBytesBlock})));

    enumerates_ = &AddCheckBox(kEnumerate, {20, 130}, remembered.mostHits != 0);
    hasMaximum_ = &AddCheckBox(kMaximum, {40, 155}, remembered.mostHits > 0);
    maximum_ = &Add<cEditChild>(behind(*hasMaximum_, 60));
    maximum_->ReserveText(6);
    if (remembered.mostHits > 0)
        maximum_->SetNumber(remembered.mostHits);
}

void cFindParamsForm::AddTextOptions()
{
    onlyFor_.emplace(kPlainText, &AddLabel(kEncoding, {10, 190, fieldsLeft_ - 10, kRowHeight}));
    encoding_ = &AddChoice(0, -1, {fieldsLeft_, 190, 200, kRowHeight});
    int item = cBytePattern::kUtf16;
    encoding_->AddItem(item, LangText(kUtf16Text));
    for (const sCodePageName &codePage : CodePageTable())
        encoding_->AddItem(++item, codePage.name);
    const int64_t stored =
        GetHexSettings().GetInteger(settings::kHexFindEncoding).value_or(remembered.encoding);
    encoding_->SelectItem(stored >= 0 && stored <= item ? int(stored) : kUtf8Encoding);
    caseSensitive_ = &AddCheckBox(kCaseSensitive, {20, 215}, remembered.isCaseSensitive);
    onlyFor_.insert({{kPlainText, encoding_}, {kPlainText, caseSensitive_}});
}

void cFindParamsForm::AddSyntaxHelp()
{
    cStaticElement &title = AddLabel(kSyntaxTitle, {10, 182, -21, 18});
    title.SetFont(CreateBoldFont());
    auto &help = Add<cSimpleListViewElement>({10, 200, -21, -206});
    constexpr int kTextWidth = 345; // beside the scroll bar
    for (const auto &line : WrapText(*CreateNormalFont(), LangText(kSyntax), kTextWidth, eAlign::Left).pieces)
        help.AddItem(line.text);
    onlyFor_.insert({{kAdvanced, &title}, {kAdvanced, &help}});
}

void cFindParamsForm::ShowKind()
{
    if (std::exchange(shownKind_, kind_->GetSelectedId()) == kind_->GetSelectedId())
        return;
    for (const auto &[kind, element] : onlyFor_)
        element->Show(kind == shownKind_);
    // What was typed before the kind was chosen is not to be lost.
    const _guardchar<char16_t> typed = text_->GetText();
    const std::vector<_guardchar<char16_t>> &history = remembered.histories[shownKind_];
    text_->Clear();
    for (size_t i = 0; i < history.size(); ++i)
        text_->AddItem(int(i), history[i]);
    if (!text_->SelectItem(0))
        text_->SetText(typed);
}

void cFindParamsForm::EnableFields()
{
    offset_->Enable(atPosition_->IsChecked());
    step_->Enable(atPosition_->IsChecked());
    hasMaximum_->Enable(enumerates_->IsChecked());
    maximum_->Enable(enumerates_->IsChecked() && hasMaximum_->IsChecked());
}

void cFindParamsForm::OnChanged(cChildElement &field)
{
    ShowKind();
    EnableFields();
    if (&field == atPosition_ && offset_->IsEnabled())
        offset_->RequestFocus();
    if ((&field == enumerates_ || &field == hasMaximum_) && maximum_->IsEnabled())
        maximum_->RequestFocus();
}

bool cFindParamsForm::ParsePattern(cBytePattern &pattern) const
{
    const _guardchar<char16_t> text = text_->GetText();
    if (shownKind_ == kPlainText)
        return pattern.ParseText(text, encoding_->GetSelectedId(), caseSensitive_->IsChecked());
    return shownKind_ == kHexValues ? pattern.ParseHex(text) : pattern.Parse(text);
}

void cFindParamsForm::Remember(const sHexSearchRecord &search) const
{
    remembered.kind = shownKind_;
    remembered.direction = direction_->GetSelectedId();
    remembered.blockStep = search.blockStep;
    remembered.offsetInBlock = search.offsetInBlock;
    remembered.mostHits = search.mostHits;
    remembered.encoding = encoding_->GetSelectedId();
    remembered.isCaseSensitive = caseSensitive_->IsChecked();
    std::vector<_guardchar<char16_t>> &history = remembered.histories[shownKind_];
    if (history.empty() || history.front() != text_->GetText())
        history.insert(history.begin(), text_->GetText());
    if (shownKind_ == kPlainText) {
        GetHexSettings().SetUInt32(settings::kHexFindEncoding, uint32_t(remembered.encoding));
        GetHexSettings().Save();
    }
}

bool cFindParamsForm::Accept()
{
    sHexSearchRecord search{.isForward = direction_->GetSelectedId() == kDown,
                            .label = FormatWideText(u"%s: %s", kind_->GetText(), text_->GetText()),
                            .mostHits = enumerates_->IsChecked() ? -1 : 0};
    if (!ParsePattern(search.pattern))
        return Refuse(*text_);
    if (atPosition_->IsChecked()) {
        search.blockStep = NumberIn(*step_).value_or(0);
        if (search.blockStep == 0)
            return Refuse(*step_);
        search.offsetInBlock = NumberIn(*offset_).value_or(search.blockStep);
        if (search.offsetInBlock >= search.blockStep)
            return Refuse(*offset_);
    }
    if (maximum_->IsEnabled()) {
        const int64_t most = NumberIn(*maximum_).value_or(0);
        if (most < 1 || most >= cFindPatternChild::kMostHits)
            return Refuse(*maximum_);
        search.mostHits = int(most);
    }
    Remember(search);
    result_ = {std::move(search), inSelection_->IsChecked()};
    return End(1);
}

} // namespace

std::optional<sFindRequest> RunFindForm(cChildElement &owner, bool hasSelection)
{
    sFindRequest result;
    auto form = std::make_unique<cFindParamsForm>(hasSelection, result);
    return cHexForm::Run(owner, {400, 350}, std::move(form)) ? std::optional(std::move(result))
                                                             : std::nullopt;
}

} // namespace tessaro
