/*
 * Builds the two modal forms of the log's window on a shared base, a property sheet of one section
 * above a bar of buttons. The details form only displays what it was given. The settings form
 * reads the limits from the log, and on acceptance writes them to the log and to the saved
 * configuration. The number of a severity serves throughout as picture index, combo item and
 * offset of its name.
 */
#include "copyout/log/screens/log_forms.h"

#include "base/settings/keys.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/core/application.h"
#include "gui/draw/artwork.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/views/sheet/prop_sheet_child.h"

namespace tessaro {
namespace {

// A sheet of one section above the buttons.
class cLogForm : public cCustomForm {
protected:
    static constexpr int kSection = 1;

    cLogForm() : sheet_(GetBody().AddAnchoredChild(std::make_unique<cPropSheetChild>(), {0, 0, -1, -1})) {}

    void AddRow(int row, int label, std::u16string_view value, eRowType type)
    {
        sheet_.AddRow(kSection, row, LangText(label), {}, value, type);
    }
    std::u16string_view NameOf(eSeverity severity) const
    {
        // The names follow each other in the order of eSeverity. The first is text 19, so a
        // severity of value 2 reads text 21; inserting a text before them in log_text moves them
        // all.
        return LangText(log_text::kSeverityNames + int(severity));
    }

    // Ends with 0, whereas both forms end with 1 when accepted.
    bool Cancel() override { return End(0); }
    std::string_view GetLangSectionName() const override { return "qrnl::logui"; }

    cPropSheetChild &sheet_;
};

class cLogMsgDetils : public cLogForm {
public:
    cLogMsgDetils(eSeverity severity, std::u16string_view time, std::u16string_view text)
        : severity_(severity), time_(time), text_(text)
    {
    }

private:
    void OnInit() override
    {
        cLogForm::OnInit();
        // The sheet gets a pointer, which stays valid because the map is a static that outlives
        // every form.
        sheet_.SetPictureMap(&GetSeverityPictures());
        sheet_.SetSectionTitle(kSection, LangText(log_text::kDetails));
        AddRow(1, log_text::kSeverity, NameOf(severity_), eRowType::Static);
        // The index into the map set above, so the two have to use the same numbering.
        sheet_.SetRowPicture(kSection, 1, int(severity_));
        AddRow(2, log_text::kTime, time_, eRowType::ReadOnlyEdit);
        AddRow(3, log_text::kMessage, text_, eRowType::ReadOnlyEdit);
        sheet_.GetRowEdit(kSection, 3)->SetHint(text_); // most are longer than the field
        AddButtonBar({{LangText(log_text::kOk), kOkPicture}});
    }
    bool Accept() override { return End(1); }

    const eSeverity severity_;
    const _guardchar<char16_t> time_;
    const _guardchar<char16_t> text_;
};

class cQRNLLogConfig : public cLogForm {
public:
    explicit cQRNLLogConfig(cQRNLSysLog &log) : log_(log) {}

private:
    static constexpr int kCountRow = 10;
    static constexpr int kSeverityRow = 20;
    // A limit of this form alone; the upper one comes from the log.
    static constexpr int64_t kFewestEntries = 100;

    void OnInit() override
    {
        cLogForm::OnInit();
        sheet_.ShowHeaders(false);
        sheet_.SetSectionTitle(kSection, LangText(log_text::kConfigureLogging));
        AddRow(kCountRow, log_text::kMostEntries, {}, eRowType::Edit);
        sheet_.SetRowValueNumber(kSection, kCountRow, int64_t(log_.GetMaxEntries()));
        AddRow(kSeverityRow, log_text::kLeastSeverity, {}, eRowType::Combo);
        // Critical is not offered, so Error is the highest threshold a person can choose. If the
        // log has a level outside these three, no item is preselected.
        for (const eSeverity severity : {eSeverity::Notice, eSeverity::Warning, eSeverity::Error})
            sheet_.AddComboRowItem(kSection, kSeverityRow, int(severity), 0, NameOf(severity),
                                   severity == log_.GetMinLevel());
        AddButtonBar({{LangText(log_text::kOk), kOkPicture}, {LangText(log_text::kCancel), kCancelPicture}});
        sheet_.FocusRowEditor(kSection, kCountRow);
    }

    // Checks both fields before changing anything, so a refused entry leaves the log and the
    // settings as they were and puts the focus on the field to correct.
    bool Accept() override
    {
        const int64_t count = sheet_.GetRowNumber(kSection, kCountRow);
        // Both limits themselves are accepted: 99 is refused, 100 is taken. The test is made on
        // the signed 64-bit number, before the casts below, where a negative count would turn into
        // a huge one.
        if (count < kFewestEntries || count > int64_t{cQRNLSysLog::kMostEntries})
            return sheet_.FocusRowEditor(kSection, kCountRow);
        const int severity = sheet_.GetComboRowSelection(kSection, kSeverityRow);
        // A negative number means that no item is selected.
        if (severity < 0)
            return sheet_.FocusRowEditor(kSection, kSeverityRow);

        // The running log changes at once; the stored values are what AttachSystemLog reads when
        // it next makes a log.
        log_.SetMinLevel(eSeverity(severity));
        log_.SetMaxEntries(size_t(count));
        cApplicationConfig &config = GetApplication()->GetConfig();
        config.SetUInt32(settings::kLogMaxEvents, uint32_t(count));
        config.SetUInt16(settings::kLogLeastSeverity, uint16_t(severity));
        config.Save();
        return End(1);
    }

    cQRNLSysLog &log_;
};

} // namespace

const cPictureMap &GetSeverityPictures()
{
    // Filled on the first call and kept from then on, so the theme has to be available by that
    // time. Later calls return the same map.
    static const cPictureMap pictures = [] {
        cPictureMap map;
        map.Set(int(eSeverity::Notice), GetUiTheme().GetPicture(kNoticeMark));
        map.Set(int(eSeverity::Warning), GetUiTheme().GetPicture(kWarningMark));
        map.Set(int(eSeverity::Error), GetUiTheme().GetPicture(kErrorMark));
        map.Set(int(eSeverity::Critical), GetArtwork(eArt::CriticalMark));
        return map;
    }();
    return pictures;
}

void ShowMessageDetails(cChildElement &owner, eSeverity severity, std::u16string_view time,
                        std::u16string_view text)
{
    auto form = std::make_unique<cLogMsgDetils>(severity, time, text);
    // Read while form still owns the object; after the move below it is null.
    const std::u16string_view title = form->LangTextOf(owner, log_text::kDetails);
    owner.RunModalForm(title, {550, 160}, std::move(form), true);
}

void ShowLogConfig(cChildElement &owner, cQRNLSysLog &log)
{
    // The form keeps a reference to the log, which must therefore exist until the form is closed.
    auto form = std::make_unique<cQRNLLogConfig>(log);
    const std::u16string_view title = form->LangTextOf(owner, log_text::kConfigureLogging);
    owner.RunModalForm(title, {400, 140}, std::move(form));
}

} // namespace tessaro
