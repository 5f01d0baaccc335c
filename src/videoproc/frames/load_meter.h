#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "capability/engine/stream_descriptions.h"
#include "videoproc/frames/stream_intake.h"

namespace mmd {

/// Measures how much of the main video and of all else is read for a frame, and how much of the frame shows
/// them.
class LoadMeter {
public:
    ComposingReport Measure(const ViewLayers& layers);

private:
    enum Group : size_t { kMain, kOther };

    /// A layer that isn't empty, between columns and lines that are numbered edges.
    struct Part {
        PixelRect place{};
        Group group{};
        bool isOpaque = false;
        int64_t visible = 0;  ///< pixels that nothing above hides
    };
    /// Places between edges that haven't been closed yet.
    class Open {
    public:
        void OpenAll(size_t count);
        /// The first one from there on.
        size_t Find(size_t place);
        void Close(size_t place) { next_[place] = place + 1; }

    private:
        std::vector<size_t> next_;
    };

    void Number(std::vector<int32_t>& edges, int32_t PixelRect::*begin, int32_t PixelRect::*end);
    /// Counts what lies between two lines that follow each other.
    void MeasureBand(int32_t line);
    int64_t HiddenBefore(size_t column) const;
    void Hide(size_t column, int64_t width);

    // They keep their memory for the next frame.
    std::vector<Part> parts_;
    std::vector<int32_t> columns_, lines_;
    Open visible_;              ///< where nothing opaque has been met from above
    std::array<Open, 2> free_;  ///< and nothing of a group either
    std::vector<int64_t> hidden_;
    std::array<int64_t, 2> shown_{};  ///< pixels of the frame, by group
};

}  // namespace mmd
