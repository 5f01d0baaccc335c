/*
 * Joins slices into one bitstream, with a three-byte start code before each, and lists their
 * positions.
 */
#include "simulator/player/slice_buffers.h"

namespace sim {

SliceBuffers::SliceBuffers(const std::vector<ByteView>& units) {
    constexpr std::byte kStartCode[]{std::byte{0}, std::byte{0}, std::byte{1}};
    for (const ByteView unit : units) {
        const size_t start = bitstream.size();
        bitstream.insert(bitstream.end(), std::begin(kStartCode), std::end(kStartCode));
        bitstream.insert(bitstream.end(), unit.begin(), unit.end());
        // The range includes the start code: units of 5 and 7 bytes give (0, 8) and (8, 10).
        slices.push_back({.location = static_cast<uint32_t>(start),
                          .bytes = static_cast<uint32_t>(bitstream.size() - start)});
    }
}

}  // namespace sim
