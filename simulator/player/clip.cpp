#include "simulator/player/clip.h"

#include <stdexcept>

#include "mmd/guid.h"
#include "simulator/bitstream/jpeg_syntax.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/h264_records.h"

namespace sim {
namespace {

using mmd::operator""_guid;

constexpr VideoStream kH264{.profile = "1b81be68-a0c7-11d3-b984-00c04f2e73c5"_guid, .reportBytes = 12};
constexpr VideoStream kJpeg{.profile = "d1c20509-ae7b-4e72-ae3b-49f88d58992f"_guid};

ByteList BytesOf(const auto& records) {
    const ByteView bytes = std::as_bytes(std::span(records));
    return {bytes.begin(), bytes.end()};
}
ByteList BytesOfOne(const auto& record) { return BytesOf(std::span(&record, 1)); }

Clip OpenH264(ByteView stream) {
    Clip clip{kH264, {}};
    const H264Clip film(stream);
    for (const H264Clip::Picture& picture : film.Pictures()) {
        const H264Records records = DescribePicture(film, clip.pictures.size());
        const h264::SequenceSet& sequence = picture.sequence;
        clip.pictures.push_back({picture,
                                 sequence.Width(),
                                 sequence.Height(),
                                 sequence.Width() - sequence.cropRight,
                                 sequence.Height() - sequence.cropBottom,
                                 {{BufferKind::Parameters, BytesOfOne(records.parameters)},
                                  {BufferKind::Matrices, BytesOfOne(records.matrices)},
                                  {BufferKind::Bitstream, records.bitstream},
                                  {BufferKind::SliceControl, BytesOf(records.slices)}}});
    }
    return clip;
}

/// Picture parameters of Motion JPEG name nothing but the size.
ByteList DescribeImage(const jpeg::FrameHeader& header) {
    constexpr size_t kSize = 44, kWidthMinus1 = 8, kHeightMinus1 = 10;
    ByteList parameters(kSize);
    const auto put = [&parameters](size_t at, uint32_t value) {
        parameters[at] = static_cast<std::byte>(value);
        parameters[at + 1] = static_cast<std::byte>(value >> 8);
    };
    put(kWidthMinus1, header.width - 1);
    put(kHeightMinus1, header.height - 1);
    return parameters;
}

Clip OpenJpeg(ByteView stream) {
    constexpr uint8_t kBothHalved = 0x22;
    Clip clip{kJpeg, {}};
    for (const ByteView image : jpeg::SplitImages(stream)) {
        const jpeg::FrameHeader header = jpeg::ReadFrameHeader(image).value();
        if (header.sampling.at(0) != kBothHalved) clip.stream.format = kYuy2;
        const PicturePlace place{.shown = clip.pictures.size(), .surface = 0};
        clip.pictures.push_back({place,
                                 header.width,
                                 header.height,
                                 header.width,
                                 header.height,
                                 {{BufferKind::Parameters, DescribeImage(header)},
                                  {BufferKind::Bitstream, {image.begin(), image.end()}}}});
    }
    return clip;
}

}  // namespace

Clip OpenClip(const std::string& name) {
    const ByteList stream = LoadClip(name);
    if (name.ends_with(".h264")) return OpenH264(stream);
    if (name.ends_with(".mjpeg")) return OpenJpeg(stream);
    throw std::runtime_error("no decoder for " + name);
}

}  // namespace sim
