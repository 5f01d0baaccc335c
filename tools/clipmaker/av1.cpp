/*
 * Encodes a film to AV1 with libaom and gathers the compressed frames in one buffer of packets.
 * CodeAv1 draws the pictures in order, converts each to YUV at the chosen bit depth and hands it
 * to an Av1Coder, which owns the encoder context and appends to `packets` whatever the encoder
 * releases. The encoder may hold pictures back for its lookahead, so `packets` is complete only
 * after Flush has followed the last picture.
 */
#include <aom/aom_encoder.h>
#include <aom/aomcx.h>
#include <stdexcept>

#include "coders.h"
#include "planes.h"

namespace {

void Check(aom_codec_err_t result, const std::string& what) {
    if (result != AOM_CODEC_OK) throw std::runtime_error("libaom " + what);
}

class Av1Coder {
public:
    Av1Coder(const Film& film, const Av1Settings& settings) : bitDepth_(settings.bitDepth) {
        aom_codec_iface_t* const codec = aom_codec_av1_cx();
        aom_codec_enc_cfg_t config;
        Check(aom_codec_enc_config_default(codec, &config, AOM_USAGE_GOOD_QUALITY), "has no defaults");
        config.g_w = static_cast<unsigned>(film.width);
        config.g_h = static_cast<unsigned>(film.height);
        config.g_timebase = {1, 25};
        config.g_threads = 1;
        config.g_lag_in_frames = settings.lookahead;
        config.g_limit = static_cast<unsigned>(film.pictures);
        config.g_error_resilient = settings.errorResilient;
        config.rc_end_usage = AOM_Q;
        config.monochrome = settings.monochrome;
        config.kf_max_dist = settings.keyDistance;
        // The same test, more than 8 bits, also picks the init flag, the image format and the
        // sample width in Code. These must agree, or the encoder would misread the planes.
        config.g_bit_depth = bitDepth_ > 8 ? AOM_BITS_10 : AOM_BITS_8;
        config.g_input_bit_depth = static_cast<unsigned>(bitDepth_);
        if (settings.superResolution != 0) {
            config.rc_superres_mode = AOM_SUPERRES_FIXED;
            // The denominator counts eighths: 16 codes the picture at 8/16, half its width. Key
            // pictures have a field of their own and get the same value.
            config.rc_superres_denominator = config.rc_superres_kf_denominator = settings.superResolution;
        }
        Check(aom_codec_enc_init(&coder_, codec, &config, bitDepth_ > 8 ? AOM_CODEC_USE_HIGHBITDEPTH : 0),
              "refused " + film.title);
        // Named options go to an encoder that is already initialised, so they come after
        // aom_codec_enc_init and override what the configuration set.
        ForEachOption(settings.options, [this](const std::string& name, const std::string& value) {
            Check(aom_codec_set_option(&coder_, name.c_str(), value.c_str()),
                  "does not know " + name + "=" + value);
        });
    }
    ~Av1Coder() { aom_codec_destroy(&coder_); }
    Av1Coder(const Av1Coder&) = delete;
    Av1Coder& operator=(const Av1Coder&) = delete;

    void Code(const YuvPicture& picture) {
        aom_image_t* const image =
            aom_img_alloc(nullptr, bitDepth_ > 8 ? AOM_IMG_FMT_I42016 : AOM_IMG_FMT_I420,
                          static_cast<unsigned>(picture.width), static_cast<unsigned>(picture.height), 32);
        if (!image) throw std::bad_alloc();
        WritePlanes(picture, image->planes, image->stride, bitDepth_ > 8);
        Encode(image);
        aom_img_free(image);
    }
    void Flush() {
        // A null picture tells libaom that the input has ended. One call need not release
        // everything, so this repeats until a call adds no packet.
        while (Encode(nullptr)) {
        }
    }

    Bytes packets;

private:
    // Returns whether this call added output. False is normal while the lookahead fills; only
    // Flush uses the result, as its stop condition.
    bool Encode(const aom_image_t* image) {
        Check(aom_codec_encode(&coder_, image, time_++, 1, 0), "refused a picture");
        aom_codec_iter_t next = nullptr;
        const size_t before = packets.size();
        while (const aom_codec_cx_pkt_t* packet = aom_codec_get_cx_data(&coder_, &next)) {
            if (packet->kind != AOM_CODEC_CX_FRAME_PKT) continue;
            AppendPacket(packets, packet->data.frame.buf, packet->data.frame.sz);
        }
        return packets.size() != before;
    }

    const int bitDepth_;
    aom_codec_ctx_t coder_{};
    aom_codec_pts_t time_ = 0;
};

}  // namespace

Bytes CodeAv1(const Film& film, const Av1Settings& settings) {
    Av1Coder coder(film, settings);
    for (int i = 0; i < film.pictures; ++i) coder.Code(film.Draw(i).Yuv(settings.bitDepth));
    coder.Flush();
    // A member of a local object isn't moved implicitly on return, so without std::move the whole
    // buffer would be copied.
    return std::move(coder.packets);
}
