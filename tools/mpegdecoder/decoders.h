#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "simulator/gpu/engines/mpeg_protocol.h"

using Bytes = std::vector<uint8_t>;

struct Picture {
    uint32_t width = 0, height = 0;
    Bytes samples;  ///< Y, Cb, Cr without gaps

    void Append(const uint8_t* plane, size_t stride, uint32_t columns, uint32_t rows);
};

/// Decodes frames and fields one by one, each from the reference frames that the request names, and keeps
/// every frame under its number.
class Mpeg2Pictures {
public:
    Mpeg2Pictures();
    ~Mpeg2Pictures();
    Mpeg2Pictures(const Mpeg2Pictures&) = delete;
    Mpeg2Pictures& operator=(const Mpeg2Pictures&) = delete;

    /// Nothing when the data are no picture. Frames that it never had are grey.
    std::vector<Picture> Decode(const sim::MpegRequest& request, Bytes stream);

private:
    struct Frame {
        uint32_t width = 0, height = 0;  ///< whole macroblocks
        Bytes samples;
    };

    Frame& Prepare(uint32_t number, uint32_t width, uint32_t height);
    void Offer(Frame& frame);

    struct mpeg2dec_s* decoder_;
    std::map<uint32_t, Frame> frames_;
};

std::vector<Picture> DecodeMpeg2Film(Bytes stream);

/// Decodes a stream in the order in which it comes.
class Mpeg4Pictures {
public:
    Mpeg4Pictures();
    ~Mpeg4Pictures();
    Mpeg4Pictures(const Mpeg4Pictures&) = delete;
    Mpeg4Pictures& operator=(const Mpeg4Pictures&) = delete;

    /// What comes out by the stream's end; with `flush` also what would wait for further pictures.
    std::vector<Picture> Decode(Bytes stream, bool flush);

private:
    void* decoder_ = nullptr;
};
