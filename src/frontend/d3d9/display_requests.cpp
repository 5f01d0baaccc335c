/*
 * Asks the kernel-mode driver about a display through escapes. Stereo modes take one query: the
 * system's modes go out in an array, the driver's marks are read back from it, and supported
 * stereo modes are copied to the caller's lists. Requests for a rate or picture pairs last longer,
 * so `DisplayRequests` keeps a flag for each that the driver has accepted. The flags decide
 * whether a rate is started or updated, and what `MoveTo` has to end.
 */
#include "frontend/d3d9/display_requests.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "mmd/display_records.h"
#include "module/device_base.h"
#include "platform/desktop.h"
#include "services/escape_block.h"

namespace mmd {
namespace {

constexpr size_t kMostModes = 1024;

/// The display's 32-bit modes, each once, for the driver to say which are stereo.
std::vector<StereoDisplayMode> ModesOf(const platform::Display& display) {
    std::vector<StereoDisplayMode> modes;
    for (const platform::DisplayMode& mode : display.modes) {
        // Only 32-bit modes enter the list, so a 16-bit mode of the same size and rate doesn't
        // keep the 32-bit one out.
        const bool isKnown = std::ranges::any_of(modes, [&](const StereoDisplayMode& known) {
            return known.width == mode.width && known.height == mode.height && known.rate == mode.refresh;
        });
        if (mode.bitsPerPixel == 32 && !isKnown && modes.size() < kMostModes)
            modes.push_back({.width = mode.width, .height = mode.height, .rate = mode.refresh});
    }
    return modes;
}

/// The rate as a fraction. Video rates such as 23.976 are a thousandth below whole numbers: 24000/1001.
std::pair<uint32_t, uint32_t> FractionOf(float rate) {
    const float whole = std::ceil(rate);
    if (whole == rate) return {static_cast<uint32_t>(whole), 1};
    // The tolerance also admits rounded rates: 23.98 is 0.004 above 24000/1001. But 12.5 is far
    // from 13000/1001, and becomes 12500/1000 below.
    if (std::abs(whole * 1000 / 1001 - rate) < 0.01f) return {static_cast<uint32_t>(whole) * 1000, 1001};
    return {static_cast<uint32_t>(std::lround(rate * 1000)), 1000};
}

}  // namespace

uint32_t DisplaySourceOf(uint64_t window) {
    const auto display = platform::DisplayOfWindow(window);
    return display ? display->source : 0;
}

void ListStereoModes(GpuDevice& device, uint64_t window, CompositionCaps& caps) {
    const auto display = platform::DisplayOfWindow(window);
    if (!display) return;
    std::vector<StereoDisplayMode> modes = ModesOf(*display);
    // Holds the address of the entries, not a copy, so `modes` must neither grow nor go away
    // before `Ask` returns.
    const StereoModesEscape request{.display = display->source,
                                    .count = static_cast<uint32_t>(modes.size()),
                                    .modes = reinterpret_cast<uint64_t>(modes.data())};
    const auto answer = Ask<StereoModesAnswer>(device, request.kCode, request);
    if (!answer || answer->status != 0) return;
    // The system lists the best modes last, and the list may not have room for all.
    for (auto mode = modes.rbegin(); mode != modes.rend(); ++mode) {
        const bool isStereo = mode->kind == mode->kFirst || mode->kind == mode->kSecond;
        if (!isStereo || mode->isSupported != 1) continue;
        auto& list = caps.displayModes[mode->kind - mode->kFirst];
        if (list.count < list.entries.size())
            list.entries[list.count++] = {mode->width, mode->height, mode->rate, /*isSupported=*/1};
    }
}

void DisplayRequests::MoveTo(uint32_t display) {
    const bool isSameDisplay = display == display_;
    if (hasRate_) hasRate_ = !RequestRate(DisplayRateEscape::kRelease) && isSameDisplay;
    if (hasPairs_) hasPairs_ = !SwitchPairs(DisplayStreamEscape::kStop) && isSameDisplay;
    // Set last, because the requests above go to `display_`, which must still be the old display.
    display_ = display;
}

void DisplayRequests::SuitRate(float rate) {
    constexpr float kHighest = 1000;
    // The negated form also turns away NaN, for which both comparisons are false.
    if (!(rate > 0 && rate <= kHighest)) return;
    const auto [numerator, denominator] = FractionOf(rate);
    const uint32_t kind = hasRate_ ? DisplayRateEscape::kUpdate : DisplayRateEscape::kStart;
    // A refused update leaves the flag set, so that `MoveTo` still releases the rate accepted
    // earlier.
    if (RequestRate(kind, numerator, denominator)) hasRate_ = true;
}

bool DisplayRequests::StartPairs() {
    // Once the driver has accepted, no further request is sent until `MoveTo` clears the flag.
    hasPairs_ = hasPairs_ || SwitchPairs(DisplayStreamEscape::kStart);
    return hasPairs_;
}

bool DisplayRequests::RequestRate(uint32_t kind, uint32_t numerator, uint32_t denominator) {
    const DisplayRateEscape request{
        .display = display_, .kind = kind, .numerator = numerator, .denominator = denominator};
    const auto answer = Ask<DisplayRateAnswer>(device_, request.kCode, request);
    return answer && answer->result == 0;
}

bool DisplayRequests::SwitchPairs(uint32_t action) {
    const DisplayStreamEscape request{.display = display_, .action = action};
    // An answer of any content counts as success, whereas `RequestRate` also needs a result of 0.
    return Ask<DisplayStreamAnswer>(device_, request.kCode, request).has_value();
}

}  // namespace mmd
