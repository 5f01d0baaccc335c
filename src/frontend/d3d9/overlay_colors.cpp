#include "frontend/d3d9/overlay_colors.h"

#include <array>
#include <cmath>
#include <optional>

#include "mmd/driver_codes.h"
#include "services/display_colors.h"

namespace mmd {
namespace {

/// A colour control on the host's scale. Displays have their own, with lowest, neutral and highest value.
struct Control {
    HostOverlayColors::Flags flag;  ///< in `HostOverlayColors::flags`
    int32_t HostOverlayColors::*value;
    DisplayColors::Kind kind;  ///< the display's control
    int64_t low;
    int64_t middle;  ///< changes nothing
    int64_t high;
};
constexpr Control kControls[] = {
    {HostOverlayColors::kBrightness, &HostOverlayColors::brightness, DisplayColors::kBrightness, 0, 750,
     10'000},
    {HostOverlayColors::kSaturation, &HostOverlayColors::saturation, DisplayColors::kSaturation, 0, 10'000,
     20'000},
    {HostOverlayColors::kGamma, &HostOverlayColors::gamma, DisplayColors::kGamma, 1, 1, 500},
    {HostOverlayColors::kContrast, &HostOverlayColors::contrast, DisplayColors::kContrast, 0, 10'000, 20'000},
    {HostOverlayColors::kHue, &HostOverlayColors::hue, DisplayColors::kHue, -180, 0, 180},
};

/// A control of the displays on their own scale, rounded.
struct Adjustment {
    int64_t low = 0;
    int64_t middle = 0;  ///< changes nothing
    int64_t high = 0;
    int64_t now = 0;
    bool isSupported = false;
};
using Adjustments = std::array<Adjustment, std::size(kControls)>;

/// Asks the driver for the displays' controls; empty if it doesn't answer.
std::optional<Adjustments> ReadAdjustments(DriverEscapes& driver) {
    const std::optional<DisplayColors> colors = ReadDisplayColors(driver);
    if (!colors) return {};
    const auto whole = [](float value) { return static_cast<int64_t>(std::lround(value)); };
    Adjustments adjustments;
    for (size_t kind = 0; kind < adjustments.size(); ++kind) {
        const DisplayColors::Control& control = colors->controls[kind];
        adjustments[kind] = {.low = whole(control.least),
                             .middle = whole(control.usual),
                             .high = whole(control.most),
                             .now = whole(control.now),
                             .isSupported = control.isSupported != 0};
    }
    return adjustments;
}

/// Converts a value from one scale to another. Its distance from the neutral value stays in proportion; a
/// value outside its scale becomes the neutral one. Results are rounded to the nearest number, so that a
/// player which reads a value and writes it back changes nothing.
template <typename From, typename To>
int64_t Translate(int64_t value, const From& from, const To& to) {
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
    const auto adjustments = ReadAdjustments(driver);
    if (!adjustments) return;
    colors.flags = 0;
    for (const Control& control : kControls) {
        const Adjustment& adjustment = (*adjustments)[control.kind];
        if (!adjustment.isSupported) continue;
        colors.flags |= control.flag;
        colors.*control.value = static_cast<int32_t>(Translate(adjustment.now, adjustment, control));
    }
}

void WriteOverlayColors(DriverEscapes& driver, const HostOverlayColors& colors) {
    const auto adjustments = ReadAdjustments(driver);
    if (!adjustments) return;
    DisplayColorChanges changes;
    for (const Control& control : kControls) {
        const Adjustment& adjustment = (*adjustments)[control.kind];
        const int32_t value = colors.*control.value;
        const bool isPossible = value >= control.low && value <= control.high;
        if (!(colors.flags & control.flag) || !adjustment.isSupported || !isPossible) continue;
        changes.push_back(
            {.kind = control.kind, .value = static_cast<float>(Translate(value, control, adjustment))});
    }
    WriteDisplayColors(driver, driver_request::kWriteOverlayColors, changes);
}

}  // namespace mmd
