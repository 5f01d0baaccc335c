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
    static constexpr size_t kMostReferences = 16;
    static constexpr uint8_t kNoPicture = 0x7F;

    /// What the codec tells of each picture. Of indices only the low seven bits count.
    struct Picture {
        uint8_t index = kNoPicture;
        bool isHighBitDepth = false;
        std::array<uint8_t, kMostReferences> references{};  ///< `kNoPicture` where there is none
    };

    /// Layout and addresses of the surfaces, as the engine reads them.
    struct Record {
        uint32_t zero = 0;
        uint32_t lumaPitch = 0, lumaHeight = 0, lumaBytes = 0;
        uint32_t chromaPitch = 0, chromaHeight = 0, chromaBytes = 0;
        uint32_t referenceCount = 0;
        uint32_t currentLow = 0, currentHigh = 0;
        std::array<uint32_t, kMostReferences> referenceLow{}, referenceHigh{};
    };
    static_assert(sizeof(Record) == 168);

    explicit InternalTargets(const DecodeEnvironment& environment) : environment_(environment) {}

    /// Finds a surface for the picture, and gives those back that it does not refer to. Both sides are
    /// aligned for the engine.
    Status Prepare(const Picture& picture, uint32_t width, uint32_t height, bool isProtected);
    Record Describe() const;
    /// The current picture's surface, then the others, as many as fit.
    void List(std::span<VideoSurface*> surfaces) const;
    void Release();

private:
    /// Two fields of a frame share a surface.
    using SharedSurface = std::shared_ptr<VideoSurface>;
    struct Target {
        uint8_t index = kNoPicture;
        bool isReferenced = false;
        SharedSurface surface;
    };

    /// And whether it is protected like the others.
    bool HasSize(const Target& target, uint32_t width, uint32_t height) const;
    const Target* FindReference(uint8_t index) const;
    Status FindSurface(uint32_t width, uint32_t height, uint64_t bytes, SharedSurface& surface);

    DecodeEnvironment environment_;
    Picture picture_;
    uint32_t width_ = 0;
    bool isProtected_ = false;
    Target current_;
    std::vector<Target> references_;  // the latest first
};

}  // namespace mmd
