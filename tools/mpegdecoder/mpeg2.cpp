
/*
 * Decodes MPEG-2 with libmpeg2, either picture by picture or as a whole film. For single pictures
 * the library works directly in the buffers of `frames_`: `Prepare` finds or creates a frame, and
 * `Offer` hands its planes over. A decoded target can thus serve as a reference for later requests
 * without being copied. Films use the library's own buffers instead.
 */
#include "decoders.h"

extern "C" {
#include <mpeg2dec/mpeg2.h>
}

namespace {

// `width` and `chroma_width` are the strides of the coded planes; the picture's own size may be
// smaller and is rounded up for chroma, so 175 columns give 88.
Picture Copy(const mpeg2_sequence_t& sequence, uint8_t* const* planes) {
    Picture picture{sequence.picture_width, sequence.picture_height, {}};
    const uint32_t width = (picture.width + 1) / 2, height = (picture.height + 1) / 2;
    picture.Append(planes[0], sequence.width, picture.width, picture.height);
    picture.Append(planes[1], sequence.chroma_width, width, height);
    picture.Append(planes[2], sequence.chroma_width, width, height);
    return picture;
}

bool IsEndOfPicture(mpeg2_state_t state) {
    return state == STATE_SLICE || state == STATE_END || state == STATE_INVALID_END;
}

}  // namespace

Mpeg2Pictures::Mpeg2Pictures() : decoder_(mpeg2_init()) {}
Mpeg2Pictures::~Mpeg2Pictures() { mpeg2_close(decoder_); }

// A known frame of the same size keeps its samples; otherwise it starts out grey. Map entries
// don't move, so planes already offered stay valid when other frames are added.
Mpeg2Pictures::Frame& Mpeg2Pictures::Prepare(uint32_t number, uint32_t width, uint32_t height) {
    constexpr uint8_t kGrey = 128;
    Frame& frame = frames_[number];
    if (frame.width != width || frame.height != height) {
        frame = {width, height, Bytes(size_t{width} * height * 3 / 2, kGrey)};
    }
    return frame;
}

void Mpeg2Pictures::Offer(Frame& frame) {
    const size_t luma = size_t{frame.width} * frame.height;
    // Cb and Cr take a quarter of the luma size each: for 16 x 16 they start at 256 and 320, and
    // the frame ends at 384.
    uint8_t* planes[]{frame.samples.data(), frame.samples.data() + luma, frame.samples.data() + luma * 5 / 4};
    mpeg2_set_buf(decoder_, planes, nullptr);
}

std::vector<Picture> Mpeg2Pictures::Decode(const sim::MpegRequest& request, Bytes stream) {
    // The library decodes a slice when it sees the next start code. Behind a first field that is the second
    // one's, which the library expects; its request goes on behind the code.
    constexpr uint8_t kFullReset = 1;
    // A second field must find the state that its first field left. Any other picture starts
    // afresh and needs a sequence header in its data.
    if (request.isSecondField == 0) mpeg2_reset(decoder_, kFullReset);
    mpeg2_buffer(decoder_, stream.data(), stream.data() + stream.size());
    const mpeg2_info_t& info = *mpeg2_info(decoder_);
    std::vector<Picture> pictures;
    for (mpeg2_state_t state{}; (state = mpeg2_parse(decoder_)) != STATE_BUFFER;) {
        if (state == STATE_SEQUENCE) {
            const auto [width, height] = std::pair(info.sequence->width, info.sequence->height);
            // The frames have room for 4:2:0 only; with other chroma formats decoding stops here.
            if (info.sequence->chroma_width != width / 2 || info.sequence->chroma_height != height / 2) break;
            // Must come before the buffers are offered, as it makes the library use them instead
            // of its own.
            mpeg2_custom_fbuf(decoder_, 1);
            // The later reference comes last. Predicted pictures have but one.
            Offer(Prepare(request.forward, width, height));
            Offer(Prepare(request.backward, width, height));
        } else if (state == STATE_PICTURE) {
            Offer(Prepare(request.target, info.sequence->width, info.sequence->height));
        } else if (state == STATE_SLICE || state == STATE_SLICE_1ST) {
            // Replaces what an earlier state stored, so the answer holds one picture at most.
            pictures = {Copy(*info.sequence, info.current_fbuf->buf)};
        }
    }
    return pictures;
}

std::vector<Picture> DecodeMpeg2Film(Bytes stream) {
    mpeg2dec_t* const decoder = mpeg2_init();
    const mpeg2_info_t& info = *mpeg2_info(decoder);
    mpeg2_buffer(decoder, stream.data(), stream.data() + stream.size());
    std::vector<Picture> film;
    for (mpeg2_state_t state{}; (state = mpeg2_parse(decoder)) != STATE_BUFFER;) {
        // `display_fbuf` follows display order and is null while the library still holds the first
        // picture back.
        if (IsEndOfPicture(state) && info.display_fbuf) {
            film.push_back(Copy(*info.sequence, info.display_fbuf->buf));
        }
    }
    mpeg2_close(decoder);
    return film;
}
