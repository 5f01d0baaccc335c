#include <array>
#include <cstdint>
#include <iterator>

#include "decoders.h"
#include "planes.h"

extern "C" {
#include <mpeg2dec/mpeg2.h>
}

namespace {

YuvPicture Copy(const mpeg2_sequence_t& sequence, uint8_t* const* planes) {
    YuvPicture picture{static_cast<int>(sequence.picture_width), static_cast<int>(sequence.picture_height)};
    ReadPlanes(picture, planes, std::array{sequence.width, sequence.chroma_width, sequence.chroma_width});
    return picture;
}

}  // namespace

std::vector<YuvPicture> DecodeMpeg2(Bytes stream) {
    // The library returns the last pictures only at a sequence end code, which many streams lack.
    constexpr uint8_t kEnd[]{0, 0, 1, 0xB7};
    stream.insert(stream.end(), std::begin(kEnd), std::end(kEnd));
    // Makes the library choose its functions now. Otherwise it would do so when the first decoder is created,
    // while other threads may already be calling them. Those with SIMD (not 0) round less exactly.
    [[maybe_unused]] static const uint32_t isReady = mpeg2_accel(0);
    mpeg2dec_t* const decoder = mpeg2_init();
    const mpeg2_info_t& info = *mpeg2_info(decoder);
    mpeg2_buffer(decoder, stream.data(), stream.data() + stream.size());
    std::vector<YuvPicture> film;
    for (mpeg2_state_t state{}; (state = mpeg2_parse(decoder)) != STATE_BUFFER;) {
        const bool isEnd = state == STATE_SLICE || state == STATE_END || state == STATE_INVALID_END;
        if (isEnd && info.display_fbuf) film.push_back(Copy(*info.sequence, info.display_fbuf->buf));
    }
    mpeg2_close(decoder);
    return film;
}
