#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

/// A marker of a JPEG stream with all that belongs to it.
using JpegSegment = std::span<const std::byte>;

/// What stands before the first scan of an image, or in a stream that has nothing but tables. All of it
/// points into the stream.
class JpegHeaders {
public:
    template <size_t kMost>
    class SegmentList {
    public:
        bool Add(JpegSegment segment) {
            if (count_ == kMost) return false;
            segments_[count_++] = segment;
            return true;
        }
        std::span<const JpegSegment> All() const { return std::span(segments_).first(count_); }

    private:
        std::array<JpegSegment, kMost> segments_;
        size_t count_ = 0;
    };

    /// Nothing for a stream that ends inside a segment or has more tables than an image can use.
    static std::optional<JpegHeaders> Read(std::span<const std::byte> stream);

    SegmentList<8> huffmanTables;
    SegmentList<4> quantizationTables;
    JpegSegment frame;  ///< empty without a frame header
    /// All that follows the last start marker; null without one.
    std::span<const std::byte> image;
    bool hasScan = false;

    /// Whether one of the segments is the image's own.
    bool IsInImage(std::span<const JpegSegment> segments) const;

private:
    bool Add(uint8_t marker, JpegSegment segment);
};

/// What a frame header says.
struct JpegFrame {
    /// Each side of a component's share of samples: horizontal in the high half, vertical in the low half.
    using Sampling = uint8_t;

    uint32_t width = 0;
    uint32_t height = 0;
    std::array<Sampling, 3> sampling{};

    /// Nothing for images with other than three components.
    static std::optional<JpegFrame> Read(JpegSegment header);
};

/// The start of an image.
inline constexpr std::array kJpegStart{std::byte{0xFF}, std::byte{0xD8}};

/// The Huffman tables that images without any are coded with.
JpegSegment GetUsualHuffmanTables();

}  // namespace mmd
