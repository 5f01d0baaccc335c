#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <iterator>
#include <string_view>

#include "decoders.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/pixdesc.h>
}

namespace {

/// What the library complained of. It hands out damaged pictures and tells people only.
thread_local std::string trouble;
/// The same about pictures that are not there. It takes others, and often no block needs them.
thread_local std::string missing;

bool StartsWithAny(const char* format, std::initializer_list<std::string_view> starts) {
    return std::ranges::any_of(starts,
                               [format](auto start) { return std::string_view(format).starts_with(start); });
}

/// Who enters a film in its middle never had some of the pictures that he is told to forget, nor has anybody
/// those whose numbers a film leaves out. And a picture that comes twice takes its own place.
bool IsHarmless(const char* format) {
    return StartsWithAny(format, {"mmco: unref short failure", "illegal short term buffer state"});
}

bool IsAboutReferences(const char* format) {
    return StartsWithAny(format,
                         {"Missing reference picture", "reference picture missing", "Could not find ref",
                          "number of reference frames", "co located POCs unavailable"});
}

void NoteTrouble(void*, int level, const char* format, va_list values) {
    if (level > AV_LOG_ERROR || IsHarmless(format)) return;
    char text[256];
    std::vsnprintf(text, sizeof(text), format, values);
    (IsAboutReferences(format) ? missing : trouble) += text;
}

using Kind = sim::DecoderRequest::Kind;

AVCodecID CodecOf(Kind kind) {
    switch (kind) {
        case Kind::H264Picture:
            return AV_CODEC_ID_H264;
        case Kind::HevcPicture:
            return AV_CODEC_ID_HEVC;
        case Kind::Mpeg2Picture:
            return AV_CODEC_ID_MPEG2VIDEO;
        case Kind::Mpeg4Picture:
            return AV_CODEC_ID_MPEG4;
        case Kind::Vc1MainPicture:
            return AV_CODEC_ID_WMV3;
        case Kind::Vc1Picture:
            return AV_CODEC_ID_VC1;
        default:
            return AV_CODEC_ID_NONE;
    }
}

/// Nobody is told of slices that never came: their blocks keep what was in memory. So each block gets a mark,
/// in a line of either field, and who finds it later knows.
constexpr std::array<uint8_t, 8> kMark{17, 233, 94, 3, 178, 61, 140, 29};

template <typename Visit>
void ForEachMark(const AVFrame& frame, Visit visit) {
    constexpr int kSide = 16, kInside = 4;
    for (int y = kInside; y + 1 < frame.height; y += kSide) {
        for (int x = kInside; x + std::ssize(kMark) <= frame.width; x += kSide) {
            uint8_t* const first = frame.data[0] + ptrdiff_t{y} * frame.linesize[0] + x;
            visit(first, first + frame.linesize[0]);
        }
    }
}

bool LacksBlocks(const AVFrame& frame, bool hasBothFields) {
    const auto isMarked = [](const uint8_t* at) { return std::equal(kMark.begin(), kMark.end(), at); };
    bool lacksSome = false;
    ForEachMark(frame, [&](const uint8_t* top, const uint8_t* bottom) {
        lacksSome |= hasBothFields ? isMarked(top) || isMarked(bottom) : isMarked(top) && isMarked(bottom);
    });
    return lacksSome;
}

}  // namespace

PictureDecoder::PictureDecoder(const Start& start)
    : context_(avcodec_alloc_context3(avcodec_find_decoder(CodecOf(start.kind)))),
      packet_(av_packet_alloc()),
      output_(av_frame_alloc()),
      target_(av_frame_alloc()),
      takesLast_(start.kind == Kind::H264Picture) {
    context_->opaque = this;
    context_->thread_count = 1;
    context_->error_concealment = 0;
    // The standard leaves some freedom here, and this is what most encoders of MPEG-4 expect.
    if (start.kind == Kind::Mpeg4Picture) {
        context_->idct_algo = FF_IDCT_XVID;
        context_->flags |= AV_CODEC_FLAG_BITEXACT;  // or matrices are applied in a quicker way
        context_->workaround_bugs = 0;  // or it takes damage for an encoder's habit, and later pictures suffer
    }
    context_->get_buffer2 = [](AVCodecContext* context, AVFrame* frame, int flags) {
        const int result = avcodec_default_get_buffer2(context, frame, flags);
        auto& decoder = *static_cast<PictureDecoder*>(context->opaque);
        if (result < 0 || (decoder.isNew_ && !decoder.takesLast_)) return result;
        av_frame_unref(decoder.target_);
        decoder.isNew_ = true;
        ForEachMark(*frame, [](uint8_t* top, uint8_t* bottom) {
            std::ranges::copy(kMark, top);
            std::ranges::copy(kMark, bottom);
        });
        return av_frame_ref(decoder.target_, frame);
    };
    av_log_set_callback(NoteTrouble);
    context_->width = static_cast<int>(start.width);
    context_->height = static_cast<int>(start.height);
    if (!start.header.empty()) {
        const size_t size = start.header.size();
        context_->extradata = static_cast<uint8_t*>(av_mallocz(size + AV_INPUT_BUFFER_PADDING_SIZE));
        context_->extradata_size = static_cast<int>(size);
        std::ranges::copy(start.header, context_->extradata);
    }
    if (avcodec_open2(context_, nullptr, nullptr) >= 0) return;
    Free();
    throw Damage("no decoder for this header");
}

PictureDecoder::~PictureDecoder() { Free(); }

void PictureDecoder::Free() {
    av_frame_free(&target_);
    av_frame_free(&output_);
    av_packet_free(&packet_);
    avcodec_free_context(&context_);
}

const std::string& PictureDecoder::Missing() const { return missing; }

Picture PictureDecoder::Decode(Bytes stream, bool isSecondField) {
    const size_t size = stream.size();
    stream.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);
    packet_->data = stream.data();
    packet_->size = static_cast<int>(size);
    isNew_ = false;
    trouble.clear();
    missing.clear();
    if (avcodec_send_packet(context_, packet_) < 0) trouble += "no picture";
    while (avcodec_receive_frame(context_, output_) == 0) av_frame_unref(output_);
    if (!target_->data[0] || !(isNew_ || isSecondField)) trouble += "nothing to decode";
    if (trouble.empty() && LacksBlocks(*target_, isSecondField)) trouble = "a part of the picture is missing";
    if (!trouble.empty()) throw Damage(trouble);
    // Its sides may still be those of whole blocks.
    return Copy(*target_, context_->width, context_->height);
}
