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

/// Surfaces for the engine's reference pictures on GPUs whose decode targets are separate textures
/// (`DecodeFeature::ArrayOfTextures`). It writes each picture twice: into the application's target, and into
/// one of these, where later pictures find it. Pictures are known by the application's index for the target.
class InternalTargets {
public:
    static constexpr size_t kMostReferences = 16;
    static constexpr uint8_t kNoPicture = 0x7F;

    /// A picture and what later ones may refer to. Only the low seven bits of indices count.
    struct Picture {
        uint8_t index = kNoPicture;
        bool isHighBitDepth = false;
        std::array<uint8_t, kMostReferences> references{};  ///< `kNoPicture` where there is none
    };

    /// The layout of the surfaces and their GPU addresses (low and high half), as the engine reads them.
    struct Record {
        uint32_t zero = 0;
        uint32_t lumaPitch = 0, lumaHeight = 0, lumaBytes = 0;
        uint32_t chromaPitch = 0, chromaHeight = 0, chromaBytes = 0;
        uint32_t referenceCount = 0;  ///< that have an address
        uint32_t currentLow = 0, currentHigh = 0;
        std::array<uint32_t, kMostReferences> referenceLow{}, referenceHigh{};
    };
    static_assert(sizeof(Record) == 168);

    explicit InternalTargets(const DecodeEnvironment& environment) : environment_(environment) {}

    /// Finds the picture's surface, releases those it doesn't refer to. The size is aligned for the engine.
    Status Prepare(const Picture& picture, uint32_t width, uint32_t height, bool isProtected);
    /// Describes the surfaces of the picture that was prepared last.
    Record Describe() const;
    /// Lists that picture's surface, then those of the references, as many as fit; null after the last one.
    void List(std::span<VideoSurface*> surfaces) const;
    void Release();

private:
    /// Shared, since both fields of a frame have the same surface.
    using SharedSurface = std::shared_ptr<VideoSurface>;
    struct Target {
        uint8_t index = kNoPicture;
        bool isReferenced = false;  ///< by the present picture
        SharedSurface surface;
    };

    bool CanHold(const Target& target, uint32_t width, uint32_t height) const;
    const Target* FindReference(uint8_t index) const;
    Status FindSurface(uint32_t width, uint32_t height, uint64_t bytes, SharedSurface& surface);

    DecodeEnvironment environment_;
    Picture picture_;  ///< the present one; width and protection are its own
    uint32_t width_ = 0;
    bool isProtected_ = false;
    Target current_;
    std::vector<Target> references_;  ///< earlier pictures, the latest first
};

}  // namespace mmd
