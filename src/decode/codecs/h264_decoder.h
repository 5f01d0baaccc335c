#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/codecs/h264_records.h"
#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// Decodes H.264 on both generations of the engine. The newer one takes larger pictures, gets the scaling
/// lists once more in a buffer of their own, and scales with filters from the library.
class H264Decoder final : public VldDecoderBase {
public:
    /// How an application tells of a stream's second view.
    enum class Views : uint8_t {
        None,
        Stereo,   ///< in longer picture parameters
        Private,  ///< in a buffer that goes to the engine as it is
    };

    H264Decoder(const DecodeEnvironment& environment, Views views, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    DecodeMessage::Opening DescribeStream() const override;
    Status AllocateCodecBuffers() override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    bool UsesInternalTargets() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    bool IsPictureComplete() const override;
    Status FinalizeMessage() override;

    bool IsNewEngine() const { return codec_ == EngineCodec::NewH264; }
    uint32_t ViewCount() const { return views_ == Views::None ? 1 : 2; }
    uint64_t CountMacroblocks() const;
    void SetLevel(uint32_t level);
    /// The reference pictures that the engine has memory for.
    uint32_t CountMemoryFrames() const;
    uint64_t GetWorkBytes() const;

    H264FrameSize ReadSize(const HostH264Parameters& parameters) const;
    uint32_t ChooseLevel(const HostH264Parameters& parameters, H264FrameSize size);

    const Views views_;
    const bool keepsMemory_;  ///< whatever the stream turns out to need
    uint32_t level_ = 0;
    uint32_t level51Mode_ = 0;    ///< 0: no level above 4.1; 2: large pictures have 5.1
    uint32_t framesOfLevel_ = 0;  ///< the most reference pictures before the stream tells their number

    HostH264Matrices matrices_;
    bool hasZigZagLists_ = false;
    H264PictureRecord record_;
};

}  // namespace mmd
