#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "decode/decode_environment.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// The surfaces in which the engine keeps reference pictures where the application's targets are separate
/// textures. A picture is known by the index that the application gives it.
class InternalTargets {
public:
    static constexpr size_t kMaxReferences = 16;
    static constexpr uint8_t kNoPicture = 0x7F;

    /// What the codec tells before each picture.
    struct Picture {
        uint8_t index = 0;
        bool isHighBitDepth = false;
        std::array<uint8_t, kMaxReferences> references{};  ///< `kNoPicture` where there is none
    };

    explicit InternalTargets(const DecodeEnvironment& environment) : environment_(environment) {}

    void SetPicture(const Picture& picture) { picture_ = picture; }

    /// Finds a surface for the picture and gives those back that no picture refers to any more. Both sides
    /// are aligned for the engine.
    Status Prepare(uint32_t width, uint32_t height);
    void Release();

    /// The current picture's surface, then the references; as many as fit.
    void List(std::span<VideoSurface*> surfaces) const;
    /// The record in which the engine finds layout and addresses of these surfaces.
    static constexpr size_t kRecordWords = 42;
    std::array<uint32_t, kRecordWords> DescribeAddresses() const;

private:
    struct Target {
        uint8_t index = 0;
        bool isReferenced = false;
        std::shared_ptr<VideoSurface> surface;
    };

    DecodeEnvironment environment_;
    Picture picture_;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    Target current_;
    std::vector<Target> references_;
};

}  // namespace mmd
