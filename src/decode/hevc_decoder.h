#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/hevc_records.h"
#include "decode/scaler_coefficients.h"
#include "decode/vld_decoder_base.h"

namespace mmd {

/// Decodes HEVC. A decoder for ten bits has more memory, takes streams of eight bits too, and can have the
/// engine turn the pictures into eight bits.
class HevcDecoder final : public VldDecoderBase {
public:
    HevcDecoder(const DecodeEnvironment& environment, bool isTenBit, uint32_t width, uint32_t height);

    Status SetScaledOutputSize(uint32_t width, uint32_t height) override;

private:
    /// What the engine's memory depends on besides the size of the pictures.
    struct Sequence {
        uint32_t maxPicturesMinus1 = 0;
        uint32_t log2CodingTree = 0;
        bool hasWideSamples = false;

        bool operator==(const Sequence&) const = default;
    };

    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    DecodeMessage::Opening DescribeStream() const override;
    PictureStatus DescribePicture() const override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    bool UsesInternalTargets() const override;

    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    bool IsPictureComplete() const override;
    Status FinalizeMessage() override;

    Status TakeParameters(std::span<const std::byte> data);
    Status TakeMatrices(std::span<const std::byte> data);
    uint32_t CountReferencePictures() const;
    uint64_t GetWorkBytes() const;
    uint64_t GetTenBitWorkBytes() const;

    const bool isTenBit_;
    std::optional<Sequence> sequence_;  ///< nothing before the first picture

    HostHevcStatus status_;  ///< of the present picture
    uint32_t feedbackNumber_ = 0;
    HostHevcMatrices matrices_;
    HevcPictureRecord record_;
    ScalerCoefficients coefficients_;
};

}  // namespace mmd
