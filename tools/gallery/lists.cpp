// Lists and trees, some of them as large as a disk makes them.

#include "base/text/format.h"
#include "gallery/page.h"
#include "gui/controls/number_text.h"
#include "gui/draw/artwork.h"
#include "gui/draw/theme.h"
#include "gui/views/header_child.h"
#include "gui/views/list_view_child.h"
#include "gui/views/simple_list_view_element.h"
#include "gui/views/tree/tree_view_child.h"

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;
constexpr sPlace kInCard{kMargin, cCard::kTop, -2 * kMargin - 1, -cCard::kTop - kMargin - 1};
constexpr int kMany = 100'000;

enum ePicture { kDrive, kFolder, kCopied, kDamaged, kFailed, kFirstFileKind };
enum eColumn { kName, kDate, kKind, kSize };

struct sFileKind {
    std::u16string_view name;
    std::u16string_view english;
    std::u16string_view russian;
    eArt picture;
};
constexpr sFileKind kFileKinds[] = {
    {u"IMG_%05d.jpg", u"Picture", u"Изображение", eArt::RowImage},
    {u"Report %05d.docx", u"Document", u"Документ", eArt::RowDocument},
    {u"Track %05d.flac", u"Sound", u"Аудиофайл", eArt::RowAudio},
    {u"Backup %05d.zip", u"Archive", u"Архив", eArt::RowArchive},
    {u"Clip %05d.mp4", u"Video", u"Видеофайл", eArt::RowVideo},
};

const cPictureMap *GetPictures()
{
    static const cPictureMap pictures = [] {
        cPictureMap map;
        int id = kDrive;
        for (const int picture : {kDrivePicture, kFolderPicture, kNoticeMark, kWarningMark, kErrorMark})
            map.Set(id++, GetUiTheme().GetPicture(picture));
        for (const sFileKind &kind : kFileKinds)
            map.Set(id++, GetArtwork(kind.picture));
        return map;
    }();
    return &pictures;
}

std::unique_ptr<cListViewChild::cListViewSortProvider> SortByData()
{
    return std::make_unique<cListViewChild::cListViewU64PramSortProvider>(
        [](const cListViewChild::sCell &cell) { return cell.data; });
}

class cFileList : public cListViewChild {
public:
    cFileList()
    {
        AddColumn(kName, Say(u"Name", u"Имя"), 280);
        AddColumn(kDate, Say(u"Changed", u"Изменён"), 120, eAlign::Centre);
        AddColumn(kKind, Say(u"Kind", u"Тип"), 130);
        AddColumn(kSize, Say(u"Size", u"Размер"), 100, eAlign::Right);
        SetColumnSortProvider(kName, std::make_unique<cListViewNameSortProvider>());
        SetColumnSortProvider(kDate, SortByData());
        SetColumnSortProvider(kKind, std::make_unique<cListViewNameSortProvider>());
        SetColumnSortProvider(kSize, SortByData());
        SetRowPictures(GetPictures());
        SetMultipleSelection(true);
        SetFullRowSelect(true);
        ShowCheckBoxes(true);
        SetCheckBoxMargin(8);

        BeginUpdate();
        for (int item = 0; item < kMany; ++item)
            AddFile(item);
        EndUpdate();
    }

private:
    void AddFile(int item)
    {
        const uint32_t noise = uint32_t(item + 1) * 2654435761U >> 8;
        const auto kind = int(noise % std::size(kFileKinds));
        const sFileKind &file = kFileKinds[kind];
        const uint32_t day = noise % (12 * 28);
        const uint32_t size = 1 + (noise >> (8 + noise % 9));
        SetItem(item, kName, FormatWideText(file.name, item), kFirstFileKind + kind);
        SetItem(item, kDate, FormatWideText(u"%02d.%02d.2024", day % 28 + 1, day / 28 + 1), -1, day);
        SetItem(item, kKind, Say(file.english, file.russian));
        SetItem(item, kSize, NumberText(size, false, u' ') + Say(u" KB", u" КБ"), -1, size);
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (&origin != this || action.kind != kSorted)
            return cListViewChild::HandleAction(origin, action);
        const int sorted = static_cast<const cListViewItemAction &>(action).id;
        const cPictureRef arrow = GetArtwork(*GetColumnSortAscending(sorted) ? eArt::SortUp : eArt::SortDown);
        for (const int column : {kName, kDate, kKind, kSize})
            GetHeader().GetColumnButton(column)->SetPicture(column == sorted ? arrow : nullptr);
        return true;
    }
};

std::unique_ptr<cTreeViewChild> MakeTree()
{
    constexpr int kAlbums = 1000; // in each year
    auto tree = std::make_unique<cTreeViewChild>();
    const auto add = [&](cTreeViewChild::cTreeViewItem *parent, const _guardchar<char16_t> &text) {
        return &tree->InsertItem(
            parent, std::make_unique<cTreeViewChild::cTreeViewItem>(text, parent ? kFolder : kDrive));
    };
    tree->SetPictureList(GetPictures());
    tree->BeginUpdate();
    auto *system = add(nullptr, Say(u"System (NTFS)", u"Система (NTFS)"));
    auto *users = add(system, u"Users");
    add(add(users, u"Anna"), u"Desktop");
    users->GetChildren().front()->isCollapsed = true;
    add(users, u"Public");
    add(system, Say(u"Lost files", u"Потерянные файлы"))->textColour = 0x288DEC;
    auto *photos = add(nullptr, Say(u"Photos (exFAT)", u"Фото (exFAT)"));
    for (int i = 0; i < kMany / kAlbums; ++i) {
        auto *year = add(photos, NumberText(2024 - i));
        year->isCollapsed = i == 0;
        for (int album = 1; album <= kAlbums; ++album)
            add(year, Say(u"Album ", u"Альбом ") + NumberText(album));
    }
    tree->EndUpdate();
    return tree;
}

std::unique_ptr<cChildElement> MakeExplorer()
{
    auto splitter = std::make_unique<cSplitterChild>();
    splitter->SetBarWidth(9);
    splitter->SetColours(GetUiTheme().GetColour(kFill), GetUiTheme().GetColour(kFill));
    splitter->SetPane(0, MakeTree(), 300)->SetMinSize({150, 0});
    splitter->SetPane(1, std::make_unique<cFileList>(), 900)->SetMinSize({200, 0});
    return splitter;
}

std::unique_ptr<cListViewChild> MakeVolumeList()
{
    auto list = std::make_unique<cListViewChild>();
    list->AddColumn(0, Say(u"Volume", u"Том"), 190);
    list->AddColumn(1, Say(u"Used", u"Занято"), 150);
    list->SetRowPictures(GetPictures());
    list->SetMultipleSelection(true);
    return list;
}

std::unique_ptr<cChildElement> MakeLevels()
{
    std::unique_ptr<cListViewChild> list = MakeVolumeList();
    for (const int percent : {82, 35, 100, 58}) {
        const int item =
            list->AddItem(0, Say(u"Partition ", u"Раздел ") + NumberText(list->GetNextItemId() + 1), kDrive);
        list->SetItem(item, 1, NumberText(percent) + u" %");
        list->SetCellLook(item, 0, {.indent = uint16_t(item < 2 ? 0 : 16)});
        list->SetCellLook(item, 1, {.level = uint8_t(percent * 255 / 100)});
    }
    list->SelectItemById(1);
    return list;
}

std::unique_ptr<cChildElement> MakeEmptyList()
{
    std::unique_ptr<cListViewChild> list = MakeVolumeList();
    list->SetText(Say(u"No volumes were found", u"Тома не найдены"));
    return list;
}

std::unique_ptr<cChildElement> MakeLines()
{
    auto list = std::make_unique<cSimpleListViewElement>();
    list->SetPictureList(GetPictures());
    list->SetLineSpacing(3);
    for (int i = 1; i <= 200; ++i) {
        list->AddItem(FormatWideText(u"/Photos/2023/IMG_%05d.jpg", i), -1, nullptr,
                      i % 7 == 3    ? kDamaged
                      : i % 11 == 5 ? kFailed
                                    : kCopied);
    }
    return list;
}

void AddCard(cChildElement &page, std::u16string_view heading, std::unique_ptr<cChildElement> view,
             const sPlace &place)
{
    page.AddAnchoredChild(std::make_unique<cCard>(heading), place).AddAnchoredChild(std::move(view), kInCard);
}

} // namespace

std::unique_ptr<cChildElement> MakeListPage()
{
    constexpr int kLow = 200;
    auto page = std::make_unique<cChildElement>();
    AddCard(*page, Say(u"100,000 folders and 100,000 files", u"100 000 папок и 100 000 файлов"),
            MakeExplorer(), {0, 0, -1, -kLow - kMargin - 1});
    AddCard(*page, Say(u"Indents and levels", u"Отступы и уровни"), MakeLevels(), {0, -kLow - 1, 405, kLow});
    AddCard(*page, Say(u"An empty list", u"Пустой список"), MakeEmptyList(), {421, -kLow - 1, 405, kLow});
    AddCard(*page, Say(u"Lines to read", u"Строки для чтения"), MakeLines(), {842, -kLow - 1, -843, kLow});
    return page;
}

} // namespace tessaro::gallery
