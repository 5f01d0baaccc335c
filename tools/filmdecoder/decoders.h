#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

#include "simulator/gpu/engines/decoder_protocol.h"

using Bytes = std::vector<uint8_t>;

/// Why data are no picture.
struct Damage : std::runtime_error {
    using runtime_error::runtime_error;
};

struct Picture {
    uint32_t width = 0, height = 0, bitDepth = 8;
    Bytes samples;  ///< Y, Cb, Cr without gaps

    /// `columns` in bytes.
    void Append(const uint8_t* plane, size_t stride, uint32_t columns, uint32_t rows);
};

Picture Copy(const struct AVFrame& frame, int width, int height);

/// Decodes one stream picture by picture. Each comes out at once, whatever others are shown before it.
class PictureDecoder {
public:
    /// What a stream may need before its first picture.
    struct Start {
        sim::DecoderRequest::Kind kind{};
        uint32_t width = 0, height = 0;
        Bytes header{};
        bool operator==(const Start&) const = default;
    };

    explicit PictureDecoder(const Start& start);
    ~PictureDecoder();
    PictureDecoder(const PictureDecoder&) = delete;
    PictureDecoder& operator=(const PictureDecoder&) = delete;

    /// Throws when the data are damaged or beyond the decoder. It can go on with the next ones.
    Picture Decode(Bytes stream, bool isSecondField);
    /// What the last picture refers to and nobody sent; empty if nothing.
    const std::string& Missing() const;

private:
    void Free();

    struct AVCodecContext* context_ = nullptr;
    struct AVPacket* packet_ = nullptr;
    struct AVFrame* output_ = nullptr;
    struct AVFrame* target_ = nullptr;  ///< where the last picture went
    bool isNew_ = false;                ///< the target, since the data came
    bool takesLast_ = false;            ///< of the targets that the data need; else the first one
};

/// Whole streams of H.264 or HEVC, in output order.
std::vector<Picture> DecodeFilm(bool isHevc, Bytes stream);
/// The same for H.264 in the order in which pictures are coded.
std::vector<Picture> DecodeInCodingOrder(Bytes stream);