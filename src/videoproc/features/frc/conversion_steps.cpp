#include "videoproc/features/frc/conversion_steps.h"

#include <algorithm>

#include "services/bytes.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

/// Blurs a luma plane. Static parts are found by comparing blurred pictures.
Status BlurLuma(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source) {
    constexpr uint32_t kColumns = 64, kRows = 4;  // of a group; each work item takes four pixels
    const uint32_t words = source.GetWidthInFormat(HwFormat::R32);
    // The newer kernel's groups overlap by a word on each side.
    const uint32_t covered = kernel == KernelName::NewerBlur ? kColumns - 2 : kColumns;
    return KernelLaunch(device, kernel)
        .Buffer(source)
        .Buffer(target)
        .Set(/*outputOffset=*/0u, words, source.height, target.GetPitchInFormat(HwFormat::R32),
             source.GetPitchInFormat(HwFormat::R32), /*factor=*/1.0f)
        .Run({DivideUp(words, covered) * kColumns, AlignUp(source.height, kRows), 1}, {kColumns, kRows, 1});
}

/// Adds the images in the order in which both interpolating kernels declare them. The older kernel reads a
/// vector as two components, the newer one as a single value: hence `vectorOrder` and `vectorType`.
void AddPictures(KernelLaunch& launch, const PictureBetween& step, compute::ChannelOrder vectorOrder,
                 compute::ChannelType vectorType) {
    using enum ComputeChannelOrder;
    constexpr auto kSamples = compute::ChannelType::UnormInt8;
    for (const size_t plane : {0u, 1u})
        for (VideoSurface* const picture : {&step.newer, &step.older})
            launch.Image(*FindPlane(*picture, plane), plane == 0 ? R : RG, kSamples);
    for (const HwSurface* const field :
         {&step.moved.toOlder, &step.moved.toNewer, &step.vectorsAfter, &step.vectorsBefore})
        launch.Image(*field, vectorOrder, vectorType);
    launch.Image(step.still, R, kSamples);
}

uint32_t ToPercent(uint32_t tuned) {
    return static_cast<uint32_t>(std::clamp(static_cast<int32_t>(tuned), 0, 100));
}

/// The limits grow with the picture, as the same motion then has longer vectors and hides more pixels.
MotionLimits FindMotionLimits(uint32_t pictureWidth, uint32_t fallbackStrength) {
    constexpr int32_t kNarrow = 1280, kWide = 1920, kRange = kWide - kNarrow;
    const int32_t wider = std::clamp(static_cast<int32_t>(pictureWidth), kNarrow, kWide) - kNarrow;
    const int32_t adjustment = (50 - static_cast<int32_t>(fallbackStrength)) / 10;  // -5 to 5
    return {.longVector = 200 + 56 * wider / kRange,                                // 200 to 256
            .hidden = 24 + 8 * wider / kRange + adjustment};  // 24 to 32, without the adjustment
}

uint32_t CountVectorsAcross(const HwSurface& field) { return field.GetWidthInFormat(HwFormat::R32); }

/// Returns the picture's size over that of all its blocks: below 1 if the last blocks reach past the picture.
/// Kernels need the factors to find the vector for a position in the picture.
std::array<float, 2> ScaleOfBlocks(const HwSurface& luma, const HwSurface& field, uint32_t block) {
    const auto scale = [block](uint32_t size, uint32_t blocks) {
        return static_cast<float>(size) / static_cast<float>(blocks * block);
    };
    return {scale(luma.GetWidthInFormat(HwFormat::R8), CountVectorsAcross(field)),
            scale(luma.height, field.height)};
}

}  // namespace mmd
