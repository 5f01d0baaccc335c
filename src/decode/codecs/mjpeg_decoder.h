#pragma once

#include <array>

#include "decode/codecs/jpeg_headers.h"
#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// Decodes Motion JPEG, where each picture, or each field, is a JPEG image.
///
/// The engine needs complete images. One that comes without Huffman or quantisation tables gets those that
/// the stream has sent on their own before, or else the standard's Huffman tables. The engine writes NV12 for
/// 4:2:0 images and YUY2 for others; for a target in the other format, the session converts the picture.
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
    /// Copies of table segments, for images that come without.
    class Tables {
    public:
        /// Whether there is space for all of them.
        static bool Fit(std::span<const JpegSegment> segments);
        void Assign(std::span<const JpegSegment> segments);
        void Clear() { bytes_ = 0; }
        std::span<const std::byte> Bytes() const { return std::span(data_).first(bytes_); }

    private:
        static constexpr size_t kMostBytes = 6656;  // more than an image's tables take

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

    std::optional<SurfaceFormat> outputFormat_;  ///< of the latest image; nothing before the first
    PlaneRole lines_ = PlaneRole::Frame;         ///< which lines of the target the picture fills
    uint32_t imageWidth_ = 0;                    ///< as the image says; the application gives a size, too
    uint32_t imageHeight_ = 0;
    Tables huffmanTables_;
    Tables quantizationTables_;
};

}  // namespace mmd
