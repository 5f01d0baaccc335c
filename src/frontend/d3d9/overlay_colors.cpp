#include "frontend/d3d9/overlay_colors.h"

#include <cmath>
#include <optional>

#include "mmd/driver_codes.h"
#include "services/display_colors.h"

namespace mmd {
namespace {

/// The range of a colour control.
struct Scale {
    int64_t low;
    int64_t middle;  ///< changes nothing
    int64_t high;
};

/// A colour control, with the host's scale for it (mmd/overlay_records.h). Displays have scales of their own.
struct Control {
    HostOverlayColors::Flags flag;  ///< in `HostOverlayColors::flags`
    int32_t HostOverlayColors::*value;
    DisplayColors::Kind kind;  ///< the display's control
    Scale scale;
};
using Colors = HostOverlayColors;
constexpr Control kControls[] = {
    {Colors::kBrightness, &Colors::brightness, DisplayColors::kBrightness, {0, 750, 10'000}},
    {Colors::kSaturation, &Colors::saturation, DisplayColors::kSaturation, {0, 10'000, 20'000}},
    {Colors::kGamma, &Colors::gamma, DisplayColors::kGamma, {1, 1, 500}},
    {Colors::kContrast, &Colors::contrast, DisplayColors::kContrast, {0, 10'000, 20'000}},
    {Colors::kHue, &Colors::hue, DisplayColors::kHue, {-180, 0, 180}},
};

int64_t Rounded(float value) { return std::lround(value); }

Scale ScaleOf(const DisplayColors::Control& control) {
    return {Rounded(control.least), Rounded(control.usual), Rounded(control.most)};
}

/// Converts a value from one scale to another. Its distance from the neutral value stays in proportion; a
/// value outside its scale becomes the neutral one. Results are rounded to the nearest number, so that a
/// player which reads a value and writes it back changes nothing.
int64_t Translate(int64_t value, const Scale& from, const Scale& to) {
    const auto share = [](int64_t part, int64_t of, int64_t whole) {
        // part * of / whole, rounded
        return (2 * part * of + whole) / (2 * whole);
    };
    if (value >= from.low && value < from.middle)
        return share(value - from.low, to.middle - to.low, from.middle - from.low) + to.low;
    if (value > from.middle && value <= from.high)
        return share(value - from.middle, to.high - to.middle, from.high - from.middle) + to.middle;
    return to.middle;
}

}  // namespace

void ReadOverlayColors(DriverEscapes& driver, HostOverlayColors& colors) {
    const std::optional<DisplayColors> display = ReadDisplayColors(driver);
    if (!display) return;
    colors.flags = 0;
    for (const Control& control : kControls) {
        const DisplayColors::Control& own = display->controls[control.kind];
        if (own.isSupported == 0) continue;
        colors.flags |= control.flag;
        colors.*control.value =
            static_cast<int32_t>(Translate(Rounded(own.now), ScaleOf(own), control.scale));
    }
}

void WriteOverlayColors(DriverEscapes& driver, const HostOverlayColors& colors) {
    const std::optional<DisplayColors> display = ReadDisplayColors(driver);
    if (!display) return;
    DisplayColorChanges changes;
    for (const Control& control : kControls) {
        const DisplayColors::Control& own = display->controls[control.kind];
        const int32_t value = colors.*control.value;
        const bool isPossible = value >= control.scale.low && value <= control.scale.high;
        if (!(colors.flags & control.flag) || own.isSupported == 0 || !isPossible) continue;
        changes.push_back({.kind = control.kind,
                           .value = static_cast<float>(Translate(value, control.scale, ScaleOf(own)))});
    }
    WriteDisplayColors(driver, driver_request::kWriteOverlayColors, changes);
}

}  // namespace mmd
