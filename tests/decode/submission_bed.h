#pragma once

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <span>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_environment.h"
#include "decode/decode_submission.h"
#include "gpu/surface_bed.h"
#include "module/device_services.h"

namespace mmd {

/// A device, and a submission to its decode engine whose buffers the test creates and fills.
struct SubmissionBed : SurfaceBed {
    explicit SubmissionBed(const sim::HostDescription& description = {}, const DecodeConfig& settings = {})
        : SurfaceBed(description), config(settings) {}

    /// Creates a buffer of the submission that both the CPU and the engine can access.
    VideoSurface& Add(DecodeBuffer role, SurfaceFormat format, uint32_t width, uint32_t height) {
        OwnedSurface& surface = surfaces[static_cast<size_t>(role)];
        surface = Make(width, height, format);
        submission[role] = surface.get();
        return *surface;
    }
    VideoSurface& AddBytes(DecodeBuffer role) { return Add(role, SurfaceFormat::X8, 1024, 8); }
    VideoSurface& AddPicture(DecodeBuffer role) { return Add(role, SurfaceFormat::NV12, kWidth, kHeight); }

    /// Writes data to a buffer of the submission, `start` bytes after its beginning.
    void Fill(DecodeBuffer role, std::span<const std::byte> data, size_t start = 0) {
        VideoSurface& surface = *submission[role];
        ASSERT_EQ(surface.Lock(0), Status::Ok);
        std::ranges::copy(data, surface.MainPlane()->cpuAddress + start);
        surface.Unlock();
    }
    std::span<const std::byte> Look(const VideoSurface& surface) { return SurfaceBed::Look(surface).bytes; }

    static constexpr uint32_t kWidth = 320, kHeight = 240;

    DecodeConfig config;
    DecodeEnvironment environment{device, DecodeCapsOf(device), config};
    std::array<OwnedSurface, kDecodeBufferCount> surfaces;
    DecodeSubmission submission;
};

}  // namespace mmd
