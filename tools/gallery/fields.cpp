// What people fill in: edit fields, combo boxes, radio buttons and the property sheet.

#include "gallery/page.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/fields/popup_edit_master.h"
#include "gui/controls/labels/radio_panel.h"
#include "gui/controls/number_text.h"
#include "gui/draw/theme.h"
#include "gui/views/sheet/prop_disp_area_child.h"
#include "gui/views/sheet/prop_sheet_child.h"

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;
// Three fields of 192 in a row leave 640 - 576 = 64 for the four margins around and between them.
constexpr int kLeftWidth = 640;

// A field with a note above it, three in a row.
template <class Field> Field &AddField(cCard &card, int number, std::u16string_view note)
{
    constexpr int kWidth = 192;
    // number counts along the rows: 4 gives column 1 and row 1. The division has to come before
    // the multiplication, so that 3, 4 and 5 all give 56. A row is 18 for the note, 22 for the
    // field and 16 of gap.
    const sPoint at{kMargin + number % 3 * (kWidth + kMargin), cCard::kTop + number / 3 * 56};
    card.AddNote(note, {at.x - 3, at.y}, kWidth);
    // The card owns the field. The reference is for setting it up further, and Field needs a
    // constructor without arguments.
    return card.AddAnchoredChild(std::make_unique<Field>(), {at.x, at.y + 18, kWidth, 22});
}

// Shows the same edit field in six conditions. Numbers 0 to 5 fill two rows of AddField, the most
// that the height of 168 given in MakeFieldPage is laid out for.
std::unique_ptr<cChildElement> MakeEdits()
{
    auto card = std::make_unique<cCard>(Say(u"Edit fields", u"Поля ввода"));
    const _guardchar<char16_t> name = Say(u"Recovered files", u"Восстановленные файлы");
    AddField<cEditChild>(*card, 0, Say(u"Plain", u"Обычное")).SetText(name);
    AddField<cEditChild>(*card, 1, Say(u"Empty", u"Пустое")).SetCueText(Say(u"Search", u"Поиск"));
    auto &password = AddField<cEditChild>(*card, 2, Say(u"Password", u"Пароль"));
    password.SetMasked(true);
    password.SetText(u"open sesame");
    AddField<cEditChild>(*card, 3, Say(u"Longer than the field", u"Длиннее поля"))
        .SetText(u"/media/anna/Backup/Фотографии/2015/東京の春/IMG_0042.jpg");
    auto &number = AddField<cEditChild>(*card, 4, Say(u"Read-only", u"Только для чтения"));
    // Larger than 32 bits can hold, so this also shows a long number in the field.
    number.SetNumber(0x1D1C1116000, true);
    number.SetReadOnly(true);
    auto &disabled = AddField<cEditChild>(*card, 5, Say(u"Disabled", u"Недоступное"));
    disabled.SetText(name);
    disabled.Disable();
    return card;
}

class cComboCard : public cCard {
public:
    // A class of its own, unlike the edit fields, because it has to answer the press on its button
    // in HandleAction.
    cComboCard() : cCard(Say(u"Combo boxes and the popup editor", u"Списки выбора и всплывающее поле"))
    {
        AddCombo(0, Say(u"Editable", u"С вводом"));
        AddCombo(1, Say(u"A choice only", u"Только выбор")).SetEditable(false);
        AddCombo(2, Say(u"Disabled", u"Недоступный")).Disable();
        auto &places = AddField<cComboBoxChild>(*this, 3, Say(u"With pictures", u"С картинками"));
        places.SetEditable(false);
        places.SetPictureMap(&GetUiTheme().GetPictures());
        places.AddItem(0, Say(u"Computer", u"Компьютер"), 0, kComputerPicture);
        places.AddItem(1, Say(u"Backup", u"Архив"), 0, kDrivePicture);
        places.AddItem(2, Say(u"Documents", u"Документы"), 0, kFolderPicture);
        places.SelectItem(1);
        // The button holds its number only as its caption. HandleAction reads it from there and
        // writes it back.
        number_ = &AddField<cButtonChild>(*this, 4, Say(u"Press to change", u"Нажмите, чтобы изменить"));
        number_->SetText(NumberText(2048));
    }

private:
    cComboBoxChild &AddCombo(int number, std::u16string_view note)
    {
        // The key of an item is the power of two that it shows, from 9 for 512 to 20 for 1048576.
        auto &combo = AddField<cComboBoxChild>(*this, number, note);
        for (int shift = 9; shift <= 20; ++shift)
            combo.AddItem(shift, NumberText(1 << shift));
        // This is a key, not a position, and picks 1 << 12 = 4096. The twelve items have positions
        // 0 to 11 only.
        combo.SelectItem(12);
        return combo;
    }

    // Handles the press on the number button and passes everything else to the card, whose answer
    // it returns.
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (&origin != number_ || action.kind != kPressed)
            return cCard::HandleAction(origin, action);
        // The popup editor runs before the button is used again, and the button may be gone by
        // then. The reference is therefore tested after EditNumber returns and before the text is
        // set.
        const cElementRef button(number_);
        const sPoint corner = origin.GetScreenPos();
        int64_t value = NumberOfText(origin.GetText());
        constexpr int64_t kMost = 999'999'999;
        // Opens the editor just below the button, which is 22 high, so 24 leaves a gap of 2. value
        // goes in as the number shown and comes back changed. If the edit is given up or the
        // result is outside 0 to kMost, the old caption stays.
        if (cPopupEditMaster::EditNumber(*this, {corner.x, corner.y + 24}, value, 0, kMost,
                                         GetBackColour()) &&
            button && value >= 0 && value <= kMost)
            button->SetText(NumberText(value));
        return true;
    }

    cButtonChild *number_;
};

std::unique_ptr<cChildElement> MakeRadios()
{
    auto card = std::make_unique<cCard>(Say(u"Radio buttons", u"Переключатели"));
    // The second panel starts 208 further right, which leaves 8 between the two, each 200 wide.
    for (const int x : {kMargin - 3, kMargin + 205}) {
        auto &panel = card->AddAnchoredChild(std::make_unique<cRadioPanel>(), {x, cCard::kTop, 200, 72});
        // The panel has a background of its own and would stand out from the card without this.
        panel.SetBackColour(card->GetBackColour());
        panel.SetButtonTextColour(GetUiTheme().GetColour(kText));
        panel.AddButton(0, sPlace{0, 0, -1, 22}, Say(u"Keep both files", u"Сохранить оба файла"));
        panel.AddButton(1, sPlace{0, 24, -1, 22}, Say(u"Replace", u"Заменить"));
        panel.AddButton(2, sPlace{0, 48, -1, 22}, Say(u"Skip", u"Пропустить"));
        panel.Select(0);
        // True only for the first panel, at kMargin - 3. The second shows the same choice
        // disabled.
        panel.Enable(x < kMargin);
    }
    return card;
}

// The area below the sheet explains the row that is selected.
class cSheetCard : public cCard {
public:
    // cCard is complete before the members are set, so the children can be added right in the
    // initialisers. sheet_ comes before area_ because that is the order in which they are
    // declared. The area keeps its height of 100 near the bottom, and the sheet stretches with the
    // card.
    cSheetCard()
        : cCard(Say(u"Property sheet", u"Таблица свойств")),
          sheet_(
              AddAnchoredChild(std::make_unique<cPropSheetChild>(), {kMargin, kTop, -2 * kMargin - 1, -181})),
          area_(AddAnchoredChild(std::make_unique<cPropDispAreaChild>(),
                                 {kMargin, -117, -2 * kMargin - 1, 100}))
    {
        sheet_.SetPictureMap(&GetUiTheme().GetPictures());
        sheet_.ShowRowHints(true);
        sheet_.SetSectionTitle(0, Say(u"Storage", u"Накопитель"));
        // Rows are addressed by section and number from here on. A row has to be added before its
        // picture or its combo items are set.
        AddRow(0, 0, Say(u"Name", u"Имя"), u"Backup", eRowType::Static);
        sheet_.SetRowPicture(0, 0, kDrivePicture);
        AddRow(0, 1, Say(u"File system", u"Файловая система"), u"NTFS", eRowType::StaticWithButton);
        AddRow(0, 2, Say(u"Health", u"Состояние"), Say(u"Show", u"Показать"), eRowType::Link);
        AddRow(0, 3, Say(u"Serial number", u"Серийный номер"), u"5C1E-90A7", eRowType::ReadOnlyEdit);
        sheet_.SetSectionTitle(1, Say(u"Scan", u"Сканирование"));
        AddRow(1, 0, Say(u"First sector", u"Первый сектор"), u"2048", eRowType::Edit);
        AddRow(1, 1, Say(u"Log file", u"Файл журнала"), u"events.log", eRowType::ReadOnlyEditWithButton);
        AddRow(1, 2, Say(u"Encoding", u"Кодировка"), {}, eRowType::Combo);
        sheet_.AddComboRowItem(1, 2, 0, 0, u"UTF-8", true);
        sheet_.AddComboRowItem(1, 2, 1, 0, u"UTF-16");
        sheet_.SetSectionTitle(2, Say(u"Partitions", u"Разделы"));
        // Enough rows to make the sheet scroll in a low window. Labels count from 1 and rows from
        // 0: row 23 is partition 24 and starts at 2048 + 4194304 * 23 = 96471040.
        for (int row = 0; row < 24; ++row)
            AddRow(2, row, Say(u"Partition ", u"Раздел ") + NumberText(row + 1),
                   NumberText(2048 + 4'194'304 * row, false, u' '), eRowType::Static);
        // Fills the area until the first action of the sheet replaces the title.
        Explain(Say(u"No row is selected", u"Строка не выбрана"));
    }

private:
    void AddRow(int section, int row, std::u16string_view label, std::u16string_view value, eRowType type)
    {
        sheet_.AddRow(section, row, label, label, value, type);
    }

    void Explain(std::u16string_view title)
    {
        area_.SetTexts(title,
                       Say(u"This area explains what is chosen above it. Its text is wrapped to the width, "
                           u"and scrolls when there is more of it than there is room for.",
                           u"Здесь объясняется то, что выбрано выше. Текст переносится по ширине и "
                           u"прокручивается, если ему не хватает места."));
    }

    // Connects the two halves, which don't know each other. A resize action from the area is
    // answered by setting the height it asks for. An action from the sheet names a row, whose text
    // becomes the title below. Anything else goes to the card.
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (const auto *resize = dynamic_cast<cPropDispAreaChild::cPropDispResizeAction *>(&action))
            area_.SetContentHeight(resize->height);
        else if (const auto *row = dynamic_cast<cPropSheetChild::cPropSheetAction *>(&action))
            Explain(sheet_.GetRowText(row->section, row->row));
        else
            return cCard::HandleAction(origin, action);
        return true;
    }

    // Both are children owned by the card, and the references only save looking them up.
    cPropSheetChild &sheet_;
    cPropDispAreaChild &area_;
};

} // namespace

// The left column has three cards of fixed height with gaps of 16. The sheet takes the rest of the
// width and the full height.
std::unique_ptr<cChildElement> MakeFieldPage()
{
    auto page = std::make_unique<cChildElement>();
    page->AddAnchoredChild(MakeEdits(), {0, 0, kLeftWidth, 168});
    page->AddAnchoredChild(std::make_unique<cComboCard>(), {0, 184, kLeftWidth, 168});
    page->AddAnchoredChild(MakeRadios(), {0, 368, kLeftWidth, 136});
    page->AddAnchoredChild(std::make_unique<cSheetCard>(), {kLeftWidth + 16, 0, -kLeftWidth - 17, -1});
    return page;
}

} // namespace tessaro::gallery
