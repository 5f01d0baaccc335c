#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

#include "simulator/gpu/engines/decoder_protocol.h"

using Bytes = std::vector<uint8_t>;

/// Thrown when data can't be decoded to a picture; says why.
struct Damage : std::runtime_error {
    using runtime_error::runtime_error;
};

/// A decoded picture.
struct Picture {
    uint32_t width = 0, height = 0, bitDepth = 8;
    bool isDamaged = false;
    Bytes samples;  ///< the planes Y, Cb and Cr without padding

    /// Appends a plane without its padding; `columns` is counted in bytes.
    void Append(const uint8_t* plane, size_t stride, uint32_t columns, uint32_t rows);
};

Picture Copy(const struct AVFrame& frame, int width, int height);

/// Decodes one stream picture by picture with FFmpeg, on behalf of a simulated decode engine. Like a GPU's
/// decoder it returns each picture at once, in coding order.
class PictureDecoder {
public:
    /// What the decoder must know before the first picture.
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

    /// Throws `Damage` if part of the picture is missing and the decoder had nothing to conceal it with.
    /// Decoding can go on with the next picture.
    Picture Decode(Bytes stream, bool isSecondField);
    /// What is damaged in the last picture, or which reference it lacks; empty if it is fine.
    const std::string& Trouble() const;

private:
    void Free();
    /// FFmpeg doesn't report every missing slice: the blocks then keep what was in memory. So before
    /// decoding, a mark is written into each block; a mark that is still there afterwards shows a missing
    /// block.
    void MarkBlocks(const struct AVFrame& frame);
    bool IsMarked(const uint8_t* at) const;
    bool LacksBlocks(bool hasBothFields) const;
    /// Removes the marks that are left in the last picture, as the next ones may refer to it.
    void LeaveTarget();

    struct AVCodecContext* context_ = nullptr;
    struct AVPacket* packet_ = nullptr;
    struct AVFrame* output_ = nullptr;
    struct AVFrame* target_ = nullptr;  ///< the last picture
    int width_ = 0, height_ = 0;        ///< of that picture
    bool isNew_ = false;                ///< whether the current data began a new picture
    bool takesLast_ =
        false;  ///< if FFmpeg allocates several pictures for the data, the last one counts, not the first
    bool takesFrames_ = false;  ///< data always contain both fields
    Mark mark_{17, 233, 94, 3, 178, 61, 140, 29};
    std::vector<Mark> covered_;  ///< the samples that the marks have replaced
};

/// Decodes a whole H.264 or HEVC stream; returns the pictures in output order.
std::vector<Picture> DecodeFilm(bool isHevc, Bytes stream);
/// Decodes a whole H.264 stream; returns the pictures in coding order.
std::vector<Picture> DecodeInCodingOrder(Bytes stream);
