#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/h264_records.h"
#include "decode/scaler_coefficients.h"
#include "decode/vld_decoder_base.h"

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

    Status SetScaledOutputSize(uint32_t width, uint32_t height) override;

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    DecodeMessage::Opening DescribeStream() const override;
    PictureStatus DescribePicture() const override;
    Status AllocateCodecBuffers() override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    bool UsesInternalTargets() const override;

    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    bool IsPictureComplete() const override;
    Status FinalizeMessage() override;

    bool IsNewEngine() const { return codec_ == EngineCodec::NewH264; }
    uint32_t ViewCount() const { return views_ == Views::None ? 1 : 2; }
    uint64_t CountMacroblocks() const;
    void SetLevel(uint32_t level);
    uint64_t GetWorkBytes() const;

    Status TakeParameters(std::span<const std::byte> data);
    void TakeSize(const HostH264Parameters& parameters);
    void TakeReferenceFrames(uint32_t count);
    void TakeLevel(const HostH264Parameters& parameters);

    const Views views_;
    const bool keepsMemory_;  ///< whatever the stream turns out to need
    uint32_t level_ = 0;
    uint32_t level51Mode_ = 0;  ///< 0: no level above 4.1; 2: large pictures have 5.1
    /// As the latest picture has it; nothing before the first one.
    std::optional<uint32_t> referenceFrames_;
    uint32_t memoryFrames_ = 0;  ///< the reference pictures that the engine has memory for

    HostH264Status status_;  ///< of the present picture
    HostH264Matrices matrices_;
    bool hasZigZagLists_ = false;
    H264PictureRecord record_;
    ScalerCoefficients coefficients_;
};

}  // namespace mmd
