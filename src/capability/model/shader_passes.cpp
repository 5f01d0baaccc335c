#include "capability/model/shader_passes.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace mmd {
namespace {

/// What was measured of a shader or kernel. Others count as `kUsualShader` or `kUsualKernel`.
struct ShaderMetrics {
    uint32_t kind;     ///< see `ShaderKind`
    uint64_t classes;  ///< on GPUs of these capability classes
    double aluOps;     ///< per pixel or work item, as the next two
    double textureOps;
    double registers;
};
constexpr uint32_t kOutputKind = 21;
constexpr ShaderMetrics kMetrics[] = {
    {3, ~uint64_t{0}, 82, 10, 36},
    {9, NumberSet({53}), 173, 14, 46},
    {kOutputKind, ~uint64_t{0}, 6, 2, 6},
    {22, NumberSet({57}), 648, 20, 102},
    {32, NumberSet({53, 54, 56, 58, 59}), 86, 7, 36},
    {41, NumberSet({53, 54}), 60, 7, 29},
    {41, NumberSet({50, 51}), 66, 7, 30},
    {41, NumberSet({56, 58, 59}), 59, 7, 29},
    {73, NumberSet({50, 51, 53, 54}), 1596, 444, 55},
    {73, NumberSet({56, 58, 59}), 1517, 443, 111},
    {96, NumberSet({50, 51, 53}), 7509, 297, 178},
    {96, NumberSet({56, 59}), 5050, 253, 124},
    {97, NumberSet({56, 59}), 3687, 257, 110},
    {105, NumberSet({53, 54}), 111, 9, 12},
    {260, NumberSet({56, 59}), 746, 93, 24},
    {260, NumberSet({58}), 756, 93, 24},
    {260, NumberSet({54}), 782, 93, 24},
    {260, NumberSet({50, 51}), 786, 93, 24},
};
constexpr ShaderMetrics kUsualShader{0, 0, 80, 8, 30};
constexpr ShaderMetrics kUsualKernel{0, 0, 200, 16, 32};

/// The parts of the GPU's speed and memory bandwidth that a shader reaches. 1 for those that aren't listed.
struct ShaderEfficiency {
    uint32_t kind;
    uint32_t capabilityClass;
    double alu;
    double memory = 0.3;
};
constexpr ShaderEfficiency kEfficiencies[] = {
    {3, 50, 0.1574},    {3, 56, 0.15284},   {9, 53, 0.49173, 0.51402}, {22, 57, 0.76954, 0.30507},
    {32, 53, 0.86476},  {32, 54, 0.23969},  {32, 56, 0.19204},         {32, 58, 0.21545},
    {105, 53, 0.16892}, {105, 54, 0.17695},
};

/// Planes of the same kind that a shader reads or writes.
struct Plane {
    double width;
    double height;
    double bytesPerPixel;
    uint32_t count;
};
/// How much a shader or kernel reads, writes and computes. For others, `AddUsualWork` estimates it.
struct ShaderWork {
    uint32_t kind;               ///< see `ShaderKind`
    double picture;              ///< for a stream with so many pixels; 0: for all streams
    std::array<double, 2> size;  ///< width and height of what a shader draws, or the work groups of a kernel
    double groupSize;            ///< work items in a group; 0 for shaders
    std::array<Plane, 6> planes;
};
constexpr double kAnyPicture = 0;
// The planes of single shaders and kernels, for the table below.
constexpr std::array<Plane, 6> kPlanes40 = {
    {{1920, 1088, 1, 1}, {960, 544, 2, 1}, {128, 2, 16, 1}, {2560, 1440, 4, 1}}};
constexpr std::array<Plane, 6> kPlanes99 = {{{480, 544, 1, 5},
                                             {480, 1088, 1, 1},
                                             {557060, 1, 4, 1},
                                             {69632, 1, 4, 1},
                                             {512, 544, 4, 2},
                                             {32, 1, 4, 1}}};
constexpr std::array<Plane, 6> kPlanes272 = {
    {{960, 544, 2, 1}, {1920, 1088, 1, 1}, {256, 1, 4, 2}, {56, 1, 4, 1}, {2560, 1440, 4, 1}}};
// 147 and 191 have no size, so they only take memory bandwidth, and no time.
constexpr ShaderWork kWork[] = {
    {3, kHdPixels, {480, 270}, 0, {{{480, 272, 4, 3}, {480, 272, 2, 5}}}},
    {6, kHdPixels, {240, 136}, 0, {{{256, 768, 4, 1}, {256, 192, 1, 1}}}},
    {9, kSdPixels, {88, 238}, 0, {{{180, 240, 1, 3}, {128, 512, 4, 2}}}},
    {kOutputKind, kHdPixels, {480, 272}, 0, {{{960, 544, 2, 1}, {480, 272, 2, 1}}}},
    {22, kHdPixels, {480, 540}, 0, {{{480, 544, 4, 2}, {480, 544, 1, 2}}}},
    {32, kSdPixels, {213, 480}, 0, {{{213, 480, 1, 3}}}},
    {39, kAnyPicture, {2560, 1440}, 0, {{{2560, 1440, 1, 1}, {1280, 720, 2, 1}, {2560, 1440, 4, 1}}}},
    {40, kAnyPicture, {2560, 1440}, 0, kPlanes40},
    {41, kHdPixels, {960, 544}, 0, {{{1920, 1088, 1, 1}, {128, 2, 16, 1}, {960, 544, 1, 1}}}},
    {45, kAnyPicture, {1024, 1}, 0, {{{1024, 1, 4, 1}}}},
    {77, kHdPixels, {1920, 1080}, 0, {{{1920, 1088, 1, 8}, {128, 1, 16, 1}}}},
    {99, kHdPixels, {60, 68}, 8 * 8, kPlanes99},
    {105, kHdPixels, {15, 16}, 32 * 8, {{{480, 1088, 1, 2}, {1024, 1, 4, 2}}}},
    {147, kAnyPicture, {0, 0}, 0, {{{2560, 1600, 4, 1}}}},
    {191, kAnyPicture, {0, 0}, 0, {{{1920, 1080, 1, 1}, {960, 540, 2, 1}, {2560, 1600, 4, 1}}}},
    {260, kSdPixels, {14, 8}, 8 * 8 * 4, {{{216, 480, 1, 2}, {54, 30, 4, 2}, {108, 60, 4, 2}}}},
    {272, kAnyPicture, {10, 720}, 32 * 2, kPlanes272},
};

/// What was measured of the shader on this class, or the usual values.
const ShaderMetrics& MetricsOf(const ShaderKind& kind, uint32_t capabilityClass) {
    const auto known = std::ranges::find_if(kMetrics, [&](const ShaderMetrics& each) {
        return each.kind == kind.kind && Has(each.classes, capabilityClass);
    });
    if (known != std::end(kMetrics)) return *known;
    return kind.isKernel ? kUsualKernel : kUsualShader;
}

/// Adds the measured work, in proportion to the size of the stream.
void AddKnownWork(const ShaderWork& work, double pixels, ModelPass& pass) {
    const double scale = work.picture != kAnyPicture ? pixels / work.picture : 1;
    for (const Plane& plane : work.planes) {
        pass.traffic.Add(ModelExtent::Method::Pixels,
                         plane.width * plane.height * plane.bytesPerPixel * plane.count * scale);
    }
    const double size = work.size[0] * work.size[1] * scale;
    if (pass.isKernel) {
        pass.groups = size;
        pass.groupSize = work.groupSize;
    } else {
        pass.target.Add(ModelExtent::Method::Pixels, size);
    }
}

/// Adds an estimate: a quarter of the picture, since most shaders work on fields or downscaled copies, and a
/// byte of each plane for each of these pixels.
void AddUsualWork(double pixels, uint32_t planes, ModelPass& pass) {
    constexpr double kPartOfPicture = 0.25, kGroupSize = 256;
    const double size = pixels * kPartOfPicture;
    pass.traffic.Add(ModelExtent::Method::Pixels, size * planes);
    if (pass.isKernel) {
        pass.groups = size / kGroupSize;
        pass.groupSize = kGroupSize;
    } else {
        pass.target.Add(ModelExtent::Method::Pixels, size);
    }
}

ModelPass MakePassOf(const ShaderMetrics& metrics) {
    return {.aluOps = metrics.aluOps, .textureOps = metrics.textureOps, .registers = metrics.registers};
}

}  // namespace

/// The shaders and kernels that a feature (a `ModelFeature::id`) may use on GPUs of this class.
std::vector<const ShaderKind*> ShadersOf(uint32_t feature, uint32_t capabilityClass) {
    const uint32_t shaderClass = capabilityClass == 59 ? 56 : capabilityClass;  // they have the same shaders
    std::vector<const ShaderKind*> kinds;
    for (const ShaderGroup& group : kShaderGroups) {
        if (!Has(group.features, feature) || !Has(group.classes, shaderClass)) continue;
        for (const ShaderKind& kind : group.kinds) kinds.push_back(&kind);
    }
    std::ranges::sort(kinds, {}, &ShaderKind::kind);  // simple ones have lower numbers than expensive ones
    return kinds;
}

/// Estimates the cost of running a shader or kernel for a picture with so many pixels.
ModelPass MakePass(const ShaderKind& kind, uint32_t capabilityClass, double pixels, bool isBest) {
    ModelPass pass = MakePassOf(MetricsOf(kind, capabilityClass));
    pass.isKernel = kind.isKernel;
    const auto efficiency = std::ranges::find_if(kEfficiencies, [&](const ShaderEfficiency& each) {
        return each.kind == kind.kind && each.capabilityClass == capabilityClass;
    });
    if (efficiency != std::end(kEfficiencies)) {
        pass.aluEfficiency = efficiency->alu;
        pass.memoryEfficiency = efficiency->memory;
    }
    const auto work = std::ranges::find(kWork, kind.kind, &ShaderWork::kind);
    if (work != std::end(kWork)) {
        AddKnownWork(*work, pixels, pass);
    } else {
        AddUsualWork(pixels, isBest ? kind.mostPlanes : kind.planes, pass);
    }
    return pass;
}

/// Estimates the cost of copying the finished picture to the largest display.
ModelPass MakeOutputPass() {
    constexpr double kBytesPerPixel = 4, kReadAndWritten = 2;
    ModelPass pass = MakePassOf(*std::ranges::find(kMetrics, kOutputKind, &ShaderMetrics::kind));
    pass.traffic.Add(ModelExtent::Method::OfLargestDisplay, kBytesPerPixel * kReadAndWritten);
    pass.target.Add(ModelExtent::Method::OfLargestDisplay, 1);
    return pass;
}

}  // namespace mmd
