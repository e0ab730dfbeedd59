#include "gui/controls/labels/radio_panel.h"

#include "gui/controls/labels/clickable_element.h"
#include "gui/draw/theme.h"

namespace tessaro {

class cRadioPanel::cRadioButton : public cClickableElement {
public:
    cRadioButton(cRadioPanel &panel, int key) : panel_(panel), key_(key) {}

private:
    void OnClick() override { panel_.Select(key_, true); }

    bool OnKeyDown(int key, platform::sModifiers held) override
    {
        if (key != platform::kKeyEnter)
            return cClickableElement::OnKeyDown(key, held);
        OnClick();
        return true;
    }

    cPictureRef GetPicture() const override { return GetMark(kRadioMark, panel_.selected_ == key_); }

    cRadioPanel &panel_;
    const int key_;
};

bool cRadioPanel::AddButton(int key, const std::optional<sPlace> &place, std::u16string_view text,
                            intptr_t userValue)
{
    if (!buttons_.contains(key)) {
        if (!place || text.empty())
            return false;
        cRadioButton &added = AddChild(std::make_unique<cRadioButton>(*this, key));
        added.SetColours(buttonTextColour_, GetBackColour(), GetBackColour());
        buttons_[key] = {&added, 0};
    }
    sRadioBtnItm &item = buttons_[key];
    if (place)
        item.button->SetPlace(*place);
    if (!text.empty())
        item.button->SetText(text);
    if (userValue != 0)
        item.userValue = userValue;
    return true;
}

intptr_t cRadioPanel::GetUserValue(int key) const
{
    const auto found = buttons_.find(key);
    return found == buttons_.end() ? 0 : found->second.userValue;
}

void cRadioPanel::Select(int key, bool notify)
{
    if (selected_ == key)
        return;
    Change(selected_, buttons_.contains(key) ? std::optional(key) : std::nullopt);
    if (notify && selected_)
        PostAction(std::make_shared<cRadioChildAction>(key));
}

} // namespace tessaro
