#pragma once

#include "decode/codecs/h264_records.h"
#include "decode/codecs/vld_decoder_base.h"
#include "decode/decode_caps.h"

namespace mmd {

/// Decodes H.264, on either of two generations of the engine. The newer one takes larger pictures, gets the
/// scaling lists in a buffer of their own as well, and can scale with filters from the library.
class H264Decoder final : public VldDecoderBase {
public:
    /// How an application describes the second view of a stereo stream.
    enum class Views : uint8_t {
        None,     ///< the stream has one view
        Stereo,   ///< by `HostH264Views` at the end of the picture parameters
        Private,  ///< by an `H264ViewRecord` in a buffer of its own, which the engine gets as it is
    };

    H264Decoder(const DecodeEnvironment& environment, Views views, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    Status AllocateCodecBuffers() override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    bool UsesInternalTargets() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    using Level51 = DecodeCaps::Level51;

    bool IsNewEngine() const { return codec_ == EngineCodec::NewH264; }
    uint32_t ViewCount() const { return views_ == Views::None ? 1 : 2; }
    void ChooseBitstreamSizes();
    uint64_t CountMacroblocks() const;
    void SetMostFrames(uint32_t level);
    uint32_t CountReferenceFrames() const;
    uint64_t GetWorkBytes() const;  ///< of the newer engine's work memory, in whatever buffer

    bool ReadViews(std::span<const std::byte> data);
    H264FrameSize ReadSize(const HostH264Parameters& parameters) const;
    uint32_t ChooseLevel(const HostH264Parameters& parameters, H264FrameSize size) const;
    CodedPicture Describe(const HostH264Parameters& parameters, H264FrameSize size) const;

    const Views views_;
    // The engine's memory for references is made for `mostFrames_` first, and then for as many as the stream
    // has. With the setting `HWWim_DisableMemSizeChange` (`hasFixedMemory_`), it is always for `mostFrames_`.
    const bool hasFixedMemory_;
    uint32_t mostFrames_ = 0;               ///< the most that the level allows for this size, in all views
    Level51 level51Mode_ = Level51::Never;  ///< when the decoder takes pictures to have a level above 4.1

    HostH264Matrices matrices_;    ///< the stream's scaling lists, as the application sent them
    bool hasZigZagLists_ = false;  ///< the application says that `matrices_` are in zig-zag order
    H264PictureRecord record_;
};

}  // namespace mmd
