// What the pages of the gallery are made of. Each shows some controls in all their states; a new one comes
// into the list of pages.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro::gallery {

// In the language of the interface.
_guardchar<char16_t> Say(std::u16string_view english, std::u16string_view russian);

// A white sheet with a heading.
class cCard : public cChildElement {
public:
    static constexpr int kMargin = 16;
    static constexpr int kTop = 48; // of what stands below the heading

    explicit cCard(std::u16string_view heading);

    // A small grey text, 16 pixels high.
    void AddNote(std::u16string_view text, sPoint at, int width, eAlign align = eAlign::Left);

protected:
    void OnPaint(cCanvas &canvas) override;
};

struct sPage {
    std::u16string_view english;
    std::u16string_view russian;
    std::unique_ptr<cChildElement> (*make)();
};
std::span<const sPage> Pages();

std::unique_ptr<cChildElement> MakeButtonPage();
std::unique_ptr<cChildElement> MakeTextPage();
std::unique_ptr<cChildElement> MakeFieldPage();
std::unique_ptr<cChildElement> MakeBarPage();
std::unique_ptr<cChildElement> MakeMenuPage();
std::unique_ptr<cChildElement> MakeListPage();
std::unique_ptr<cChildElement> MakeGridPage();
std::unique_ptr<cChildElement> MakeFormPage();
std::unique_ptr<cChildElement> MakeHexPage();
// The file or device that it shows in place of its sample. False when that does not open.
bool OpenHexSource(const std::string &path);

} // namespace tessaro::gallery
