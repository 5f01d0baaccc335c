#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

/// A marker segment of a JPEG stream: the two bytes of the marker, a length, and the data.
using JpegSegment = std::span<const std::byte>;

/// The tables and headers before the first scan of a JPEG stream. All segments point into the stream.
class JpegHeaders {
public:
    /// A list with a fixed capacity.
    template <size_t kMost>
    class SegmentList {
    public:
        /// Returns false if the list is full.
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

    /// Returns nothing if the stream ends inside a segment, or has too many tables or frame headers.
    static std::optional<JpegHeaders> Read(std::span<const std::byte> stream);

    SegmentList<8> huffmanTables;       ///< DHT segments
    SegmentList<4> quantizationTables;  ///< DQT segments
    JpegSegment frame;                  ///< the frame header (SOF); empty without one
    /// The stream after its last start-of-image marker (SOI), which isn't included; null without one.
    std::span<const std::byte> image;
    bool hasScan = false;  ///< false: there are only tables

    /// Whether the last of these segments is part of `image`. If not, the engine has to get them separately.
    bool IsInImage(std::span<const JpegSegment> segments) const;

private:
    bool Add(uint8_t marker, JpegSegment segment);
};

/// The size and the chroma subsampling in a frame header.
struct JpegFrame {
    /// A component's sampling factors: the horizontal one in the high four bits, the vertical one in the low.
    using Sampling = uint8_t;

    uint32_t width = 0;
    uint32_t height = 0;
    std::array<Sampling, 3> sampling{};  ///< of Y, Cb and Cr

    /// Nothing unless the engine can decode it: three components of eight bits, sequential, Huffman tables.
    static std::optional<JpegFrame> Read(JpegSegment header);
};

/// The marker that begins an image (SOI).
inline constexpr std::array kJpegStart{std::byte{0xFF}, std::byte{0xD8}};

/// Returns the standard's typical Huffman tables, which Motion JPEG streams often leave out.
JpegSegment GetStandardHuffmanTables();

}  // namespace mmd
