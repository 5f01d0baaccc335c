/*
 * Packs the planes of an FFmpeg frame into one buffer without gaps: Y, then Cb and Cr at half the
 * width and height.
 */
#include "decoders.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
}

void Picture::Append(const uint8_t* plane, size_t stride, uint32_t columns, uint32_t rows) {
    for (uint32_t y = 0; y < rows; ++y) {
        samples.insert(samples.end(), plane + y * stride, plane + y * stride + columns);
    }
}

Picture Copy(const AVFrame& frame, int width, int height) {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
    Picture picture{static_cast<uint32_t>(width),
                    static_cast<uint32_t>(height),
                    static_cast<uint32_t>(format.comp[0].depth),
                    false,
                    {}};
    // FFmpeg keeps deeper samples in two bytes each, and `Append` counts columns in bytes.
    const uint32_t bytes = picture.bitDepth > 8 ? 2 : 1;
    for (int i = 0; i < 3; ++i) {
        // Serves as both shift and rounding: a width of 5 gives 5 luma columns, but (5 + 1) >> 1 =
        // 3 for chroma.
        const uint32_t half = i > 0;
        // Grey films have no chroma planes to read, so neutral ones are filled in to keep the
        // layout.
        if (i >= format.nb_components) {
            constexpr uint8_t kGrey = 128;  // of eight bits, which all films without colours have
            picture.samples.insert(picture.samples.end(),
                                   size_t{(picture.width + 1) / 2} * ((picture.height + 1) / 2), kGrey);
            continue;
        }
        picture.Append(frame.data[i], static_cast<size_t>(frame.linesize[i]),
                       ((picture.width + half) >> half) * bytes, (picture.height + half) >> half);
    }
    return picture;
}
