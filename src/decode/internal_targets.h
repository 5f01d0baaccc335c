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

/// Surfaces for the engine's reference pictures, on GPUs where each decode target is a texture of its own,
/// not a slice of one (`DecodeFeature::ArrayOfTextures`). The engine writes each picture twice: into the
/// application's target, and into one of these surfaces, where later pictures read it. The application
/// identifies a picture by the index of its target.
class InternalTargets {
public:
    static constexpr size_t kMostReferences = 16;
    static constexpr uint8_t kNoPicture = 0x7F;

    /// A picture to decode. Only the low seven bits of indices count.
    struct Picture {
        uint8_t index = kNoPicture;
        bool isHighBitDepth = false;
        /// Pictures that this one or later ones refer to; `kNoPicture` in free places.
        std::array<uint8_t, kMostReferences> references{};
    };

    /// What the engine reads about the surfaces: their common layout, and the halves of their GPU addresses.
    struct Record {
        uint32_t reserved0 = 0;
        uint32_t lumaPitch = 0, lumaHeight = 0, lumaBytes = 0;
        uint32_t chromaPitch = 0, chromaHeight = 0, chromaBytes = 0;
        uint32_t referenceCount = 0;  ///< number of references that have an address below
        uint32_t currentLow = 0, currentHigh = 0;
        std::array<uint32_t, kMostReferences> referenceLow{}, referenceHigh{};
    };
    static_assert(sizeof(Record) == 168);

    explicit InternalTargets(const DecodeEnvironment& environment) : environment_(environment) {}

    /// Finds a surface for `picture`, and releases those of pictures that it doesn't list as references.
    /// `width` and `height` are aligned for the engine.
    Status Prepare(const Picture& picture, uint32_t width, uint32_t height, bool isProtected);
    /// Describes the surfaces of the picture that was prepared last.
    Record Describe() const;
    /// Lists that picture's surface, then those of the references, as many as fit; null after the last one.
    void List(std::span<VideoSurface*> surfaces) const;
    void Release();

private:
    /// Shared, since both fields of a frame have the same surface.
    using SharedSurface = std::shared_ptr<VideoSurface>;
    /// A picture that the engine has written, or is about to write.
    struct Target {
        uint8_t index = kNoPicture;
        bool isReferenced = false;  ///< by the present picture
        SharedSurface surface;
    };

    bool CanHold(const Target& target, uint32_t width, uint32_t height) const;
    const Target* FindReference(uint8_t index) const;
    Status FindSurface(uint32_t width, uint32_t height, uint64_t bytes, SharedSurface& surface);
    Status MakeSurface(uint32_t width, uint32_t height, uint64_t bytes, SharedSurface& surface) const;
    void DescribeReferences(Record& record) const;

    DecodeEnvironment environment_;
    // The present picture, as `Prepare` got it, and its surface.
    Picture picture_;
    uint32_t width_ = 0;  ///< in pixels, aligned
    bool isProtected_ = false;
    Target current_;
    std::vector<Target> references_;  ///< earlier pictures, the latest first
};

}  // namespace mmd
