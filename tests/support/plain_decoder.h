#pragma once

#include <array>
#include <cstring>
#include <memory>
#include <span>

#include "decode/codecs/decoder_factory.h"
#include "decode/codecs/vld_decoder_base.h"
#include "gpu/decode_stream_info.h"

namespace mmd {

/// A decoder for tests of the code around decoders. Its messages lack what the simulated engine needs to
/// decode, so the engine draws a `sim::TestPicture` instead, which shows the arguments that arrived.
class PlainDecoder final : public VldDecoderBase {
public:
    static constexpr EngineCodec kCodec = EngineCodec::Vc1;
    static constexpr uint32_t kWidestPicture = 2048;

    /// Size of an entry of the status reports: the picture's number, then the engine's answer.
    static constexpr uint8_t kStatusBytes = 8;

    /// Picture parameters.
    struct Parameters {
        uint32_t number = 0;
        uint32_t width = 0;
        uint32_t height = 0;
    };
    /// Slice control for a single slice.
    static std::array<std::byte, 22> SliceOf(uint32_t bytes) {
        std::array<std::byte, 22> slice{};
        constexpr size_t kSizeInBits = 4;  // offset
        const uint32_t bits = bytes * 8;
        std::memcpy(&slice[kSizeInBits], &bits, sizeof(bits));
        return slice;
    }

    static std::unique_ptr<DecoderBase> Create(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info) {
        if (info.width > kWidestPicture) return nullptr;
        return std::make_unique<PlainDecoder>(environment, info.width, info.height);
    }
    /// The only codec for which `Find` returns no decoder.
    static constexpr CodecFlag kNoDecoder = CodecFlag::MotionJpeg;
    static DecoderCreator Find(CodecFlag codec) { return codec == kNoDecoder ? nullptr : Create; }

    PlainDecoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height)
        : VldDecoderBase(environment, kCodec, width, height) {}

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override {
        using enum DecodeMessage::Record;
        return std::make_unique<DecodeMessage>(
            MessageForm(), codec_, std::initializer_list<DecodeMessage::Record>{Picture, Stream, Output});
    }
    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override {
        Parameters parameters;
        if (data.size() != sizeof(parameters)) return {};
        std::memcpy(&parameters, data.data(), sizeof(parameters));
        const std::array<uint32_t, kStatusBytes / 4> entry{parameters.number};
        return CodedPicture{.stream = {.width = parameters.width, .height = parameters.height},
                            .width = parameters.width,
                            .height = parameters.height,
                            .status = PictureStatus::Of(parameters.number, entry)};
    }
    uint64_t GetReferenceMemorySize() const override { return uint64_t{GetWidth()} * GetHeight() * 2; }
};

}  // namespace mmd
