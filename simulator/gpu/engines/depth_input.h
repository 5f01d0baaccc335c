#pragma once

#include "simulator/bitstream/bits.h"
#include "simulator/gpu/engines/picture_memory.h"

namespace sim {

/// Converts an encoder's input to the bit depth of the stream, from eight to ten bits or back.
class DepthInput {
public:
    /// Ten-bit samples are the upper bits of two bytes. The result is valid until the next call.
    PictureMemory Convert(const PictureMemory& picture, size_t width, size_t height, bool toTenBits) {
        Convert(picture.luma, picture.lumaPitch, width, height, toTenBits, luma_);
        Convert(picture.chroma, picture.chromaPitch, width, height / 2, toTenBits, chroma_);
        const size_t pitch = toTenBits ? 2 * width : width;
        return {luma_, chroma_, pitch, pitch};
    }

private:
    static void Convert(ByteView from, size_t pitch, size_t samples, size_t rows, bool toTenBits,
                        ByteList& to) {
        const size_t step = toTenBits ? 1 : 2, newStep = toTenBits ? 2 : 1;
        to.assign(newStep * samples * rows, {});
        for (size_t y = 0; y < rows; ++y) {
            const ByteView row = from.subspan(y * pitch, step * samples);
            for (size_t x = 0; x < samples; ++x)
                to[newStep * (y * samples + x) + newStep - 1] = row[step * x + step - 1];
        }
    }

    ByteList luma_, chroma_;
};

}  // namespace sim
