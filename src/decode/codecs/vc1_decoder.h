#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/codecs/vld_decoder_base.h"
#include "mmd/vc1_records.h"

namespace mmd {

/// What the engine gets of a VC-1 picture. Most of it are the application's bits in another order.
struct Vc1PictureRecord {
    enum Profile : uint32_t { kSimple = 0, kMain = 1, kAdvanced = 2 };

    uint32_t profile = kMain;
    uint32_t reserved4 = 0;
    uint32_t display = 0;
    uint32_t tools = 0;
    uint32_t structure = 0;
    uint32_t chromaFormat = 0;
    uint16_t picture = 0;
    uint16_t deblockedPicture = 0;
    uint16_t forwardReference = 0;
    uint16_t backwardReference = 0;
    uint32_t quantizer = 0;
};
static_assert(sizeof(Vc1PictureRecord) == 36 && offsetof(Vc1PictureRecord, quantizer) == 32);

/// Decodes VC-1 of all profiles from its bitstream.
class Vc1Decoder final : public VldDecoderBase {
public:
    Vc1Decoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    bool isAdvanced_ = false;
    bool choosesProfile_ = false;  ///< the application, for the engine
    Vc1PictureRecord record_;
};

}  // namespace mmd
