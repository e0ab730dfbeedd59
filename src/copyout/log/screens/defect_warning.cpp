/*
 * Judges whether a failed read points to a worn medium, and shows the modal warning about it. The
 * two functions are independent: IsSignOfDefect only looks at the error, and the caller decides
 * when to call ShowDiskDefectWarning. The form gives its answer through a reference to the
 * caller's flag, written when it closes.
 */
#include "copyout/log/screens/defect_warning.h"

#include "gui/controls/buttons/button_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/controls/panels/panel_child.h"
#include "gui/controls/picture_element.h"
#include "gui/draw/artwork.h"
#include "gui/draw/fonts.h"
#include "io/events.h"

#include <cerrno>

namespace tessaro {
namespace {

// Holds a reference to the caller's flag, which therefore has to outlive the form. The box and the
// button are null until OnInit has made them.
class cQRNLDiskDefectWarning : public cPanelChild {
public:
    enum eText { kTitle, kHeading, kExplanation, kAdvice, kNeverAgain, kClose };

    cQRNLDiskDefectWarning(bool &neverAgain, std::u16string_view storageName)
        : neverAgain_(neverAgain), storageName_(storageName)
    {
        SetColours(kWhite, kWhite);
    }

    bool KeyDown(int key, platform::sModifiers held) override
    {
        // Escape takes the same way out as the button, so a ticked box counts then too.
        if (key != platform::kKeyEscape)
            return cPanelChild::KeyDown(key, held);
        Close();
        return true;
    }

private:
    static constexpr uint32_t kWhite = 0xFFFFFF;
    static constexpr uint32_t kDark = 0x3A3A3A;

    std::string_view GetLangSectionName() const override { return "qrnl::wdf"; }

    void OnInit() override
    {
        AddPicture(eArt::DefectMark, {30, 23, 20, 19});
        AddLabel(LangText(kHeading), {60, 19, -111, 25}, GetFont(9, 24), 0x8B7020);
        cStaticElement &name =
            AddLabel(storageName_, {30, 58, -61, 26}, GetFont(7, 18, {.isBold = true}), kDark);
        name.SetColours(kDark, 0xE2E2E2, 0xE2E2E2);
        name.SetPadding(8);
        AddPicture(eArt::DefectScene, {30, 100, 152, 98});
        AddLabel(LangText(kExplanation), {202, 100, -233, 40}, GetFont(5, 15), kDark)
            .SetTextMode(cStaticElement::eMode::Wrapped);
        AddLabel(LangText(kAdvice), {202, 143, -233, 75}, GetFont(5, 15), 0x30508B)
            .SetTextMode(cStaticElement::eMode::Wrapped);

        box_ = &AddChild(std::make_unique<cCheckBoxChild>(LangText(kNeverAgain)));
        box_->SetColours(kDark, kWhite, kWhite);
        // The size depends on the length of the translated text, so the box is made first and
        // placed once it can be asked.
        const sSize box = box_->GetPreferredSize();
        box_->SetPlace({30, -37, box.width, box.height});

        const int caption = CreateNormalFont()->Measure(LangText(kClose)).width;
        // The place and the width both follow the caption, and their sum stays at -31: a caption
        // of 40 gives -101 and 70. A longer translation thus grows to the left and the right edge
        // stays put.
        close_ = &AddAnchoredChild(std::make_unique<cButtonChild>(LangText(kClose)),
                                   {-caption - 61, -47, caption + 30, 35});
        close_->SetCaptionAlignment(eAlign::Centre);
        close_->RequestFocus();
    }

    void AddPicture(eArt art, const sPlace &place)
    {
        AddAnchoredChild(std::make_unique<cPictureElement>(GetArtwork(art)), place).SetTransparent(true);
    }

    cStaticElement &AddLabel(std::u16string_view text, const sPlace &place, const cFont *font,
                             uint32_t colour)
    {
        cStaticElement &label = AddAnchoredChild(std::make_unique<cStaticElement>(text), place);
        label.SetFont(font);
        label.SetColours(colour, kWhite, kWhite);
        return label;
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        // The sender is compared by address; whatever does not come from a press of this button
        // goes on to the panel.
        if (&origin != close_ || action.kind != kPressed)
            return cPanelChild::HandleAction(origin, action);
        Close();
        return true;
    }

    // The only place that writes the flag. Were the form ended in another way, the caller's value
    // would stay as it was.
    void Close()
    {
        neverAgain_ = box_->IsChecked();
        EndModal(1);
    }

    bool &neverAgain_;
    const _guardchar<char16_t> storageName_;
    cCheckBoxChild *box_ = nullptr;
    cButtonChild *close_ = nullptr;
};

} // namespace

// The number in error means something different under each protocol, so it must not be judged
// without it.
bool IsSignOfDefect(const sReadFailed &failed)
{
    switch (failed.protocol) {
    case eIOProtocol::System: // the block layer's errors of the medium, of a checksum and of the hardware
        return failed.error == EIO || failed.error == ENODATA || failed.error == EILSEQ ||
               failed.error == EREMOTEIO;
    case eIOProtocol::Scsi: // unrecovered read error
        // The upper byte has to be 0x11 and the lower may be anything: 0x1104 counts, 0x0401 does
        // not.
        return failed.error >= 0x1100 && failed.error <= 0x11FF;
    case eIOProtocol::Ata: // ERR in the status register
        // The status register sits in the second byte of the error, so its lowest bit is 0x100:
        // 0x5140 counts, 0x5040 does not.
        return (failed.error & 0x100) != 0;
    }
    return false;
}

void ShowDiskDefectWarning(cChildElement &owner, bool &neverAgain, std::u16string_view storageName)
{
    auto form = std::make_unique<cQRNLDiskDefectWarning>(neverAgain, storageName);
    // The title has to be read before the form is moved away in the next call.
    const std::u16string_view title = form->LangTextOf(owner, cQRNLDiskDefectWarning::kTitle);
    owner.RunModalForm(title, {800, 270}, std::move(form));
}

} // namespace tessaro
