#include "frontend/d3d11/processor_view.h"

#include "frontend/d3d11/processor_enumerator.h"

namespace mmd {

DxxVideoSurface* ProcessorView::FindPictures(const Ticket* place) {
    auto* const resource = FindAt<DxxVideoSurface>(place);
    return resource && !IsDecoderInput(resource->GetFormat()) ? resource : nullptr;
}

int64_t ProcessorView::FrameTimeOf(const Ticket* enumerator) {
    const auto* const found = FindAt<ProcessorEnumerator>(enumerator);
    return found ? found->FrameTime() : 0;
}

}  // namespace mmd
