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

/// Both kernels declare the newer picture before the older one, and `after` before `before`.
void AddPictures(KernelLaunch& launch, const PictureBetween& step, compute::ChannelOrder vectorOrder,
                 compute::ChannelType vectorType) {
    using enum compute::ChannelOrder;
    constexpr auto kSamples = compute::ChannelType::UnormInt8;
    for (const size_t plane : {0u, 1u})
        for (VideoSurface* const picture : {&step.newer, &step.older})
            launch.Image(*FindPlane(*picture, plane), plane == 0 ? R : RG, kSamples);
    for (const HwSurface* const field :
         {&step.moved.forward, &step.moved.backward, &step.after, &step.before})
        launch.Image(*field, vectorOrder, vectorType);
    launch.Image(step.still, R, kSamples);
}

uint32_t ToPercent(uint32_t tuned) {
    return static_cast<uint32_t>(std::clamp(static_cast<int32_t>(tuned), 0, 100));
}

/// In larger pictures, the same motion has longer vectors and hides more pixels: from 1280 to 1920 pixels,
/// the limits grow from 200 to 256, and from 24 to 32. The strength changes the latter by up to 5.
MotionLimits FindMotionLimits(uint32_t pictureWidth, uint32_t strength) {
    const auto width = static_cast<int32_t>(std::clamp(pictureWidth, 1280u, 1920u));
    return {.longVector = 200 + (width - 1280) * 56 / 640,
            .hidden = 24 + (8 * width - 10240) / 640 + (50 - static_cast<int32_t>(strength)) * 10 / 100};
}

uint32_t CountVectorsAcross(const HwSurface& field) { return field.GetWidthInFormat(HwFormat::R32); }

/// Returns the picture's size over that of all its blocks: below 1 if the last blocks reach past the picture.
std::array<float, 2> ScaleOfBlocks(const HwSurface& luma, const HwSurface& field, uint32_t block) {
    const auto scale = [block](uint32_t size, uint32_t blocks) {
        return static_cast<float>(size) / static_cast<float>(blocks * block);
    };
    return {scale(luma.GetWidthInFormat(HwFormat::R8), CountVectorsAcross(field)),
            scale(luma.height, field.height)};
}

}  // namespace mmd
