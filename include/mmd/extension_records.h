#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/decode_records.h"
#include "mmd/guid.h"
#include "mmd/host_records.h"
#include "mmd/packed.h"

// The arguments with which the Direct3D 9 host passes on an application's calls to its video processors.
// Private devices take commands the same way. The host names a device by the handle that its creation
// returned.

namespace mmd {

struct HostVideoDescription {
    uint32_t width = 0;  ///< a private device finds the interface that the application wants here
    uint32_t height = 0;
    uint32_t extendedFormat = 0;  ///< the low byte tells how fields lie in the samples
    uint32_t format = 0;
    HostRate inputRate{};
    HostRate outputRate{};
    uint64_t reserved32 = 0;
};
static_assert(sizeof(HostVideoDescription) == 40);

/// For `DeviceEntry::CreateExtensionDevice`.
struct HostExtensionRequest {
    const Guid* guid = nullptr;
    HostVideoDescription video;
    uint32_t targetFormat = 0;
    uint32_t maxSubstreams = 0;
    HostHandle extension = 0;  ///< out; 0 when the request fails
};
static_assert(sizeof(HostExtensionRequest) == 64 && offsetof(HostExtensionRequest, extension) == 56);

/// For `DeviceEntry::ExtensionEndFrame`.
struct HostExtensionFrame {
    HostHandle extension = 0;
    uint64_t reserved8 = 0;
};
static_assert(sizeof(HostExtensionFrame) == 16);

/// For `DeviceEntry::ExtensionSetRenderTarget`.
struct HostExtensionTarget {
    HostHandle extension = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t reserved20 = 0;
};
static_assert(sizeof(HostExtensionTarget) == 24);

/// A surface that takes part in a blit.
struct HostVideoSample {
    int64_t startTime = 0;
    int64_t endTime = 0;
    uint32_t format = 0;
    uint32_t reserved20 = 0;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    std::array<uint32_t, 25> reserved36{};
};
static_assert(sizeof(HostVideoSample) == 136 && offsetof(HostVideoSample, resource) == 24);

/// For `DeviceEntry::ExtensionExecute`: a blit, or a private device's command.
struct HostExtensionBlit {
    int64_t targetTime = 0;
    HostHandle extension = 0;
    HostRect target;
    uint64_t reserved32 = 0;
    uint32_t function = 0;  ///< commands only, as are `data` and `repeat`
    std::array<uint32_t, 9> reserved44{};
    void* data = nullptr;
    uint32_t reserved88 = 0;
    Packed<uint64_t> repeat;  ///< address of a count
    std::array<uint32_t, 7> reserved100{};
    const HostVideoSample* samples = nullptr;
    uint32_t sampleCount = 0;
    uint32_t reserved140 = 0;
};
static_assert(sizeof(HostExtensionBlit) == 144 && offsetof(HostExtensionBlit, function) == 40);
static_assert(offsetof(HostExtensionBlit, data) == 80 && offsetof(HostExtensionBlit, repeat) == 92);
static_assert(offsetof(HostExtensionBlit, samples) == 128);

}  // namespace mmd
