#pragma once

#include <gtest/gtest.h>
#include <initializer_list>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_bed.h"
#include "decode/decoder_base.h"
#include "gpu/decode_stream_info.h"
#include "mmd/mpeg2_records.h"
#include "simulator/gpu/engines/message_view.h"

namespace mmd {

template <typename Record>
std::vector<std::byte> BytesOf(const Record& record) {
    const auto bytes = std::as_bytes(std::span(&record, 1));
    return {bytes.begin(), bytes.end()};
}

inline std::vector<std::byte> ToBytes(std::initializer_list<int> values) {
    std::vector<std::byte> bytes;
    for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
    return bytes;
}

/// A decoder of the type `Decoder` with its target, and the buffers that it has built for the last picture.
template <typename Decoder>
struct DecoderStream : DecodeBed {
    template <typename... Arguments>
    explicit DecoderStream(const DecodeCaps::Traits& traits, const DecodeConfig& settings,
                           const sim::HostDescription& description, Arguments... arguments)
        : DecodeBed(traits, settings, description), decoder(environment, arguments...) {}

    void MakeTarget(uint32_t width, uint32_t height, SurfaceFormat format) {
        EXPECT_EQ(CreateSurface(environment.device, target, width, height, format,
                                PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        decoder.SetOutputSurface(target.get());
    }
    /// Passes a buffer from the application to the decoder.
    Status Send(SurfaceFormat kind, std::span<const std::byte> data) {
        const HostBuffer buffer{kind, data};
        return decoder.ExecuteBuffers({&buffer, 1});
    }
    /// Ends the picture, and builds the buffers for the engine.
    Status End() {
        const Status status = decoder.EndPicture(*target);
        return status == Status::Ok ? decoder.BuildDecodeMessage(submission) : status;
    }

    /// The contents of a buffer that the engine gets with the last picture.
    std::span<std::byte> Look(DecodeBuffer buffer) { return dx9.View(HandleOf(*submission[buffer])).bytes; }
    /// The codec's own record in the message to the engine.
    sim::ByteView Record() { return sim::MessageView::Open(Look(DecodeBuffer::Message))->Record(); }

    OwnedSurface target;
    Decoder decoder;
    DecodeSubmission submission;
};

/// The decoder of a codec, with a target of the pictures' size, and the calls of an application that decodes
/// with it. The GPU has no special features, so messages to the engine have the fixed layout.
struct CodecStream : DecodeBed {
    using Bytes = std::vector<std::byte>;

    CodecStream(CodecFlag codec, uint32_t width, uint32_t height)
        : DecodeBed({}),
          decoder(
              FindDecoderCreator(codec)(environment, {.width = width, .height = height, .codec = codec})) {
        EXPECT_EQ(CreateSurface(environment.device, target, width, height, SurfaceFormat::NV12,
                                PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        decoder->SetOutputSurface(target.get());
        EXPECT_EQ(decoder->Init(), Status::Ok);
        EXPECT_EQ(decoder->BeginPicture(), Status::Ok);
    }

    Status Send(SurfaceFormat kind, const Bytes& data) {
        const HostBuffer buffer{kind, data};
        return decoder->ExecuteBuffers({&buffer, 1});
    }
    Status SendParameters(const auto& parameters) {
        return Send(SurfaceFormat::PictureParamsData, BytesOf(parameters));
    }
    Status SendMatrices(const auto& matrices) {
        return Send(SurfaceFormat::InverseQuantizationData, BytesOf(matrices));
    }
    /// Passes a bitstream of one slice.
    Status SendSlice(const Bytes& data, uint16_t chopping = HostShortSlice::kWhole) {
        const HostSlice slice{.bits = static_cast<uint32_t>(8 * data.size()), .chopping = chopping};
        const Bytes slices = BytesOf(slice);
        const HostBuffer buffers[] = {{SurfaceFormat::BitStreamData, data},
                                      {SurfaceFormat::SliceControlData, slices}};
        return decoder->ExecuteBuffers(buffers);
    }
    /// Ends the picture, and returns its message to the engine.
    sim::MessageView End() {
        EXPECT_EQ(decoder->EndPicture(*target), Status::Ok);
        DecodeSubmission submission;
        EXPECT_EQ(decoder->BuildDecodeMessage(submission), Status::Ok);
        for (size_t i = 0; i < kDecodeBufferCount; ++i) {
            if (!submission.buffers[i]) continue;
            const auto bytes = dx9.View(HandleOf(*submission.buffers[i])).bytes;
            sent[static_cast<DecodeBuffer>(i)].assign(bytes.begin(), bytes.end());
        }
        decoder->WithdrawPicture();
        EXPECT_EQ(decoder->BeginPicture(), Status::Ok);
        return sim::MessageView::Open(sent[DecodeBuffer::Message]).value();
    }

    OwnedSurface target;
    std::unique_ptr<DecoderBase> decoder;
    std::map<DecodeBuffer, Bytes>
        sent;  ///< contents of all buffers that the engine gets with the last picture
};

}  // namespace mmd
