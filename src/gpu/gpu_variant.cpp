#include "gpu/gpu_variant.h"

#include <iterator>

#include "services/trace.h"

namespace mmd {
namespace {

/// The revisions of a family that are one variant, from `first` to `last`.
struct RevisionRange {
    uint32_t family;
    uint32_t first;
    uint32_t last;
    GpuVariant variant;
};

/// Columns: family, first, last, variant. Some variants have two ranges.
constexpr RevisionRange kRanges[] = {
    {110, 0, 19, GpuVariant::Gpu110a},          {110, 20, 59, GpuVariant::Gpu110b},
    {110, 60, 69, GpuVariant::Gpu110c},         {120, 20, 39, GpuVariant::Gpu120a},
    {120, 40, 59, GpuVariant::Gpu120b},         {125, 1, 64, GpuVariant::Gpu125a},
    {125, 65, 160, GpuVariant::Gpu125b},        {125, 161, 191, GpuVariant::Gpu125a},
    {130, 0, 39, GpuVariant::Gpu130a},          {130, 40, 79, GpuVariant::Gpu130b},
    {130, 80, UINT32_MAX, GpuVariant::Gpu130c}, {135, 1, 32, GpuVariant::Gpu135a},
    {135, 33, 64, GpuVariant::Gpu135b},         {135, 97, 254, GpuVariant::Gpu135c},
    {141, 0, 39, GpuVariant::Gpu141a},          {141, 40, 49, GpuVariant::Gpu141b},
    {142, 1, 130, GpuVariant::Gpu142a},         {142, 145, 254, GpuVariant::Gpu142b},
    {143, 0, 39, GpuVariant::Gpu143a},          {143, 40, 69, GpuVariant::Gpu143b},
    {143, 70, 191, GpuVariant::Gpu143c},        {143, 192, 207, GpuVariant::Gpu143b},
    {143, 208, 254, GpuVariant::Gpu143a},       {146, 1, 254, GpuVariant::Gpu146},
};
static_assert(std::rbegin(kRanges)->variant == GpuVariant::Newest, "the newest variant has the last range");

}  // namespace

/// Finds the range that a revision is in. Without one, the GPU isn't supported.
std::optional<GpuVariant> FindGpuVariant(uint32_t family, uint32_t revision) {
    bool knownFamily = false;
    for (const RevisionRange& range : kRanges) {
        if (range.family != family) continue;
        if (revision >= range.first && revision <= range.last) return range.variant;
        knownFamily = true;
    }
    if (knownFamily) TraceFailure(TraceCategory::Arguments);
    return {};
}

}  // namespace mmd
