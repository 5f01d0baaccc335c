#pragma once

#include <array>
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
    bool isDamaged = false;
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

    using Mark = std::array<uint8_t, 8>;

    explicit PictureDecoder(const Start& start);
    ~PictureDecoder();
    PictureDecoder(const PictureDecoder&) = delete;
    PictureDecoder& operator=(const PictureDecoder&) = delete;

    /// Throws when some of the picture is missing and the decoder had nothing to put there. It can go on with
    /// the next ones.
    Picture Decode(Bytes stream, bool isSecondField);
    /// What is damaged in the last picture, or what it refers to and nobody sent; empty if nothing.
    const std::string& Trouble() const;

private:
    void Free();
    /// Nobody is told of some slices that never came: their blocks keep what was in memory. So each block
    /// gets a mark, and who finds it later knows.
    void MarkBlocks(const struct AVFrame& frame);
    bool IsMarked(const uint8_t* at) const;
    bool LacksBlocks(bool hasBothFields) const;
    /// The next pictures may refer to it, marks or not.
    void LeaveTarget();

    struct AVCodecContext* context_ = nullptr;
    struct AVPacket* packet_ = nullptr;
    struct AVFrame* output_ = nullptr;
    struct AVFrame* target_ = nullptr;  ///< where the last picture went
    int width_ = 0, height_ = 0;        ///< of that picture
    bool isNew_ = false;                ///< the target, since the data came
    bool takesLast_ = false;            ///< of the targets that the data need; else the first one
    bool takesFrames_ = false;          ///< always both fields at once
    Mark mark_{17, 233, 94, 3, 178, 61, 140, 29};
    std::vector<Mark> covered_;  ///< what is below the marks
};

/// Whole streams of H.264 or HEVC, in output order.
std::vector<Picture> DecodeFilm(bool isHevc, Bytes stream);
/// The same for H.264 in the order in which pictures are coded.
std::vector<Picture> DecodeInCodingOrder(Bytes stream);