#include "gui/controls/buttons/lang_switch.h"

#include "base/settings/keys.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/controls/focus_outline.h"
#include "gui/core/application.h"
#include "gui/draw/fonts.h"
#include "gui/language/language.h"

namespace tessaro {
namespace {

constexpr uint32_t kTextColour = 0x665755;
constexpr uint32_t kPressedTextColour = 0xFFFFFF;
constexpr uint32_t kBackColour = 0xE7DAD8;
constexpr uint32_t kHoveredColour = 0xD1C4C3;
constexpr uint32_t kPressedColour = 0x655654;
constexpr uint32_t kHighlightColour = 0xDBCAC7; // in the list

// Those that the wizard speaks.
cPopupItems ListLanguages()
{
    cPopupItems items;
    const cLibLang *wizard = FindLangProvider("nvw");
    for (int id = 0; wizard && id < kNoLanguage; ++id) {
        if (wizard->HasLanguage(id))
            items[id].text = GetLanguageNativeName(id);
    }
    return items;
}

void Remember(int language)
{
    if (cWYApplication *application = GetApplication()) {
        application->GetConfig().SetUInt16(settings::kLanguage, uint16_t(language));
        application->GetConfig().Save();
    }
}

} // namespace

bool cLangSwitchCtl::HasChoice() { return ListLanguages().size() > 1; }

cLangSwitchCtl::cLangSwitchCtl() : font_(CreateNormalFont())
{
    SetHint(GetLanguageNativeName(GetUiLanguage()));
}

void cLangSwitchCtl::SetFont(const cFont *font) { Change(font_, font ? font : CreateNormalFont()); }

_guardchar<char16_t> cLangSwitchCtl::GetText() const
{
    const int language = GetUiLanguage();
    return _guardchar<char16_t>(usesShortCodes_ ? GetLanguageShortCode(language) : GetLanguageCode(language));
}

void cLangSwitchCtl::OnPaint(cCanvas &canvas)
{
    const eState state = GetState();
    const bool isPressed = state == eState::Pressed;
    const sRect whole{0, 0, GetWidth(), GetHeight()};
    canvas.Fill(whole, isPressed                                              ? kPressedColour
                       : state == eState::Normal || state == eState::Disabled ? kBackColour
                                                                              : kHoveredColour);
    canvas.SelectFont(font_);
    canvas.SetTextColours(isPressed ? kPressedTextColour : kTextColour);
    canvas.DrawTextInBox(whole, GetText(), eAlign::Centre);
    if (HasFocus())
        DrawFocusOutline(canvas, whole);
}

bool cLangSwitchCtl::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind != kPressed)
        return cGenButtonChild::HandleAction(origin, action);
    Choose();
    return true;
}

void cLangSwitchCtl::Choose()
{
    const cElementRef self(this);
    const sPoint corner = GetScreenPos();
    const int chosen = ShowPopupMenuAt(*this, ListLanguages(), {corner.x, corner.y + GetHeight() + 2},
                                       {.selected = GetUiLanguage(),
                                        .font = font_,
                                        .back = kBackColour,
                                        .text = kTextColour,
                                        .hovered = sPopupLook::Solid(kHighlightColour)});
    if (!self || chosen < 0 || chosen == GetUiLanguage() || !SwitchUiLanguage(chosen))
        return;
    ChooseUiFontForLanguage();
    Remember(chosen);
    SetHint(GetLanguageNativeName(chosen));
    Invalidate();
    PostActionKind(kLanguageChanged);
}

} // namespace tessaro
