#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Makes texts smaller, all those of a frame in the same few passes. Pixels that nobody sees have any colour,
/// most often black, which filters would mix into the edges of letters. So what gets smaller is the light
/// that a text adds to a black picture, and in the end that is divided by its alpha.
///
/// Both by two taps. With eight, photographs come nearer to a slow filter (44 to 47 dB in place of 39 to 42),
/// as they do when applications show them as opaque. But what these take away and add at the edges of letters
/// is lost where alpha ends, at each step: at an eighth of the size it has 32 dB in place of 39.
class ShrunkTexts {
public:
    explicit ShrunkTexts(GpuDevice& device) : device_(device) {}

    /// Each frame begins so: memory may have run out between the last one's first text and its end.
    void Begin() { texts_.clear(); }
    /// Notes a text with alpha for `Shrink`, and returns whether there is anything to do. `rotation`: that is
    /// still to come.
    bool Add(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to, uint32_t rotation = 0);
    /// All that were noted then tell the part of a picture that has their size, which holds until the next
    /// time. Those for which there is no memory stay as they are.
    void Shrink(bool areProtected);

private:
    struct Text {
        VideoSurface*& picture;
        SurfaceRect& part;
        bool isDeep = false;  ///< half floats
        std::array<uint32_t, 2> size{};
        std::array<uint32_t, 2> halvings{};  ///< of columns and rows
        std::array<uint32_t, 2> place{};     ///< on a sheet with others that are halved as often, in the end

        /// Before so many halvings, as far as there are any.
        SurfaceRect PlaceAt(uint32_t halvingsLeft) const;
    };

    /// Gives places to the first texts, as many as one sheet takes.
    static size_t Arrange(std::span<Text*> texts);
    Status DrawSheet(std::span<Text* const> texts, OwnedSurface& result, bool isProtected);
    Status DrawText(const Text& text, bool isProtected);

    GpuDevice& device_;
    std::vector<Text> texts_;
    std::vector<Text*> sorted_;
    struct Steps {
        /// The light of all texts on a sheet, and pictures with their alpha: in their last size, then each
        /// twice as large.
        std::vector<std::array<OwnedSurface, 2>> levels{};
        OwnedSurface light{};  ///< of one text in its own size
    };
    std::array<Steps, 2> steps_;  ///< for eight bits, and for half floats
    std::vector<OwnedSurface> results_;
};

}  // namespace mmd
