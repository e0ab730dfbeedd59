// Reads a file of help documents, one for each language. tools/resources/pack_help.py writes such files.

#pragma once

#include "viewers/docs/doc_boxes.h"

#include <functional>
#include <map>

namespace tessaro {

// Owns the documents, and the pictures and links that their boxes point to: all of it lasts until the next
// Load.
class cSiDocLoader : public cSiDocFontProvider {
public:
    // From the bytes of a picture in the file; an empty one when they are none.
    using cPictureReader = std::function<cPicture(cByteView)>;

    explicit cSiDocLoader(cPictureReader readPicture = cPicture::LoadPacked);
    cSiDocLoader(const cSiDocLoader &) = delete;
    cSiDocLoader &operator=(const cSiDocLoader &) = delete;

    // False for any defect of the file. What was read before it is not to be shown.
    bool Load(cByteView file);

    // Null when the file has none in this language.
    const cSiDocContainer *FindDocument(int language) const;
    const cFont *GetFont(int style) const override;

private:
    class cReader;
    struct sStyle {
        uint16_t face;
        uint16_t width;
        uint16_t height;
        uint8_t flags;
    };

    bool ReadStyleTable(cByteView table);
    bool ReadLinkTable(cByteView table);
    bool ReadPictureTable(cByteView table);
    bool ReadBoxes(cSiDocContainer &container, cReader &stream, int depth) const;
    // Null for a defect, as in the two that follow.
    std::unique_ptr<cSiDocBox> ReadBox(uint8_t kind, cReader &stream, int depth) const;
    std::unique_ptr<cSiDocBox> ReadText(bool isLink, cReader &stream) const;
    std::unique_ptr<cSiDocBox> ReadImage(bool isLink, cReader &stream) const;
    sSiDocTextLook ReadLook(cReader &stream) const;

    cPictureReader readPicture_;
    std::vector<sStyle> styles_;
    std::vector<_guardchar<char16_t>> links_;
    std::vector<cPicture> pictures_;
    std::map<int, cSiDocContainer> documents_;
};

} // namespace tessaro
