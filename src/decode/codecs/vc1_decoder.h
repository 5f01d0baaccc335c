#pragma once

#include <cstddef>
#include <cstdint>

#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// What the engine reads about a VC-1 picture. Comments have the standard's names of syntax elements. Where a
/// field has several, the first is in the lowest bit, and a number in brackets says how many bits one has:
/// "VSTRANSFORM, DQUANT (2)" are bit 0, and bits 1 and 2.
struct Vc1PictureRecord {
    enum Profile : uint32_t { kSimple = 0, kMain = 1, kAdvanced = 2 };

    struct Display {
        uint32_t reserved0 : 1 = 0;
        /// PSF, (unused), FINTERPFLAG, TFCNTRFLAG, INTERLACE, PULLDOWN, POSTPROCFLAG; only advanced profile
        uint32_t elements : 7 = 0;
        uint32_t choosesProfile : 1 = 0;  ///< the application has chosen `profile`
        uint32_t reserved9 : 23 = 0;
    };
    struct Tools {
        uint32_t sequence : 6 = 0;     ///< VSTRANSFORM, DQUANT (2), EXTENDED_MV, FASTUVMC, LOOPFILTER
        uint32_t entryPoint : 2 = 0;   ///< REFDIST_FLAG, PANSCAN_FLAG; only the advanced profile
        uint32_t extendedDmv : 1 = 0;  ///< EXTENDED_DMV; only the advanced profile
        uint32_t quantizer : 2 = 0;    ///< QUANTIZER
        uint32_t overlap : 1 = 0;      ///< OVERLAP
        uint32_t reserved12 : 4 = 0;
        uint32_t mainSequence : 6 = 0;  ///< MAXBFRAMES (3), RANGERED, SYNCMARKER, MULTIRES; not advanced
        uint32_t reserved22 : 2 = 0;
        uint32_t rangeMapping : 8 = 0;
    };

    uint32_t profile = kMain;
    uint32_t reserved4 = 0;
    Display display{};
    Tools tools{};
    uint32_t structure = 0;  ///< 1 top field, 2 bottom field, 3 frame
    uint32_t chromaFormat = 0;
    // Surfaces by the index that the application gave them; 0xFFFF for no reference.
    uint16_t picture = 0;
    uint16_t deblockedPicture = 0;
    uint16_t forwardReference = 0;
    uint16_t backwardReference = 0;
    uint32_t quantizer = 0;  ///< `kQuantizerBit` of `HostVc1Parameters::quantizer`

    static constexpr uint32_t kQuantizerBit = 0x20;  ///< what the engine reads in it isn't known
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
