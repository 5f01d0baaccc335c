#include "videoproc/features/frc/video_filter.h"

#include "videoproc/scaling/surface_blit.h"

namespace mmd {

bool VideoFilter::IsNewInputPhase(Cadence cadence, uint32_t phase) {
    if (cadence == Cadence::FiveForTwo) return phase != 2 && phase != 3 && phase != 5;
    return cadence != Cadence::TwoForOne || phase != 2;
}

bool VideoFilter::IsPhaseSupported(Cadence cadence, uint32_t phase) {
    const uint32_t last = cadence == Cadence::FiveForTwo ? 5 : cadence == Cadence::TwoForOne ? 2 : 0;
    return phase >= 1 && phase <= last;
}

Status VideoFilter::CopyToOutput(const FilterRequest& request, VideoSurface& picture) {
    return BlitSurface(request.output, picture, request.area, request.area);
}

}  // namespace mmd
