#include "gui/draw/theme.h"

#include "gui/draw/embedded_pictures.h"

#include <optional>

namespace tessaro {
namespace {

std::optional<cWYTheme> &InstalledTheme()
{
    static std::optional<cWYTheme> theme;
    return theme;
}

template <size_t Count> constexpr bool IsNumberOf(int n) { return n >= 0 && size_t(n) < Count; }

} // namespace

cWYTheme::cWYTheme(const sThemeTables &tables)
    : metrics_(tables.metrics), colours_(tables.colours), slots_(tables.pictures)
{
    for (size_t i = 0; i < slots_.size(); ++i) {
        const auto &[size, pixels, colour] = tables.pictures[i];
        if (pixels) {
            const size_t count = size_t(size.width) * size_t(size.height);
            pictures_.Set(int(i), std::make_shared<const cPicture>(
                                      size, std::vector<uint32_t>(pixels, pixels + count)));
        }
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
    const sThemeTables::sPixels &slot = slots_[size_t(n)];
    if (const cPictureRef picture = GetPicture(n))
        return {slot.size, picture->GetPixels()};
    return {slot.size, {&slot.colour, slot.size == sSize{1, 1} ? 1U : 0U}};
}

const cWYTheme &GetUiTheme()
{
    std::optional<cWYTheme> &theme = InstalledTheme();
    if (!theme)
        theme.emplace(embedded::kToolkitTheme);
    return *theme;
}

void SetUiTheme(const sThemeTables &tables) { InstalledTheme().emplace(tables); }

const sThemeTables &GetWizardTheme() { return embedded::kWizardTheme; }

} // namespace tessaro
