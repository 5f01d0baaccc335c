#include "videoproc/features/enhance/fields/field_window.h"

#include "videoproc/features/blit_params.h"

namespace mmd {
namespace {

/// Returns a field by its number in time: the first picture has 0 and 1. Null if there is none. If pictures
/// differ in which field comes first, the present one's order holds: every second field has the same lines.
SurfaceView* FindField(const BlitParams& params, int number) {
    const auto picture = static_cast<size_t>(number / 2);
    if (number < 0 || picture >= params.pictures.size()) return nullptr;
    const BlitSample& sample = params.pictures[picture];
    if (!sample.surface || !sample.format.IsInterlaced()) return nullptr;
    const bool isSecond = number % 2 != 0, isOdd = params.Current().format.StartsEven() == isSecond;
    return sample.surface->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
}

}  // namespace

/// Collects the two fields before and after the one that is shown.
FieldWindow FindFields(const BlitParams& params) {
    FieldWindow window{.isOdd = params.showsOddField};
    const bool showsSecond = params.Current().format.StartsEven() == params.showsOddField;
    const int present = 2 * static_cast<int>(params.current) + (showsSecond ? 1 : 0);
    for (int distance = -2; distance <= 2; ++distance)
        window.At(distance) = FindField(params, present + distance);
    // At the beginning and after a seek there are no earlier fields. Later ones with the same lines replace
    // them, which is right where nothing moves: the window has the fields {2, 1, 0, 3, none} instead of
    // {none, none, 0, 1, 2}. Field 3 replaces 1, as the same field on both sides would hide all motion.
    SurfaceView* const third = FindField(params, present + 3);
    window.isFirst = !window.At(-1);
    if (window.isFirst && window.At(1) && window.At(2) && third)
        window.fields = {window.At(2), window.At(1), window.At(0), third, nullptr};
    else if (!window.At(-2))
        window.At(-2) = window.At(2);
    return window;
}

}  // namespace mmd
