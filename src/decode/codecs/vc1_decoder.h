#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/codecs/vld_decoder_base.h"
#include "mmd/vc1_records.h"

namespace mmd {

/// What the engine reads about a VC-1 picture. `display` and `tools` have syntax elements, from bit 0 on.
struct Vc1PictureRecord {
    enum Profile : uint32_t { kSimple = 0, kMain = 1, kAdvanced = 2 };

    uint32_t profile = kMain;
    uint32_t reserved4 = 0;
    /// Bit 1 PSF, 3 FINTERPFLAG, 4 TFCNTRFLAG, 5 INTERLACE, 6 PULLDOWN, 7 POSTPROCFLAG, 8 a chosen profile.
    uint32_t display = 0;
    /// Bit 0 VSTRANSFORM, 1-2 DQUANT, 3 EXTENDED_MV, 4 FASTUVMC, 5 LOOPFILTER, 6 REFDIST_FLAG,
    /// 7 PANSCAN_FLAG, 8 EXTENDED_DMV, 9-10 QUANTIZER, 11 OVERLAP, 16-18 MAXBFRAMES, 19 RANGERED,
    /// 20 SYNCMARKER, 21 MULTIRES, 24-31 range mapping.
    uint32_t tools = 0;
    uint32_t structure = 0;  ///< 1 top field, 2 bottom field, 3 frame
    uint32_t chromaFormat = 0;
    // Surfaces by the index that the application gave them; 0xFFFF for no reference.
    uint16_t picture = 0;
    uint16_t deblockedPicture = 0;
    uint16_t forwardReference = 0;
    uint16_t backwardReference = 0;
    uint32_t quantizer = 0;  ///< bit 5 of `HostVc1Parameters::quantizer`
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

    // Of the present picture.
    bool isAdvanced_ = false;      ///< it is coded in the advanced profile
    bool choosesProfile_ = false;  ///< the application says which profile the engine should assume
    Vc1PictureRecord record_;
};

}  // namespace mmd
