#include "gui/draw/theme.h"

#include "gui/draw/embedded_pictures.h"

#include <optional>

namespace tessaro {
namespace {

struct sInstalledTheme {
    const sThemeTables *tables = &embedded::kToolkitTheme;
    std::optional<cWYTheme> theme; // made when it is first used, with pictures for the screen
};

sInstalledTheme &InstalledTheme()
{
    static sInstalledTheme installed;
    return installed;
}

template <size_t Count> constexpr bool IsNumberOf(int n) { return n >= 0 && size_t(n) < Count; }

} // namespace

cWYTheme::cWYTheme(const sThemeTables &tables)
    : metrics_(tables.metrics), colours_(tables.colours), slots_(tables.pictures)
{
    for (size_t i = 0; i < slots_.size(); ++i) {
        if (const cByteView packed = slots_[i].packed; !packed.IsEmpty())
            pictures_.Set(int(i),
                          std::make_shared<const cPicture>(cPicture::LoadPacked(packed).MakeForScreen()));
    }
}

sThemeTables::sMetric cWYTheme::Metric(int n) const
{
    return IsNumberOf<kThemeMetrics>(n) ? metrics_[size_t(n)] : sThemeTables::sMetric{};
}

uint32_t cWYTheme::GetColour(int n) const { return IsNumberOf<kThemeColours>(n) ? colours_[size_t(n)] : 0; }

cWYTheme::sPictureInfo cWYTheme::GetPictureInfo(int n) const
{
    if (!IsNumberOf<kThemePictures>(n))
        return {};
    const sThemeTables::sSlot &slot = slots_[size_t(n)];
    if (const cPictureRef picture = GetPicture(n))
        return {slot.size, picture->GetPixels()};
    return {slot.size, {&slot.colour, slot.size == sSize{1, 1} ? 1U : 0U}};
}

const cWYTheme &GetUiTheme()
{
    sInstalledTheme &installed = InstalledTheme();
    if (!installed.theme)
        installed.theme.emplace(*installed.tables);
    return *installed.theme;
}

void SetUiTheme(const sThemeTables &tables) { InstalledTheme() = {&tables, std::nullopt}; }

const sThemeTables &GetWizardTheme() { return embedded::kWizardTheme; }

} // namespace tessaro
