/*
 * Encodes each picture of a film as a complete JPEG image with libjpeg and joins the images into
 * one stream. A single compressor serves the whole film, but its destination and settings are
 * given anew for each picture. It returns the stream alone, without decoded pictures.
 */
#include <cstdio>
#include <cstdlib>
#include <jpeglib.h>

#include "coders.h"

Bytes CodeJpeg(const Film& film, JpegSampling luma, JpegSampling chroma) {
    jpeg_compress_struct encoder;
    jpeg_error_mgr errors;
    // The standard handler prints a message and exits the program on a fatal error, so the calls
    // below have no results to check. It must be in place before the compressor is created.
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    Bytes stream;
    for (int picture = 0; picture < film.pictures; ++picture) {
        Bytes rgb = film.Draw(picture).Rgb();
        // Given a null buffer, libjpeg allocates one and enlarges it as needed. It belongs to the
        // caller, hence the call of free below.
        unsigned char* image = nullptr;
        unsigned long bytes = 0;
        jpeg_mem_dest(&encoder, &image, &bytes);
        encoder.image_width = static_cast<JDIMENSION>(film.width);
        encoder.image_height = static_cast<JDIMENSION>(film.height);
        encoder.input_components = 3;
        encoder.in_color_space = JCS_RGB;
        // Needs the input's colour space, and sets the sampling factors itself, so they can be
        // changed only afterwards.
        jpeg_set_defaults(&encoder);
        jpeg_set_quality(&encoder, 90, TRUE);
        for (int i = 0; i < 3; ++i) {
            // Chroma resolution follows from the ratio of the factors: luma 2 by 2 with chroma 1
            // by 2 gives half the width and the full height.
            encoder.comp_info[i].h_samp_factor = (i == 0 ? luma : chroma).horizontal;
            encoder.comp_info[i].v_samp_factor = (i == 0 ? luma : chroma).vertical;
        }
        jpeg_start_compress(&encoder, TRUE);
        while (encoder.next_scanline < encoder.image_height) {
            JSAMPROW row = rgb.data() + static_cast<size_t>(encoder.next_scanline) * film.width * 3;
            jpeg_write_scanlines(&encoder, &row, 1);
        }
        jpeg_finish_compress(&encoder);
        stream.insert(stream.end(), image, image + bytes);
        std::free(image);
    }
    jpeg_destroy_compress(&encoder);
    return stream;
}
