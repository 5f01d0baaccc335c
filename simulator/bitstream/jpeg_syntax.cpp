/*
 * Walks the marker segments of JPEG data without decoding a scan. Both public functions run the
 * same loop: find a marker, act on it, then jump behind its segment by the stored length, so that
 * bytes inside a segment can't pass for markers. ReadFrameHeader ends at the first frame header or
 * scan, while SplitImages cuts behind end-of-image markers and returns views into the caller's
 * stream.
 */
#include "simulator/bitstream/jpeg_syntax.h"

namespace sim::jpeg {
namespace {

constexpr uint8_t kEndOfImage = 0xD9, kStartOfScan = 0xDA;

// Positions past the end read as zero, so a truncated header yields a zero size or count, which
// ReadFrameHeader rejects.
uint8_t ByteAt(ByteView bytes, size_t at) {
    return at < bytes.size() ? std::to_integer<uint8_t>(bytes[at]) : uint8_t{0};
}

uint32_t WordAt(ByteView bytes, size_t at) { return ByteAt(bytes, at) * 256u + ByteAt(bytes, at + 1); }

// 0x01 and 0xD0 to 0xD9 stand alone. Reading a length after them would skip real data.
bool HasLength(uint8_t marker) {
    return marker > 0x01 && marker != 0xFF && (marker < 0xD0 || marker > kEndOfImage);
}

// C4, C8 and CC lie within the range of frame markers but don't start a frame.
bool IsFrame(uint8_t marker) {
    return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

/// Position of the next marker's 0xFF, from `at` on. Stuffed zeros and restart markers belong to the scan.
size_t NextMarker(ByteView bytes, size_t at) {
    for (; at + 1 < bytes.size(); ++at) {
        const uint8_t marker = ByteAt(bytes, at + 1);
        if (ByteAt(bytes, at) == 0xFF && marker != 0 && marker != 0xFF && (marker < 0xD0 || marker > 0xD7)) {
            return at;
        }
    }
    return bytes.size();
}

}  // namespace

bool FrameHeader::HalvesChroma() const {
    // The factors 0x22, 0x11, 0x11 pass, as 0x22 is twice 0x11; 4:2:2 with 0x21 doesn't.
    return sampling.size() == 3 && sampling[1] == sampling[2] && sampling[0] == 2 * sampling[1];
}

std::optional<FrameHeader> ReadFrameHeader(ByteView image) {
    for (size_t at = NextMarker(image, 0); at < image.size();) {
        const uint8_t marker = ByteAt(image, at + 1);
        if (marker == kStartOfScan) break;
        if (IsFrame(marker)) {
            // Height is stored before width. Each component takes three bytes from at + 10, with
            // its sampling in the second.
            FrameHeader header{WordAt(image, at + 7), WordAt(image, at + 5), {}};
            const uint8_t components = ByteAt(image, at + 9);
            for (size_t i = 0; i < components; ++i) header.sampling.push_back(ByteAt(image, at + 11 + 3 * i));
            if (header.width == 0 || header.height == 0 || components == 0) return {};
            return header;
        }
        // The length counts its own two bytes: with 16, the search goes on at at + 18.
        at = NextMarker(image, at + 2 + (HasLength(marker) ? WordAt(image, at + 2) : 0));
    }
    return {};
}

std::vector<ByteView> SplitImages(ByteView stream) {
    std::vector<ByteView> images;
    size_t start = 0;
    for (size_t at = NextMarker(stream, 0); at < stream.size();) {
        const uint8_t marker = ByteAt(stream, at + 1);
        if (marker == kEndOfImage) {
            // An image without an end marker at the end of the stream isn't returned.
            images.push_back(stream.subspan(start, at + 2 - start));
            start = at + 2;
        }
        at = NextMarker(stream, at + 2 + (HasLength(marker) ? WordAt(stream, at + 2) : 0));
    }
    return images;
}

}  // namespace sim::jpeg
