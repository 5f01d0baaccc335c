#pragma once

#include <cstddef>
#include <cstdint>

// What applications of a Direct3D 9 host hand over for the compute runtime.

namespace mmd {

struct ComputeEnvelope {
    uint32_t size = sizeof(ComputeEnvelope);
    uint32_t version = 1;
    uint32_t command = 0;
    uint32_t reserved12 = 0;
    void* arguments = nullptr;
    uint32_t argumentSize = 0;
    uint32_t reserved28 = 0;
};
static_assert(sizeof(ComputeEnvelope) == 32 && offsetof(ComputeEnvelope, arguments) == 16);

/// Either output may be null, but not both.
struct ComputeDeviceList {
    static constexpr uint32_t kCommand = 0x20000;

    int32_t status = 0;
    uint64_t platform = 0;
    uint32_t type = 0;
    uint32_t reserved20 = 0;
    uint32_t entries = 0;  ///< room in `devices`
    uint64_t reserved32 = 0;
    void** devices = nullptr;
    uint32_t* count = nullptr;
};

static_assert(sizeof(ComputeDeviceList) == 56 && offsetof(ComputeDeviceList, entries) == 24 &&
              offsetof(ComputeDeviceList, devices) == 40);

/// The same for applications that come from a media adapter.
struct ComputeAdapterDeviceList {
    static constexpr uint32_t kCommand = 0x3E80014;

    int32_t status = 0;
    uint64_t platform = 0;
    uint64_t adapter = 0;
    uint32_t entries = 0;
    void** devices = nullptr;
    uint32_t* count = nullptr;
};
static_assert(sizeof(ComputeAdapterDeviceList) == 48 && offsetof(ComputeAdapterDeviceList, devices) == 32);

/// Makes an image of one plane of the first sample's surface.
struct ComputeSurfaceImage {
    static constexpr uint32_t kCommand = 0x3E80015;

    void* image = nullptr;
    void* context = nullptr;
    uint64_t reserved16 = 0;
    uint64_t flags = 0;
    uint32_t plane = 0;
    int32_t* status = nullptr;
};
static_assert(sizeof(ComputeSurfaceImage) == 48 && offsetof(ComputeSurfaceImage, status) == 40);

}  // namespace mmd
