#include "frontend/d3d9/overlay_colors.h"

#include <array>
#include <cmath>
#include <optional>

#include "mmd/driver_codes.h"
#include "services/driver_escapes.h"
#include "services/escape_block.h"

namespace mmd {
namespace {

/// A control as the host counts it. Displays have the same three marks on a scale of their own.
struct Control {
    HostOverlayColors::Flags flag;
    int32_t HostOverlayColors::*value;
    uint32_t kind;  ///< the driver's number
    int64_t low;
    int64_t middle;
    int64_t high;
};
constexpr Control kControls[] = {
    {HostOverlayColors::kBrightness, &HostOverlayColors::brightness, 0, 0, 750, 10'000},
    {HostOverlayColors::kSaturation, &HostOverlayColors::saturation, 3, 0, 10'000, 20'000},
    {HostOverlayColors::kGamma, &HostOverlayColors::gamma, 4, 1, 1, 500},
    {HostOverlayColors::kContrast, &HostOverlayColors::contrast, 1, 0, 10'000, 20'000},
    {HostOverlayColors::kHue, &HostOverlayColors::hue, 2, -180, 0, 180},
};

/// A control of the displays, in whole numbers.
struct Adjustment {
    int64_t low = 0;
    int64_t middle = 0;
    int64_t high = 0;
    int64_t now = 0;
    bool isSupported = false;
};
using Adjustments = std::array<Adjustment, std::size(kControls)>;

std::optional<Adjustments> ReadAdjustments(DriverEscapes& driver) {
    constexpr uint32_t kAnswer = 2340, kFirst = 40, kRecord = 36;
    const DriverRequest<52> request(driver_request::kReadColors);
    EscapeBlock<kAnswer> answer{kAnswer - 4};
    if (driver.EscapeCommand(request.Bytes(), answer.Bytes()) != 0) return {};
    Adjustments adjustments;
    for (size_t kind = 0; kind < adjustments.size(); ++kind) {
        const size_t record = kFirst + kind * kRecord;
        const auto at = [&](size_t offset) {
            return static_cast<int64_t>(std::lround(answer.At<float>(record + offset)));
        };
        adjustments[kind] = {.low = at(0),
                             .middle = at(8),
                             .high = at(4),
                             .now = at(16),
                             .isSupported = answer.At<uint32_t>(record + 24) != 0};
    }
    return adjustments;
}

/// Keeps the distance from the middle in proportion. A value outside of its scale is the middle. What players
/// read and write back stays as it is, since both ways lead to the nearest number.
template <typename From, typename To>
int64_t Translate(int64_t value, const From& from, const To& to) {
    const auto share = [](int64_t part, int64_t of, int64_t whole) {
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
    constexpr size_t kFirst = 52, kItem = 32;
    constexpr uint32_t kParameters = 32;  // without the items
    DriverRequest<kFirst + std::size(kControls) * kItem> request(driver_request::kWriteOverlayColors);
    uint32_t count = 0;
    for (const Control& control : kControls) {
        const Adjustment& adjustment = (*adjustments)[control.kind];
        const int32_t value = colors.*control.value;
        const bool isPossible = value >= control.low && value <= control.high;
        if (!(colors.flags & control.flag) || !adjustment.isSupported || !isPossible) continue;
        const size_t item = kFirst + count++ * kItem;
        request.Put(item, uint32_t{kItem});
        request.Put(item + 4, control.kind);
        request.Put(item + 12, static_cast<float>(Translate(value, control, adjustment)));
    }
    if (count == 0) return;
    const size_t size = kFirst + count * kItem;
    request.Put(0, static_cast<uint32_t>(size - 4));
    request.Put(20, kParameters);
    request.Put(32, count);
    EscapeBlock<4> answer;
    driver.EscapeCommand(request.Bytes().first(size), answer.Bytes());
}

}  // namespace mmd
