/*
 * Encodes films as VP9 with libvpx, in one pass or two, into a stream of packets that each follow
 * their length. CodeVp9 builds a new coder for each pass, feeds it the pictures of all films and
 * flushes it; the statistics of a first pass configure the second. Films after the first continue
 * on the same coder with a changed size.
 */
#include <stdexcept>
#include <vpx/vp8cx.h>
#include <vpx/vpx_encoder.h>

#include "coders.h"
#include "planes.h"

namespace {

class Vp9Coder {
public:
    Vp9Coder(const Film& film, const Vp9Tools& tools, vpx_enc_pass pass, const Bytes& firstPass) {
        vpx_codec_iface_t* const codec = vpx_codec_vp9_cx();
        Check(vpx_codec_enc_config_default(codec, &config_, 0), "has no defaults");
        config_.g_w = static_cast<unsigned>(film.width);
        config_.g_h = static_cast<unsigned>(film.height);
        config_.g_timebase = {1, 25};
        config_.g_threads = 1;
        config_.g_pass = pass;
        // Two-pass coding may look 16 pictures ahead, which hidden pictures need; a single pass
        // returns each picture without delay.
        config_.g_lag_in_frames = pass == VPX_RC_ONE_PASS ? 0 : 16;
        config_.g_error_resilient = tools.errorResilient ? VPX_ERROR_RESILIENT_DEFAULT : 0;
        config_.rc_end_usage = VPX_Q;
        config_.kf_max_dist = static_cast<unsigned>(tools.keyDistance);
        // Only a pointer is stored here, so `firstPass` has to outlive the coder's use of it. It
        // is empty except in the last pass.
        config_.rc_twopass_stats_in = {const_cast<uint8_t*>(firstPass.data()), firstPass.size()};
        const bool isDeep = tools.bitDepth > 8;
        // Profile 2 is the one for 4:2:0 with more than 8 bits.
        config_.g_profile = isDeep ? 2 : 0;
        config_.g_bit_depth = isDeep ? VPX_BITS_10 : VPX_BITS_8;
        config_.g_input_bit_depth = static_cast<unsigned>(tools.bitDepth);
        Check(vpx_codec_enc_init(&coder_, codec, &config_, isDeep ? VPX_CODEC_USE_HIGHBITDEPTH : 0),
              "refused " + film.title);
        // Controls act on an initialised coder, so they come after the init call.
        Set(VP8E_SET_CPUUSED, 3);
        Set(VP8E_SET_CQ_LEVEL, tools.quantizer);
        Set(VP8E_SET_ENABLEAUTOALTREF, tools.hiddenLayers);
        Set(VP9E_SET_TILE_COLUMNS, tools.log2TileColumns);
        Set(VP9E_SET_TILE_ROWS, tools.log2TileRows);
        Set(VP9E_SET_AQ_MODE, tools.adaptiveQuantizer);
    }
    ~Vp9Coder() { vpx_codec_destroy(&coder_); }
    Vp9Coder(const Vp9Coder&) = delete;
    Vp9Coder& operator=(const Vp9Coder&) = delete;

    void Resize(const Film& film) {
        // The other settings stay as the constructor left them in `config_`.
        config_.g_w = static_cast<unsigned>(film.width);
        config_.g_h = static_cast<unsigned>(film.height);
        Check(vpx_codec_enc_config_set(&coder_, &config_), "refused another size");
    }

    void Code(const YuvPicture& picture, int bitDepth) {
        const bool isDeep = bitDepth > 8;
        vpx_image_t* const image =
            vpx_img_alloc(nullptr, isDeep ? VPX_IMG_FMT_I42016 : VPX_IMG_FMT_I420,
                          static_cast<unsigned>(picture.width), static_cast<unsigned>(picture.height), 32);
        if (!image) throw std::bad_alloc();
        // The image format says only that samples take 16-bit words; the depth actually used is
        // given here.
        image->bit_depth = static_cast<unsigned>(bitDepth);
        WritePlanes(picture, image->planes, image->stride, isDeep);
        Encode(image);
        vpx_img_free(image);
    }
    void Flush() {
        size_t before;
        // One call without a picture may not empty the coder, so this repeats until a call adds
        // nothing. The sum covers both kinds of pass, as a first pass yields statistics and the
        // others packets.
        do {
            before = packets.size() + statistics.size();
            Encode(nullptr);
        } while (packets.size() + statistics.size() != before);
    }

    Bytes packets, statistics;

private:
    static void Check(vpx_codec_err_t result, const std::string& what) {
        if (result != VPX_CODEC_OK) throw std::runtime_error("libvpx " + what);
    }
    void Set(int control, int value) {
        Check(vpx_codec_control_(&coder_, control, value), "lacks a control");
    }

    void Encode(const vpx_image_t* image) {
        // Times must keep rising, so `time_` runs on across a change of size. One unit is 1/25 s,
        // the length of a picture.
        Check(vpx_codec_encode(&coder_, image, time_++, 1, 0, VPX_DL_GOOD_QUALITY), "refused a picture");
        vpx_codec_iter_t next = nullptr;
        // The library keeps a packet's memory only until the next encoding call, so the bytes are
        // copied at once.
        while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(&coder_, &next)) {
            if (packet->kind == VPX_CODEC_CX_FRAME_PKT) {
                AppendPacket(packets, packet->data.frame.buf, packet->data.frame.sz);
            } else if (packet->kind == VPX_CODEC_STATS_PKT) {
                const auto* const data = static_cast<const uint8_t*>(packet->data.twopass_stats.buf);
                statistics.insert(statistics.end(), data, data + packet->data.twopass_stats.sz);
            }
        }
    }

    vpx_codec_enc_cfg_t config_{};
    vpx_codec_ctx_t coder_{};
    vpx_codec_pts_t time_ = 0;
};

}  // namespace

void AppendPacket(Bytes& stream, const void* data, size_t size) {
    const auto length = static_cast<uint32_t>(size);
    // The length comes first as four bytes, lowest first: 300 becomes 2C 01 00 00. Sizes have to
    // fit in 32 bits.
    for (uint32_t shift = 0; shift < 32; shift += 8) stream.push_back(static_cast<uint8_t>(length >> shift));
    const auto* const bytes = static_cast<const uint8_t*>(data);
    stream.insert(stream.end(), bytes, bytes + size);
}

Bytes CodeVp9(const std::vector<Film>& films, const Vp9Tools& tools) {
    const auto run = [&](vpx_enc_pass pass, const Bytes& firstPass) {
        Vp9Coder coder(films.front(), tools, pass, firstPass);
        for (const Film& film : films) {
            // Compares addresses, because the constructor has already set the size of the first
            // film. `films` must not be empty.
            if (&film != &films.front()) coder.Resize(film);
            for (int i = 0; i < film.pictures; ++i)
                coder.Code(film.Draw(i).Yuv(tools.bitDepth), tools.bitDepth);
        }
        coder.Flush();
        return pass == VPX_RC_FIRST_PASS ? std::move(coder.statistics) : std::move(coder.packets);
    };
    if (tools.hiddenLayers == 0) return run(VPX_RC_ONE_PASS, {});
    // The inner run finishes first, and its temporary result lives until the outer one has
    // returned.
    return run(VPX_RC_LAST_PASS, run(VPX_RC_FIRST_PASS, {}));
}
