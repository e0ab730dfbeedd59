/*
 * Asks the person what to do when a running copy is held, finds a file in its way or fails to save
 * something. The two larger questions share a form that stacks lines, a folder link and wide
 * buttons, and maps each button to the number of its text, which OnChoice then turns into an
 * answer. The functions at the end run these forms modally. Answers come back as the result of the
 * form or through references to variables of the caller, which therefore have to live until the
 * form has ended.
 */
#include "copyout/screens/copy_dialogs.h"

#include "base/text/format.h"
#include "copyout/events.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/controls/labels/link_element.h"
#include "gui/draw/theme.h"
#include "gui/forms/folder_chooser.h"
#include "gui/forms/host_paths.h"
#include "gui/forms/simple_choice_form.h"

#include <map>

namespace tessaro {
namespace {

std::u16string_view LastNameOf(std::u16string_view path)
{
    // The root is its own name, since nothing follows its slash. "/a/b" gives "b"; a path without
    // a slash is returned whole, because npos + 1 is 0.
    return path == u"/" ? path : path.substr(path.rfind(u'/') + 1);
}

class cHoldActionFrom : public cSimpleChoiceForm {
    int GetChoiceCount() const override { return 3; }
    std::string_view GetLangSectionName() const override { return "qrnl::holdc"; }
};

// Some lines about an object, one of them with a link to its folder, above a wide button for each answer.
class cCopyQuestionForm : public cCustomForm {
protected:
    static constexpr int kLineStep = 20;
    // A button is 30 high, so this leaves a gap of 10 below each.
    static constexpr int kChoiceStep = 40;

    cStaticElement &AddLine(std::u16string_view text, int y)
    {
        cStaticElement &line =
            GetBody().AddAnchoredChild(std::make_unique<cStaticElement>(text), {10, y, -21, kLineStep - 1});
        line.SetTransparent(true);
        return line;
    }

    // Answers where the rest of the line begins.
    int AddLabel(int text, int y)
    {
        // Made as wide as the form at first, then cut to the width of its text so that something
        // can stand beside it. A text 60 wide makes the answer 10 + 60 + 5 = 75.
        cStaticElement &label = AddLine(LangText(text), y);
        const int width = label.GetPreferredSize().width;
        label.SetPlace({10, y, width, kLineStep - 1});
        return 10 + width + 5;
    }

    void AddFolderLine(int text, std::u16string_view pathInFolder, int y)
    {
        // Kept in a member because the link opens it later, in HandleAction. There is room for one
        // folder, so a form can have one such line.
        folder_ = GetFolderOfPath(pathInFolder);
        const int x = AddLabel(text, y);
        link_ = &GetBody().AddAnchoredChild(std::make_unique<cLinkElement>(LastNameOf(folder_)),
                                            {x, y, -x - 11, kLineStep - 1});
        link_->SetTransparent(true);
        link_->SetHint(folder_);
    }

    // One below the other; each is known by the number of its text.
    void AddChoices(std::initializer_list<int> texts, int y)
    {
        for (const int text : texts) {
            cButtonChild &button =
                GetBody().AddAnchoredChild(std::make_unique<cButtonChild>(LangText(text)), {10, y, -21, 30});
            button.SetFrameStyle(cButtonChild::eFrame::Simple);
            button.SetBackColour(GetBody().GetBackColour());
            button.SetPicture(GetUiTheme().GetPicture(kChoicePicture));
            choices_[&button] = text;
            y += kChoiceStep;
        }
    }
    virtual void OnChoice(int text) = 0;

    // Closing the form gives 0. The forms rely on that: the overwrite question leaves its answer
    // untouched, and RunQuestion's callers must treat 0 as no choice made.
    bool Cancel() override { return End(0); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        // Buttons are recognised by their address. Where no folder line was added link_ is null
        // and matches no origin.
        const auto choice = choices_.find(&origin);
        if (action.kind == kPressed && choice != choices_.end())
            OnChoice(choice->second);
        else if (action.kind == kPressed && &origin == link_)
            OpenForPerson(*this, folder_);
        else
            return cCustomForm::HandleAction(origin, action);
        return true;
    }

private:
    _guardchar<char16_t> folder_;
    cLinkElement *link_ = nullptr;
    std::map<const cChildElement *, int> choices_;
};

class cCopyFilesOverwriteActionUI : public cCopyQuestionForm {
public:
    cCopyFilesOverwriteActionUI(sOverwriteAnswer &answer, std::u16string_view path, uint64_t newSize)
        : answer_(answer), path_(path), newSize_(newSize)
    {
    }

private:
    enum eText { kReplace = 1, kKeep, kKeepBoth, kForAll, kFile, kLocation, kSameSize, kSizes, kAbort = 11 };

    std::string_view GetLangSectionName() const override { return "qrnl::overwritereq"; }

    void OnInit() override
    {
        cCopyQuestionForm::OnInit();
        // The buttons move up when there is less to say. Three lines give a top of 70, so the four
        // buttons start at 70, 110, 150 and 190, the last ends at 220, and the check box follows
        // at 235.
        const int top = 10 + kLineStep * DescribeFile();
        AddChoices({kReplace, kKeep, kKeepBoth, kAbort}, top);
        forAll_ = &GetBody().AddAnchoredChild(std::make_unique<cCheckBoxChild>(LangText(kForAll)),
                                              {10, top + 165, -21, 20});
        forAll_->SetTransparent(true);
    }

    // Answers in how many lines.
    int DescribeFile()
    {
        if (path_.empty())
            return 0;
        const platform::sFileInfo old = platform::InfoOf(HostPath(path_));
        const cDateTime time = UnixTimeToDateTime(UnixTimeUtcToLocal(UnixTimeFromSeconds(old.modified)));
        const _guardchar<char16_t> file = FormatWideText(LangText(kFile), LastNameOf(path_), time.hour,
                                                         time.minute, time.day, time.month, time.year, u"");
        AddLine(file, 0).SetHint(file); // a long name leaves no room for the time
        AddFolderLine(kLocation, path_, kLineStep);
        // The file may have gone since the copy met it. Its size would mean nothing then, so the
        // line that compares sizes is left out and the buttons start one line higher.
        if (old.kind == platform::eKind::Missing)
            return 2;
        AddLine(FormatWideText(LangText(old.size == newSize_ ? kSameSize : kSizes), newSize_, old.size),
                2 * kLineStep);
        return 3;
    }

    void OnChoice(int text) override
    {
        const eConflictAnswer answer = text == kReplace    ? eConflictAnswer::Replace
                                       : text == kKeep     ? eConflictAnswer::KeepExisting
                                       : text == kKeepBoth ? eConflictAnswer::KeepBoth
                                                           : eConflictAnswer::Abort;
        // Abort counts for all files whatever the check box says. The answer is written before
        // End, because the caller reads it once the form is closed.
        answer_ = {answer, text == kAbort || forAll_->IsChecked()};
        End(text == kAbort ? 0 : 1);
    }

    sOverwriteAnswer &answer_;
    const _guardchar<char16_t> path_;
    const uint64_t newSize_;
    cCheckBoxChild *forAll_ = nullptr;
};

// Ends with an eSaveFailedAnswer.
class cSaveFailedActionUI : public cCopyQuestionForm {
public:
    // The target and the name are the caller's own strings and are changed in place, the name by
    // Accept and the target by ChooseNewTarget. The relative path is copied.
    cSaveFailedActionUI(_guardchar<char16_t> &targetRoot, _guardchar<char16_t> &objectName,
                        std::u16string_view relativePath, eCopyResult result, const cPathCheck &check)
        : targetRoot_(targetRoot), objectName_(objectName), relativePath_(relativePath), result_(result),
          check_(check)
    {
    }

private:
    enum eText {
        kRetry = 1,
        kSkip,
        kAbort,
        kElsewhere,
        kName,
        kLocation,
        kNoFolder,
        kNoFile,
        kNotWritten,
        kUnknown,
        kAdvice,
        kChooseTitle,
        kSkipAll,
    };

    std::string_view GetLangSectionName() const override { return "qrnl::savefail"; }

    void OnInit() override
    {
        cCopyQuestionForm::OnInit();
        name_ = &GetBody().AddAnchoredChild(std::make_unique<cEditChild>(objectName_),
                                            {AddLabel(kName, 0), 0, 150, kLineStep - 1});
        name_->RequestFocus();
        // The folder line cuts off the last part of a path. For the target itself "." is added as
        // that part, so "/copy/." still shows "/copy", while "/copy/a/b.txt" shows "/copy/a".
        AddFolderLine(kLocation, targetRoot_ + u'/' + (relativePath_.empty() ? u"." : relativePath_),
                      kLineStep);
        AddLine(LangText(GetReason()), 2 * kLineStep);
        // Five buttons from 70 on in steps of 40 end at 260, and the advice begins at 275. Another
        // button needs the advice moved down and a taller form.
        AddChoices({kRetry, kSkip, kAbort, kElsewhere, kSkipAll}, 70);
        cStaticElement &advice = AddLine(LangText(kAdvice), 0);
        advice.SetPlace({10, 275, -21, -276});
        advice.SetTextMode(cStaticElement::eMode::Wrapped);
    }

    eText GetReason() const
    {
        return result_ == eCopyResult::TargetNotWritten ? kNotWritten
               : result_ == eCopyResult::FileNotMade    ? kNoFile
               : result_ == eCopyResult::FolderNotMade  ? kNoFolder
                                                        : kUnknown;
    }

    bool Accept() override
    {
        const std::u16string_view typed = TrimStart(name_->GetTextView());
        // The target itself has no name to give.
        if (typed.empty() && !relativePath_.empty()) {
            // An empty name is refused: the old one comes back and the form stays open, since End
            // is not called.
            name_->SetEditText(objectName_);
            name_->RequestFocus();
            return true;
        }
        objectName_ = typed;
        return End(int(eSaveFailedAnswer::Retry));
    }

    void OnChoice(int text) override
    {
        // Retry goes through Accept, so that the name in the field is checked and taken over. When
        // the choice of another target is given up no End is reached, and the question stays open.
        if (text == kRetry)
            Accept();
        else if (text != kElsewhere)
            End(int(text == kSkip    ? eSaveFailedAnswer::Skip
                    : text == kAbort ? eSaveFailedAnswer::Abort
                                     : eSaveFailedAnswer::SkipAll));
        else if (ChooseNewTarget(*this, LangText(kChooseTitle), targetRoot_, check_))
            End(int(eSaveFailedAnswer::Retry));
    }

    _guardchar<char16_t> &targetRoot_;
    _guardchar<char16_t> &objectName_;
    const _guardchar<char16_t> relativePath_;
    const eCopyResult result_;
    const cPathCheck &check_;
    cEditChild *name_ = nullptr;
};

int RunQuestion(cChildElement &parent, sSize size, std::unique_ptr<cCustomForm> form)
{
    // The title is text 0 of the form's section. It is read in a statement of its own because the
    // next one moves the form away.
    const std::u16string_view title = form->LangTextOf(parent, 0);
    return parent.RunModalForm(title, size, std::move(form));
}

} // namespace

bool ChooseNewTarget(cChildElement &parent, std::u16string_view title, _guardchar<char16_t> &target,
                     const cPathCheck &check)
{
    // The chooser works on a copy, so the target of the caller stays as it was when the person
    // gives up or the check refuses the folder.
    _guardchar<char16_t> chosen = target;
    if (!ChooseFolder(parent, title, chosen, check) || (check && !check(parent, chosen)))
        return false;
    target = std::move(chosen);
    return true;
}

eHoldChoice RunHoldActionForm(cChildElement &parent)
{
    // The result becomes an eHoldChoice by its number alone, so the choices of the form have to
    // stand in the order of that enum.
    return eHoldChoice(cSimpleChoiceForm::RunChoice(parent, std::make_unique<cHoldActionFrom>()));
}

sOverwriteAnswer ShowOverwriteDialog(cChildElement &parent, std::u16string_view path, uint64_t newSize)
{
    // Abort holds from the start, so a window that ends without a choice needs no case of its own.
    sOverwriteAnswer answer{eConflictAnswer::Abort};
    RunQuestion(parent, {420, 340}, std::make_unique<cCopyFilesOverwriteActionUI>(answer, path, newSize));
    return answer;
}

eSaveFailedAnswer ShowSaveFailedDialog(cChildElement &parent, _guardchar<char16_t> &targetRoot,
                                       _guardchar<char16_t> &objectName, std::u16string_view relativePath,
                                       eCopyResult result, const cPathCheck &check)
{
    LogCopying(sActivityEvent::eState::AsksAboutFailure);
    auto form = std::make_unique<cSaveFailedActionUI>(targetRoot, objectName, relativePath, result, check);
    // A result below 0 is raised to 0, the same value that Cancel gives, so both are answered
    // alike.
    return eSaveFailedAnswer(std::max(RunQuestion(parent, {420, 420}, std::move(form)), 0));
}

} // namespace tessaro
