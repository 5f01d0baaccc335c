/*
 * Filters motion vectors on the GPU and leaves the result in the caller's surface, using one
 * compute pass into scratch memory and a second that copies it back.
 */
#include "videoproc/features/enhance/post_warp_filter.h"

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "services/bytes.h"
#include "videoproc/common/kept_surface.h"
#include "videoproc/passes/compute_pass.h"

namespace mmd {

Status PostWarpFilter::Run(VideoSurface& vectors, uint32_t across, uint32_t down) {
    const PerfScope section(device_, perf_section::kPostWarp);
    const Status status = KeepSurface(device_, scratch_, vectors, vectors.GetFormat(), HeapType::Dynamic);
    if (status != Status::Ok) return status;
    const auto run = [&](Shader shader, const HwSurface& target, const HwSurface& source) {
        // Group counts round up so that the edges are covered: 120 by 67 blocks take 8 by 17
        // groups.
        constexpr std::array<uint16_t, 2> kThreads{16, 4};
        return ComputePass(device_, shader, pass_tag::kWarp)
            .Constants({{2, {across}}, {3, {down}}})
            .Writes(target)
            .Reads(source)
            .Run({static_cast<uint32_t>(DivideUp(across, kThreads[0])),
                  static_cast<uint32_t>(DivideUp(down, kThreads[1]))},
                 kThreads);
    };
    const HwSurface &own = *vectors.MainPlane(), &scratch = *scratch_->MainPlane();
    // Vectors are judged by their neighbours, so these must stay unfiltered until the pass ends.
    const Status filtered = run(Shader::FilterVectors, scratch, own);
    return filtered == Status::Ok ? run(Shader::CopyVectors, own, scratch) : filtered;
}

}  // namespace mmd
