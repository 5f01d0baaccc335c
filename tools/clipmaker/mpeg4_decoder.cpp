/*
 * Decodes an MPEG-4 stream into pictures with xvidcore. DecodeMpeg4 advances through the stream by
 * the byte count that Take returns, then calls Take without data until no held picture is left.
 * Pictures collect in the decoder, whose size fields come from a stream header and shape the
 * buffers of later calls.
 */
#include <algorithm>
#include <stdexcept>
#include <xvid.h>

#include "decoders.h"

namespace {

class Mpeg4Decoder {
public:
    Mpeg4Decoder() {
        StartXvid();
        xvid_dec_create_t create{};
        create.version = XVID_VERSION;
        if (xvid_decore(nullptr, XVID_DEC_CREATE, &create, nullptr) < 0) {
            throw std::runtime_error("xvidcore makes no decoder");
        }
        handle_ = create.handle;
    }
    ~Mpeg4Decoder() { xvid_decore(handle_, XVID_DEC_DESTROY, nullptr, nullptr); }
    // The object owns its handle; a copy would destroy it a second time.
    Mpeg4Decoder(const Mpeg4Decoder&) = delete;
    Mpeg4Decoder& operator=(const Mpeg4Decoder&) = delete;

    /// Decodes the next unit of the stream, a header or a picture. Without data, outputs a picture that was
    /// held back for reordering. Returns how many bytes were used; 0 at the end.
    size_t Take(const uint8_t* data, size_t size) {
        constexpr uint8_t kGrey = 128;  // where the library leaves out half a block
        // Both sizes start at 0, so the buffer stays empty until a header has been read. Chroma
        // rounds up: 175 x 143 gives 25025 luma samples and 88 x 72 = 6336 for each chroma plane.
        const size_t luma = size_t{width_} * height_, chroma = size_t{(width_ + 1) / 2} * ((height_ + 1) / 2);
        Bytes samples(luma + 2 * chroma, kGrey);
        xvid_dec_frame_t frame{};
        frame.version = XVID_VERSION;
        frame.bitstream = size > 0 ? const_cast<uint8_t*>(data) : nullptr;
        // A length of -1 asks the library to flush.
        frame.length = size > 0 ? static_cast<int>(size) : -1;
        // The library reports the picture size before it returns a picture.
        frame.output.csp = samples.empty() ? XVID_CSP_NULL : XVID_CSP_PLANAR;
        for (int i = 0; i < 3; ++i) {
            frame.output.plane[i] = samples.data() + (i == 0 ? 0 : luma + chroma * (i - 1));
            frame.output.stride[i] = static_cast<int>(i == 0 ? width_ : (width_ + 1) / 2);
        }
        xvid_dec_stats_t stats{};
        stats.version = XVID_VERSION;
        const int used = xvid_decore(handle_, XVID_DEC_DECODE, &frame, &stats);
        // The new size serves from the next call on; this call's buffer was made for the old one.
        if (stats.type == XVID_TYPE_VOL) {
            width_ = static_cast<uint32_t>(stats.data.vol.width);
            height_ = static_cast<uint32_t>(stats.data.vol.height);
        } else if (stats.type > 0) {
            const auto end = samples.begin() + static_cast<ptrdiff_t>(luma),
                       middle = end + static_cast<ptrdiff_t>(chroma);
            pictures.push_back({static_cast<int>(width_),
                                static_cast<int>(height_),
                                static_cast<int>(width_ + 1) / 2,
                                static_cast<int>(height_ + 1) / 2,
                                {samples.begin(), end},
                                {end, middle},
                                {middle, samples.end()}});
        }
        // A flag here, not a byte count: 1 if a picture came out.
        if (size == 0) return stats.type > 0;
        // Errors become 0, which ends the caller's loop, and a count that reaches into the padding
        // is cut to the real data.
        return std::min(size, static_cast<size_t>(std::max(used, 0)));
    }

    std::vector<YuvPicture> pictures;

private:
    void* handle_ = nullptr;
    uint32_t width_ = 0, height_ = 0;
};

}  // namespace

std::vector<YuvPicture> DecodeMpeg4(Bytes stream) {
    constexpr size_t kBehind = 64;  // the library reads ahead
    const size_t size = stream.size();
    stream.resize(size + kBehind);
    Mpeg4Decoder decoder;
    for (size_t at = 0, used = 1; at < size && used > 0; at += used) {
        used = decoder.Take(stream.data() + at, size - at);
    }
    while (decoder.Take(nullptr, 0) > 0) {
    }
    return std::move(decoder.pictures);
}
