#include "capability/model/capability_class.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "services/trace.h"

namespace mmd {
namespace {

/// The class of GPUs with these device ids, for families in which revisions don't decide.
struct DeviceRange {
    uint32_t first;
    uint32_t last;
    uint32_t capabilityClass;
};
constexpr DeviceRange kDevices95[] = {{38464, 38466, 32}, {38467, 38467, 34}, {38468, 38469, 32},
                                      {38471, 38474, 32}, {38478, 38479, 32}, {38914, 38915, 35},
                                      {38916, 38917, 36}};
constexpr DeviceRange kNewerDevices95[] = {{38914, 38915, 41}, {38916, 38917, 42}, {38918, 38918, 41},
                                           {38919, 38919, 42}, {38920, 38921, 41}, {38922, 38922, 42}};
constexpr DeviceRange kDevices105[] = {
    {39168, 39169, 43}, {39171, 39172, 44}, {39173, 39177, 43}, {39178, 39178, 44}, {39179, 39180, 43},
    {39181, 39182, 44}, {39183, 39184, 43}, {39187, 39187, 44}, {39191, 39192, 43}, {39193, 39193, 44},
    {39312, 39313, 45}, {39314, 39315, 46}, {39316, 39318, 45}, {39319, 39320, 46}, {39321, 39321, 43},
    {39322, 39322, 44}, {39323, 39323, 45}, {39324, 39324, 43}, {39325, 39325, 44}, {39328, 39328, 45},
    {39330, 39330, 46}, {39332, 39332, 45}};
constexpr DeviceRange kDevices110[] = {{26129, 26129, 55}, {0, UINT32_MAX, 39}};

/// The class of GPUs of a family, from one revision to another.
struct ClassRow {
    uint32_t family;
    uint32_t firstRevision;
    uint32_t lastRevision;
    uint32_t capabilityClass;
};
constexpr uint32_t kLast = UINT32_MAX, kNoModel = kUnmodelledClass;  // for short rows
constexpr ClassRow kClasses[] = {
    {90, 0, 19, 16},      {90, 20, 39, 17},       {90, 40, 59, 18},     {90, 60, kLast, 19},
    {91, 0, 19, 16},      {91, 20, 39, 17},       {91, 40, 59, 18},     {91, 60, kLast, 19},
    {100, 0, 19, 27},     {100, 20, 39, 28},      {100, 40, 49, 29},    {100, 50, 59, 40},
    {100, 60, kLast, 30}, {110, 0, 19, 37},       {110, 20, 39, 38},    {110, 70, kLast, kNoModel},
    {120, 20, 39, 50},    {120, 40, 59, 51},      {120, 60, kLast, 52}, {125, 1, 128, 54},
    {125, 129, 191, 53},  {130, 0, 19, kNoModel}, {130, 20, 39, 56},    {130, 60, 79, 59},
    {130, 80, kLast, 56}, {135, 1, 64, 58},       {135, 97, 254, 58}};

/// GPUs whose class depends on the device. The first row that fits a GPU counts.
struct DeviceRow {
    uint32_t family;
    uint32_t firstRevision;
    uint32_t lastRevision;
    std::span<const DeviceRange> devices;
};
constexpr DeviceRow kDevices[] = {{95, 36, 64, kNewerDevices95},
                                  {95, 0, kLast, kDevices95},
                                  {105, 0, kLast, kDevices105},
                                  {110, 40, 69, kDevices110}};

}  // namespace

/// The number of the group of GPUs with the same rules for video quality. 0 if there is none.
uint32_t CapabilityClassOf(uint32_t family, uint32_t revision, uint32_t deviceId) {
    const auto isFor = [=](const auto& row) {
        return row.family == family && revision >= row.firstRevision && revision <= row.lastRevision;
    };
    if (const auto row = std::ranges::find_if(kDevices, isFor); row != std::end(kDevices)) {
        for (const DeviceRange& range : row->devices) {
            if (deviceId >= range.first && deviceId <= range.last) return range.capabilityClass;
        }
        return 0;
    }
    const auto row = std::ranges::find_if(kClasses, isFor);
    return row != std::end(kClasses) ? row->capabilityClass : 0;
}

bool UsesCapabilityModel(uint32_t family, uint32_t revision, uint32_t deviceId, bool wantsModel) {
    constexpr uint32_t kFirstModelledFamily = 120;
    const bool hasModel = CapabilityClassOf(family, revision, deviceId) != kUnmodelledClass;
    if (!hasModel) TraceFailure(TraceCategory::CapabilityValues);  // logs this line, for developers
    return (family >= kFirstModelledFamily && hasModel) || wantsModel;
}

/// The kind of video stabilisation that the GPUs of a class have.
Stabilization StabilizationOf(uint32_t capabilityClass) {
    constexpr uint32_t kLastClass = 0x0FFFFFFE;
    const auto isIn = [=](uint32_t first, uint32_t last) {
        return capabilityClass >= first && capabilityClass <= last;
    };
    if (isIn(37, 40) || isIn(43, kLastClass)) return Stabilization::Newer;
    const bool isOlder = isIn(27, 30) || isIn(32, 34) || isIn(41, 42);
    return isOlder ? Stabilization::Older : Stabilization::None;
}

}  // namespace mmd
