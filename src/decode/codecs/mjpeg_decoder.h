#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/codecs/jpeg_headers.h"
#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// Decodes Motion JPEG, where each picture is an image of its own. The engine wants complete images, so those
/// that come without tables get the ones that the stream has sent before, or the usual ones. It writes NV12
/// or YUY2, whichever is closer to the stream's sampling; a target of the other format needs a conversion.
class MjpegDecoder final : public VldDecoderBase {
public:
    MjpegDecoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height);

    bool NeedsIntermediateOutput(const VideoSurface* renderTarget) override;
    bool Writes(SurfaceFormat format) const override {
        return format == GetOutputFormat() || DecoderBase::Writes(format);
    }
    SurfaceFormat GetOutputFormat() const override { return outputFormat_.value_or(SurfaceFormat::NV12); }
    PlaneRole GetOutputLines() const override { return lines_; }
    void FitOutput(VideoSurface& surface) const override;

private:
    /// Segments that images may lack.
    class Tables {
    public:
        static bool Fit(std::span<const JpegSegment> segments);
        void Assign(std::span<const JpegSegment> segments);
        void Clear() { bytes_ = 0; }
        std::span<const std::byte> Bytes() const { return std::span(data_).first(bytes_); }

    private:
        static constexpr size_t kMostBytes = 6656;

        std::array<std::byte, kMostBytes> data_;
        size_t bytes_ = 0;
    };

    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;
    void WriteTargetDescription(VideoSurface& target) override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    Status TakeFrame(JpegSegment header);
    Status TakeTables(const JpegHeaders& headers);

    std::optional<SurfaceFormat> outputFormat_;  ///< as the latest image needs it
    PlaneRole lines_ = PlaneRole::Frame;         ///< that the picture fills
    uint32_t imageWidth_ = 0;
    uint32_t imageHeight_ = 0;
    Tables huffmanTables_;
    Tables quantizationTables_;
};

}  // namespace mmd
