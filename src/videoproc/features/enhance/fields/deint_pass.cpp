#include "videoproc/features/enhance/fields/deint_pass.h"

#include <bit>
#include <cmath>

#include "kernels/library/kernel_library.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"

// All programs exist as kernels and as shaders, with other arguments for the same planes and rectangles.

namespace mmd {
namespace {

/// The forms in which a `DeintProgram` exists.
struct DeintRow {
    KernelName kernel;
    const ShaderPass& toFields;  ///< writes both fields of a frame
    const ShaderPass& toFrame;   ///< writes a whole frame
    ComputeChannelOrder order;   ///< of the kernel's planes on newer GPUs
};

/// The forms of each `DeintProgram`, in the order of that enumeration.
constexpr DeintRow kDeintRows[] = {
    {KernelName::DeintBob, passes::kBob, passes::kBobToFrame, ComputeChannelOrder::R},
    {KernelName::DeintPrevious, passes::kDeintPrevious, passes::kDeintPreviousToFrame,
     ComputeChannelOrder::R},
    {KernelName::DeintMotion, passes::kDeintMotion, passes::kDeintMotionToFrame, ComputeChannelOrder::R},
    {KernelName::DeintMotionChroma, passes::kDeintMotionChroma, passes::kDeintMotionChromaToFrame,
     ComputeChannelOrder::RG},
    {KernelName::DeintEdges, passes::kDeintEdges, passes::kDeintEdgesToFrame, ComputeChannelOrder::R},
    {KernelName::UpdateMotionMap, passes::kUpdateMotion, passes::kUpdateFrameMotion,
     ComputeChannelOrder::RGBA},
};

const DeintRow& DeintRowOf(DeintProgram program) { return kDeintRows[static_cast<size_t>(program)]; }

/// Whether all planes are there that the program reads and writes.
bool IsComplete(DeintProgram program, const DeintPlanes& planes) {
    const bool hasTarget =
        program == DeintProgram::UpdateMotion || planes.frame || (planes.missing && planes.own);
    const bool hasMaps = planes.newMap && (planes.frame || (planes.maps[0] && planes.maps[1]));
    return planes.present && hasTarget && (program == DeintProgram::Bob || planes.previous) &&
           (!UsesMotionMaps(program) || (planes.next && hasMaps));
}

/// The channels of planes for kernels: four bytes on older GPUs; on newer ones a byte of luma, or U and V.
/// Only programs without maps run on both luma and chroma; the others have versions for each.
ComputeChannelOrder ChooseOrder(const GpuDevice& device, DeintProgram program, const HwSurface& plane) {
    const ComputeChannelOrder order = DeintRowOf(program).order;
    if (VariantOf(device) < GpuVariant::Gpu143a) return ComputeChannelOrder::RGBA;  // an older GPU
    if (order != ComputeChannelOrder::R || UsesMotionMaps(program)) return order;
    return plane.owner->GetPlaneResource(0) == &plane ? order : ComputeChannelOrder::RG;
}

/// What the constants of the shaders are made from.
struct DeintFactors {
    float width;  ///< of a line, in words of four bytes
    float lines;  ///< of the field
    float isOdd;  ///< 1 for the field with the odd lines, else 0

    /// The step, in texture coordinates, to the field's next line across a missing one: up if negative.
    float AcrossMissing() const { return (1 - 2 * isOdd) / lines; }
};

/// A constant for shaders that do four pixels at once.
constexpr std::array<float, 4> SameFour(float value) { return {value, value, value, value}; }

/// The steps, in texture coordinates, by which shaders that write both fields find the pixels to compare.
std::array<float, 4> StepsOf(DeintProgram program, const DeintFactors& f) {
    using enum DeintProgram;
    const float across = f.AcrossMissing();
    if (program == Bob || program == Previous || program == Motion) return {0, across, 0, 0};
    const float twoLines = program == MotionChroma ? 2 / f.lines : 2 * across;  // for chroma, always down
    return {/*left=*/-1 / f.width, across, /*awayFromMissing=*/-across, twoLines};
}

/// The shader constants that tell which differences of luma are motion: their limits, in each shader's order.
/// Shaders that write a whole frame also get the distance to the other line, and the parity.
ConstantList MotionConstants(DeintProgram program, const DeintFactors& f, bool intoFrame) {
    using enum DeintProgram;
    constexpr float kLevel = 1.0f / 255, kUnit = kLevel / 64;
    // 10, 40 and 1 / 64 of `kLevel`, rounded.
    constexpr float kLow = 0.0392157f, kHigh = 0.156863f, kSmallUnit = 0.0000612745f;
    if (program == Bob || (program == Previous && !intoFrame)) return {};
    if (program == Previous) return FloatConstants({{f.AcrossMissing(), f.isOdd, 0, 0}});
    const auto half = SameFour(0.5f), low = SameFour(kLow), high = SameFour(kHigh),
               unit = SameFour(kSmallUnit);
    ConstantList constants = FloatConstants({half, low, high, unit});
    if (program == Motion)
        constants = FloatConstants({SameFour(144 * kLevel),
                                    SameFour(16 * kLevel),
                                    SameFour(32 * kLevel),
                                    {kUnit, kUnit, kUnit, 2 * kUnit}});
    if (program == Edges) {
        std::array<float, 4> steps{1 / f.width};
        if (intoFrame) steps = {1 / f.width, f.AcrossMissing(), -f.AcrossMissing(), 2 * f.AcrossMissing()};
        constants = FloatConstants({steps, half, low, high, unit});
    }
    if (intoFrame)
        constants.push_back({static_cast<uint32_t>(constants.size()),
                             std::bit_cast<std::array<uint32_t, 4>>(
                                 std::array<float, 4>{f.AcrossMissing() / 2, f.isOdd, 0, 0})});
    return constants;
}

/// Draws the program. The targets and images of each shader are in its own order.
Status DrawDeint(GpuDevice& device, DeintProgram program, const DeintPlanes& planes, const FieldArea& area,
                 bool isOdd) {
    using enum DeintProgram;
    const bool intoFrame = planes.frame != nullptr;
    const auto& [left, top, right, bottom] = area.from;
    const auto& [x, y] = area.to;
    PassWork work{.to = {x, y, x + right - left, y + bottom - top}, .from = area.from};
    if (intoFrame) work.to = {x, 2 * y, x + right - left, 2 * (y + bottom - top)};

    // What the shader reads.
    const HwSurface& present = *planes.present;
    if (program == Bob) {
        work.images = {&present};
        if (intoFrame) {  // aligns the field's lines with their copies in the frame
            work.from.top += FrameStart(isOdd);
            work.from.bottom += FrameStart(isOdd);
        }
    } else if (program == Previous) {
        work.images = {planes.previous, &present};
    } else if (program == UpdateMotion) {
        work.images = {intoFrame ? planes.newMap : planes.maps[0], planes.previous, planes.next};
    } else if (intoFrame) {
        work.images = {planes.newMap, &present, planes.previous, planes.next};
    } else {
        work.images = {planes.maps[0], planes.maps[1], &present, planes.previous, planes.next};
    }

    // What the shader writes.
    if (program == UpdateMotion) {
        work.targets = {planes.newMap};
        // An element of the map may have more bytes than one of the field.
        const float ratio =
            static_cast<float>(planes.newMap->bytesPerElement) / static_cast<float>(present.bytesPerElement);
        work.to.left /= ratio;
        work.to.right = std::ceil(work.to.right / ratio);
    } else if (intoFrame) {
        work.targets = {planes.frame};
        if (UsesMotionMaps(program)) work.targets = {planes.frame, planes.newMap};
    } else {
        work.targets = {planes.missing, planes.own};
        if (UsesMotionMaps(program)) work.targets = {planes.missing, planes.own, planes.newMap};
    }

    // Texture coordinates are relative to the lines that are worked on, so all images have to end with these.
    // Their widths stay (0). If the target is a whole frame, so is its map, the first image.
    const auto lines = static_cast<uint32_t>(bottom);
    for (size_t i = 0; i < work.images.size(); ++i)
        work.sizes.push_back({0, intoFrame && UsesMotionMaps(program) && i == 0 ? 2 * lines : lines});
    const DeintFactors factors{static_cast<float>(present.GetWidthInFormat(HwFormat::R8G8B8A8)), bottom,
                               isOdd ? 1.0f : 0.0f};
    const ConstantList constants = MotionConstants(program, factors, intoFrame);
    work.constants = constants;
    if (!intoFrame) work.step = StepsOf(program, factors);
    const DeintRow& row = DeintRowOf(program);
    return RunPass(device, intoFrame ? row.toFrame : row.toFields, work);
}

}  // namespace

bool HasDeintProgram(GpuDevice& device, DeintProgram program, bool intoFrame) {
    const DeintRow& row = DeintRowOf(program);
    if (UsesKernels(device)) return !intoFrame && KernelsOf(device).Find(row.kernel);
    return device.Get<ShaderLibrary>().HasProgram((intoFrame ? row.toFrame : row.toFields).shader);
}

/// Runs a kernel, whose arguments `programs/kernels/fields.h` lists. It can't write to `planes.frame`.
Status RunDeintKernel(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                      const FieldArea& area, bool isOdd) {
    using enum DeintProgram;
    if (planes.frame || !IsComplete(program, planes)) return Status::Failed;
    const DeintRow& row = DeintRowOf(program);
    const ComputeChannelOrder order = ChooseOrder(device, program, *planes.present);
    KernelLaunch launch(device, row.kernel);
    const auto image = [&](const HwSurface& plane) {
        launch.Image(plane, order, compute::ChannelType::UnormInt8);
    };
    if (program != Bob) image(*planes.previous);
    image(*planes.present);
    if (UsesMotionMaps(program)) {
        image(*planes.next);
        // Kernels want the last field's map first; the other one belongs to the same lines as the new one.
        image(*planes.maps[1]);
        image(*planes.maps[0]);
        image(*planes.newMap);
    }
    if (program != UpdateMotion) image(*planes.missing);

    // Kernels count bytes across. An item does as many as an element has, and four where it follows edges.
    const auto bytes = [&](float elements) {
        return static_cast<int32_t>(elements) * static_cast<int32_t>(planes.present->bytesPerElement);
    };
    const int32_t width = bytes(area.from.right - area.from.left);
    const auto lines = static_cast<int32_t>(area.from.bottom - area.from.top);
    if (width <= 0 || lines <= 0) return Status::Ok;
    const uint32_t step = program == Edges || order == ComputeChannelOrder::RGBA ? 4
                          : order == ComputeChannelOrder::RG                     ? 2
                                                                                 : 1;
    const auto items = static_cast<uint32_t>(DivideUp(static_cast<uint32_t>(width), step));
    // The rectangle. Programs without maps count items across, others bytes. The height is the frame's.
    launch.Set(std::array{bytes(area.from.left), static_cast<int32_t>(area.from.top),
                          UsesMotionMaps(program) ? width : static_cast<int32_t>(items), 2 * lines});
    const auto left = static_cast<float>(bytes(area.to.x));
    // Lines of a field in a frame alternate with those of the other. A field with its own surface is `Frame`.
    const bool liesInFrame = planes.present->role != PlaneRole::Frame;
    if (program == Previous) launch.Set(left, area.to.y);  // others take it last, or not at all
    launch.Set(uint32_t{isOdd}, uint32_t{liesInFrame}, /*nextLine=*/liesInFrame ? 2u : 1u);
    if (program != Previous && program != UpdateMotion) launch.Set(left, area.to.y);

    constexpr uint32_t kGroup = 8;
    return launch.Run(items, static_cast<uint32_t>(lines), kGroup);
}

Status DrawDeintProgram(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                        const FieldArea& area, bool isOdd) {
    return IsComplete(program, planes) ? DrawDeint(device, program, planes, area, isOdd) : Status::Failed;
}

Status RunDeintProgram(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                       const FieldArea& area, bool isOdd) {
    return (UsesKernels(device) ? RunDeintKernel : DrawDeintProgram)(device, program, planes, area, isOdd);
}

}  // namespace mmd
