#include "videoproc/features/enhance/fields/field_window.h"

#include "videoproc/blit/blit_params.h"

namespace mmd {
namespace {

/// The first field of a picture in time, or the second one.
SurfaceView* FindField(const BlitParams& params, size_t picture, bool isSecond) {
    if (picture >= params.pictures.size()) return nullptr;
    const BlitSample& sample = params.pictures[picture];
    if (!sample.surface || !sample.format.IsInterlaced()) return nullptr;
    const bool isOdd = sample.format.StartsEven() == isSecond;
    return sample.surface->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
}

}  // namespace

FieldWindow FindFields(const BlitParams& params) {
    FieldWindow window{.isOdd = params.showsOddField};
    const size_t present = params.Current().format.StartsEven() == params.showsOddField;
    for (size_t i = 0; i < window.fields.size(); ++i) {
        const size_t field = 2 * (params.current + 1) + present + i;  // the picture before the first is 0
        if (field >= 4) window.fields[i] = FindField(params, field / 2 - 2, field % 2 != 0);
    }
    return window;
}

}  // namespace mmd
