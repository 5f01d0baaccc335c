#include <functional>
#include <memory>

#include "decoders.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

/// Splits a stream into pictures and calls `take` with the data of each, which are valid only during the
/// call.
void Split(AVCodecID codec, Bytes stream, const std::function<void(const uint8_t*, int)>& take) {
    const auto size = static_cast<int>(stream.size());
    stream.resize(stream.size() + AV_INPUT_BUFFER_PADDING_SIZE);
    const std::unique_ptr<AVCodecContext, void (*)(AVCodecContext*)> context(
        avcodec_alloc_context3(avcodec_find_decoder(codec)), [](auto* it) { avcodec_free_context(&it); });
    const std::unique_ptr<AVCodecParserContext, void (*)(AVCodecParserContext*)> parser(av_parser_init(codec),
                                                                                        av_parser_close);
    // The parser returns the last picture only when it is called once more at the end.
    for (int at = 0, isLast = 0; !isLast;) {
        isLast = at == size;
        uint8_t* picture = nullptr;
        int bytes = 0;
        at += av_parser_parse2(parser.get(), context.get(), &picture, &bytes, stream.data() + at, size - at,
                               AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
        if (bytes > 0) take(picture, bytes);
    }
}

}  // namespace

std::vector<Picture> DecodeInCodingOrder(Bytes stream) {
    PictureDecoder decoder({.kind = sim::DecoderRequest::H264Picture});
    std::vector<Picture> film;
    Split(AV_CODEC_ID_H264, std::move(stream), [&](const uint8_t* data, int bytes) {
        film.push_back(decoder.Decode({data, data + bytes}, false));
        if (!decoder.Trouble().empty()) throw Damage(decoder.Trouble());
    });
    return film;
}

std::vector<Picture> DecodeFilm(bool isHevc, Bytes stream) {
    const AVCodecID codec = isHevc ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(codec));
    context->thread_count = 1;
    // Newer versions otherwise drop HEVC pictures that lack references.
    if (isHevc) context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    context->strict_std_compliance =
        FF_COMPLIANCE_STRICT;  // otherwise it guesses how many pictures to hold back for reordering
    if (avcodec_open2(context, nullptr, nullptr) < 0) throw std::runtime_error("no decoder");
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    std::vector<Picture> film;
    const auto decode = [&](const AVPacket* data) {
        avcodec_send_packet(context, data);
        for (; avcodec_receive_frame(context, frame) == 0; av_frame_unref(frame)) {
            film.push_back(Copy(*frame, frame->width, frame->height));
        }
    };
    Split(codec, std::move(stream), [&](const uint8_t* data, int bytes) {
        packet->data = const_cast<uint8_t*>(data);
        packet->size = bytes;
        decode(packet);
    });
    decode(nullptr);
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
    return film;
}
