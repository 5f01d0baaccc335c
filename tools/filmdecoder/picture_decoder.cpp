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

/// FFmpeg's error messages about the current picture. It returns damaged pictures without an error code and
/// only logs what is wrong.
thread_local std::string trouble;
/// Its messages about missing reference pictures. They are kept apart, as FFmpeg substitutes other pictures
/// and often no block uses them.
thread_local std::string missing;

constexpr char kLacksBlocks[] = "a part of the picture is missing";

bool StartsWithAny(const char* format, std::initializer_list<std::string_view> starts) {
    return std::ranges::any_of(starts,
                               [format](auto start) { return std::string_view(format).starts_with(start); });
}

/// Messages that don't mean damage. After a start in the middle of a film, or where frame numbers are
/// skipped, a stream may tell the decoder to drop reference pictures that it never had. And a picture that is
/// sent twice replaces itself.
bool IsHarmless(const char* format) {
    return StartsWithAny(format, {"mmco: unref short failure", "illegal short term buffer state"});
}

bool IsAboutReferences(const char* format) {
    return StartsWithAny(format,
                         {"Missing reference picture", "reference picture missing", "Could not find ref",
                          "number of reference frames", "co located POCs unavailable"});
}

void NoteTrouble(void*, int level, const char* format, va_list values) {
    // FFmpeg conceals missing blocks with parts of other pictures, which may happen to look right.
    if (StartsWithAny(format, {"concealing"})) trouble += kLacksBlocks;
    if (level > AV_LOG_ERROR || IsHarmless(format)) return;
    char text[256];
    std::vsnprintf(text, sizeof(text), format, values);
    (IsAboutReferences(format) ? missing : trouble) += text;
}

using Kind = sim::DecoderRequest::Kind;

AVCodecID CodecOf(Kind kind) {
    switch (kind) {
        case Kind::H264Picture: return AV_CODEC_ID_H264;
        case Kind::HevcPicture: return AV_CODEC_ID_HEVC;
        case Kind::Mpeg2Picture: return AV_CODEC_ID_MPEG2VIDEO;
        case Kind::Mpeg4Picture: return AV_CODEC_ID_MPEG4;
        case Kind::Vc1MainPicture: return AV_CODEC_ID_WMV3;
        case Kind::Vc1Picture: return AV_CODEC_ID_VC1;
        case Kind::Vp9Picture: return AV_CODEC_ID_VP9;
        default: return AV_CODEC_ID_NONE;
    }
}

/// Calls `visit` with two places in each macroblock, one in a line of each field.
template <typename Visit>
void ForEachMark(const AVFrame& frame, Visit visit) {
    constexpr int kSide = 16, kInside = 4;
    for (int y = kInside; y + 1 < frame.height; y += kSide) {
        for (int x = kInside; x + std::ssize(PictureDecoder::Mark{}) <= frame.width; x += kSide) {
            uint8_t* const first = frame.data[0] + ptrdiff_t{y} * frame.linesize[0] + x;
            visit(first, first + frame.linesize[0]);
        }
    }
}

}  // namespace

PictureDecoder::PictureDecoder(const Start& start)
    : context_(avcodec_alloc_context3(avcodec_find_decoder(CodecOf(start.kind)))),
      packet_(av_packet_alloc()),
      output_(av_frame_alloc()),
      target_(av_frame_alloc()),
      takesLast_(start.kind == Kind::H264Picture),
      takesFrames_(start.kind == Kind::Vc1Picture) {
    context_->opaque = this;
    context_->thread_count = 1;
    // Newer versions otherwise refuse HEVC pictures that lack references.
    if (start.kind == Kind::HevcPicture) context_->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    // The standard allows different inverse transforms; most MPEG-4 encoders expect Xvid's.
    if (start.kind == Kind::Mpeg4Picture) {
        context_->idct_algo = FF_IDCT_XVID;
        context_->flags |=
            AV_CODEC_FLAG_BITEXACT;  // otherwise quantisation matrices are applied in a faster, inexact way
        context_->workaround_bugs = 0;  // otherwise it takes damage for the known bug of some encoder
    }
    context_->get_buffer2 = [](AVCodecContext* context, AVFrame* frame, int flags) {
        auto& decoder = *static_cast<PictureDecoder*>(context->opaque);
        const bool isTarget = !decoder.isNew_ || decoder.takesLast_;
        if (isTarget) decoder.LeaveTarget();
        const int result = avcodec_default_get_buffer2(context, frame, flags);
        if (result < 0 || !isTarget) return result;
        decoder.isNew_ = true;
        decoder.width_ = context->width;
        decoder.height_ = context->height;
        decoder.MarkBlocks(*frame);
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

void PictureDecoder::MarkBlocks(const AVFrame& frame) {
    ++mark_[0];  // another mark than before, which a damaged picture may have passed on to later ones
    covered_.clear();
    ForEachMark(frame, [this](uint8_t* top, uint8_t* bottom) {
        for (uint8_t* const line : {top, bottom}) {
            std::copy_n(line, mark_.size(), covered_.emplace_back().begin());
            std::ranges::copy(mark_, line);
        }
    });
}

bool PictureDecoder::IsMarked(const uint8_t* at) const { return std::equal(mark_.begin(), mark_.end(), at); }

bool PictureDecoder::LacksBlocks(bool hasBothFields) const {
    bool lacksSome = false;
    ForEachMark(*target_, [&](const uint8_t* top, const uint8_t* bottom) {
        lacksSome |= hasBothFields ? IsMarked(top) || IsMarked(bottom) : IsMarked(top) && IsMarked(bottom);
    });
    return lacksSome;
}

void PictureDecoder::LeaveTarget() {
    if (!target_->data[0]) return;
    auto covered = covered_.begin();
    ForEachMark(*target_, [&](uint8_t* top, uint8_t* bottom) {
        for (uint8_t* const line : {top, bottom}) {
            if (IsMarked(line)) std::ranges::copy(*covered, line);
            ++covered;
        }
    });
    av_frame_unref(target_);
}

const std::string& PictureDecoder::Trouble() const { return trouble.empty() ? missing : trouble; }

Picture PictureDecoder::Decode(Bytes stream, bool isSecondField) {
    const size_t size = stream.size();
    stream.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);
    packet_->data = stream.data();
    packet_->size = static_cast<int>(size);
    isNew_ = false;
    trouble.clear();
    missing.clear();
    const bool isRefused = avcodec_send_packet(context_, packet_) < 0;
    while (avcodec_receive_frame(context_, output_) == 0) av_frame_unref(output_);
    if (!target_->data[0] || !(isNew_ || isSecondField)) throw Damage(trouble + "nothing to decode");
    if (LacksBlocks(isSecondField || takesFrames_)) throw Damage(trouble + kLacksBlocks);
    if (isRefused) trouble += "the picture is damaged";
    // The picture's own size may still be rounded up to whole macroblocks, and the decoder's current size may
    // already be that of the next picture.
    Picture picture = Copy(*target_, width_, height_);
    picture.isDamaged = !trouble.empty();
    return picture;
}
