#pragma once

#include <array>
#include <limits>

#include "services/fixed_list.h"

namespace mmd {

/// Columns and rows.
using PictureSize = std::array<float, 2>;

constexpr float kRoundingOfEdges = 1.0f / 64;

/// How pictures of a kind get smaller, old size by new size. Programs that only halve well do so last, and
/// the first step does all that isn't a half. Others halve first.
struct DownscaleRule {
    float most;       ///< that is left to whoever shows the picture
    float until;      ///< the same once there are any steps
    float times = 1;  ///< the wanted size in the end; 2 for programs that only halve well
    float reach = 2;  ///< the most that a single step does well; more than 2 for four taps with weights
    float least = 0;  ///< shorter sides come along when the other one gets smaller

    static constexpr float kAlways = std::numeric_limits<float>::infinity();
};

namespace downscale_rules {

/// Eight taps do any step well, also the last one. Two miss some pixels unless they halve, so they get exact
/// halves last. Packed pictures lose half of their lines of chroma on the way, which is seen far less than
/// luma that two taps have blurred.
inline constexpr DownscaleRule kEightTaps{2.2f, 2.2f}, kToTheEnd{1.05f, 1, 1, 2.2f},
    kBeforeLight{2.02f, 1, 2}, kColors{2.02f, 2.02f}, kFourTaps{1.3f, 1, 2, 2.7f};
/// For programs that read a picture in a single place for each new pixel. That is even up to 1.15, and where
/// it lies in the middle of four. Texts also have nothing else for the first step. A step more isn't worth
/// its price for films, which have hardly any lines so thin, nor where GPUs draw.
inline constexpr DownscaleRule kOnePlace{1.15f, 1, 2}, kTexts{1.15f, 1, 2, 1.15f}, kFewSteps{1.3f, 1, 2};

}  // namespace downscale_rules

/// As many as the largest picture needs.
using DownscalePlan = FixedList<PictureSize, 16>;

/// The sizes of the pictures that have to be made of one before programs see all of it. A side that keeps its
/// length keeps its pixels. So many of them share their chroma.
DownscalePlan PlanDownscale(PictureSize size, const PictureSize& wanted, const DownscaleRule& rule,
                            float sharing = 1);

}  // namespace mmd
