#include "gpu/plane_rules.h"

#include <cstddef>
#include <iterator>

namespace mmd {
namespace {

// The last dwords of buffers' descriptors contain the GPU's codes for the order of components and the format.
// Each set of rules is named after the first family that it is for.
constexpr PlaneRules kRules110{.writable = {.lastWord = 0x27FAC, .countsStrides = true},
                               .tellsElementSize = true,
                               .constants = {.lastWord = 0x74FAC, .countsStrides = true},
                               .vertexConstants = {.lastWord = 0x74FAC, .countsStrides = true},
                               .threadMemoryLastWord = 0xEA7FAC,
                               .verticesLastWord = 0xFAC,
                               .syncControl = 0x6807FC0,
                               .syncDword = 3};

constexpr PlaneRules Rules130(JpegSet jpeg) {
    return {.writable = {.lastWord = 0x27FAC},
            .tellsElementSize = true,
            .constants = {.lastWord = 0x74FAC},
            .vertexConstants = {.lastWord = 0x74FAC},
            .threadMemoryLastWord = 0xEA7FAC,
            .verticesLastWord = 0x8FAC,
            .syncControl = 0x6847FC0,
            .syncDword = 3,
            .jpeg = jpeg};
}

constexpr PlaneRules Rules141(JpegSet jpeg, bool newEngines) {
    return {.descriptors = DescriptorSet::From141,
            .writable = {.lastWord = 0x27FAC},
            .constants = {.lastWord = 0x74FAC},
            .vertexConstants = {.lastWord = 0x74FAC},
            .threadMemoryLastWord = 0xE27FAC,
            .verticesLastWord = 0x8FAC,
            .syncControl = 0x7EC4FFF8,
            .syncDword = 7,
            .jpeg = jpeg,
            .newEngines = newEngines};
}

constexpr PlaneRules kRules143{.descriptors = DescriptorSet::From143,
                               .writable = {.lastWord = 0x21016FAC, .countsStrides = true},
                               .constants = {.lastWord = 0x2104BFAC, .countsStrides = true},
                               .vertexConstants = {.lastWord = 0x2104BFAC},  // only their length is in bytes
                               .threadMemoryLastWord = 0x21E16FAC,
                               .verticesLastWord = 0x1001FAC,
                               .syncControl = 0x7EC4FFF8,
                               .syncDword = 8,
                               .jpeg = JpegSet::From142b,
                               .newEngines = true};

/// The rules of each GPU variant, in the order of `GpuVariant`.
constexpr PlaneRules kPlaneRules[] = {
    // 110a, 110b, 110c, 120a, 120b, 125a, 125b
    kRules110, kRules110, kRules110, kRules110, kRules110, kRules110, kRules110,
    // 130a, 130b, 130c
    Rules130(JpegSet::From130), Rules130(JpegSet::From130), Rules130(JpegSet::From130c),
    // 135a, 135b, 135c
    Rules130(JpegSet::From130), Rules130(JpegSet::From130), Rules130(JpegSet::From130),
    // 141a, 141b
    Rules141(JpegSet::From141, /*newEngines=*/false), Rules141(JpegSet::From141, /*newEngines=*/false),
    // 142a, 142b
    Rules141(JpegSet::From142a, /*newEngines=*/true), Rules141(JpegSet::From142b, /*newEngines=*/true),
    // 143a, 143b, 143c, 146
    kRules143, kRules143, kRules143, kRules143};
static_assert(std::size(kPlaneRules) == static_cast<size_t>(GpuVariant::Newest) + 1,
              "each variant has rules");

}  // namespace

const PlaneRules& PlaneRules::Of(GpuVariant gpu) { return kPlaneRules[static_cast<size_t>(gpu)]; }

}  // namespace mmd
