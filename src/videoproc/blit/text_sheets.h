#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "videoproc/blit/blit_params.h"
#include "videoproc/compose/layer.h"

namespace mmd {

/// Texts of which none lies over another one, so that they can be drawn at once.
struct TextSheet {
    PixelRect area{};  ///< around all of them
    std::vector<BlitSample> texts{};
};

/// Divides the texts over a video among as few sheets as make sense.
class TextSheets {
public:
    void Clear() { count_ = 0; }
    void Add(const BlitSample& text);
    /// The lowest first. They hold until the next time.
    std::span<const TextSheet> All() const { return std::span(sheets_).first(count_); }

private:
    std::vector<TextSheet> sheets_;  ///< more than are used: the next blit takes their memory
    size_t count_ = 0;
};

}  // namespace mmd
