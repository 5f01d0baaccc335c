/*
 * Decodes a JPEG image with libjpeg into three planes, without colour conversion or upsampling.
 * `Decode` installs its error callbacks first, since fatal errors of the library come back to its
 * `setjmp`. It then reads the header, sizes `planes_` from it and fetches raw rows of blocks.
 * Warnings don't stop it: they are counted, and the picture is returned along with a complaint.
 */
#include "simulator/gpu/engines/jpeg_picture.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <jpeglib.h>

namespace sim {
namespace {

constexpr uint32_t kMaxSide = 16384;

/// The codec library reports errors by a callback that must not return, so that jumps out of `Decode`.
struct Errors : jpeg_error_mgr {
    std::jmp_buf out;
};

void Leave(j_common_ptr decoder) { std::longjmp(static_cast<Errors*>(decoder->err)->out, 1); }
// Negative levels are warnings about corrupt data, the others mere traces. Data that end early
// also give just a warning, as the library then supplies an end marker itself.
void Count(j_common_ptr decoder, int level) { decoder->err->num_warnings += level < 0; }
void IgnoreText(j_common_ptr) {}

uint32_t DivideUp(uint32_t value, uint32_t by) { return (value + by - 1) / by; }

}  // namespace

std::optional<PlanarPicture> JpegPicture::Decode(ByteView image, Complaints& complaints) {
    jpeg_decompress_struct decoder{};
    Errors errors;
    PlanarPicture picture;
    decoder.err = jpeg_std_error(&errors);
    errors.error_exit = Leave;
    errors.emit_message = Count;
    errors.output_message = IgnoreText;
    // This must come before the first call that can fail. `decoder` starts out zeroed, so that
    // destroying it works even if its creation failed.
    if (setjmp(errors.out) != 0) {
        jpeg_destroy_decompress(&decoder);
        complaints.damage = kIsDamaged;
        return {};
    }
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, reinterpret_cast<const unsigned char*>(image.data()), image.size());
    jpeg_read_header(&decoder, TRUE);
    if (decoder.num_components != 3 || std::max(decoder.image_width, decoder.image_height) > kMaxSide) {
        jpeg_destroy_decompress(&decoder);
        complaints.damage = "the engine decodes only colour images of JPEG, and no larger ones";
        return {};
    }
    decoder.raw_data_out = TRUE;
    decoder.out_color_space = decoder.jpeg_color_space;
    jpeg_start_decompress(&decoder);

    // The codec library decodes whole rows of blocks.
    const auto blockRow = static_cast<uint32_t>(decoder.max_v_samp_factor * DCTSIZE);
    // With 4:2:0 subsampling, a row has 16 lines, so an image of 1080 lines takes 68 rows. The
    // planes then have room for 1088 lines of luma and 544 of chroma.
    const uint32_t blockRows = DivideUp(decoder.image_height, blockRow);
    for (size_t i = 0; i < planes_.size(); ++i) {
        const jpeg_component_info& component = decoder.comp_info[i];
        const size_t stride = size_t{component.width_in_blocks} * DCTSIZE;
        planes_[i].resize(stride * component.v_samp_factor * DCTSIZE * blockRows);
        picture.planes[i] = {planes_[i].data(), stride, component.downsampled_width,
                             component.downsampled_height};
    }
    rows_.resize(size_t{3} * blockRow);
    for (uint32_t done = 0; decoder.output_scanline < decoder.output_height; ++done) {
        JSAMPARRAY components[3];
        for (size_t i = 0; i < planes_.size(); ++i) {
            components[i] = rows_.data() + i * blockRow;
            const size_t count = static_cast<size_t>(decoder.comp_info[i].v_samp_factor) * DCTSIZE;
            for (size_t row = 0; row < count; ++row) {
                // A subsampled component sets only the first `count` pointers of its share of
                // `rows_`, such as 8 of 16.
                components[i][row] = planes_[i].data() + (done * count + row) * picture.planes[i].stride;
            }
        }
        jpeg_read_raw_data(&decoder, components, blockRow);
    }
    jpeg_finish_decompress(&decoder);
    if (errors.num_warnings > 0) complaints.damage = kIsDamaged;
    jpeg_destroy_decompress(&decoder);
    return picture;
}

}  // namespace sim
