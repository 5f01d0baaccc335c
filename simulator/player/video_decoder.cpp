/*
 * Runs an application's decoding on top of a `VideoPath`, which hides the Direct3D version.
 * Opening the path creates the decoder and its buffers; a picture is then decoded by `Begin`, one
 * or more rounds of `Fill` and `Execute`, and `End`. Rounds must alternate, since `Fill` writes
 * into the same buffers each time. Status reports are fetched separately and parsed by the
 * stream's layout.
 */
#include "simulator/player/video_decoder.h"

#include <algorithm>
#include <stdexcept>

#include "mmd/picture_records.h"
#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/split_calls.h"

namespace sim {

// `Open` fills `buffers_` while `result_` is initialized, so `buffers_` must stay declared before
// `result_`.
VideoDecoder::VideoDecoder(std::unique_ptr<VideoPath> path, const VideoStream& stream, uint32_t width,
                           uint32_t height)
    : path_(std::move(path)), stream_(stream), result_(path_->Open(stream, width, height, buffers_)) {}

VideoDecoder::~VideoDecoder() {
    path_->Close();
    for (const auto& [kind, buffer] : buffers_) path_->DestroySurface(buffer);
}

uint32_t VideoDecoder::Decode(SurfaceHandle target, const PictureBuffers& buffers) {
    const auto capacityOf = [this](BufferKind kind) {
        const auto buffer = buffers_.find(kind);
        // A kind without a buffer has no limit here; `Fill` throws for it instead.
        return buffer == buffers_.end() ? SIZE_MAX : path_->View(buffer->second).bytes.size();
    };
    const auto isTooLarge = [&](const PictureBuffer& buffer) {
        return buffer.data.size() > capacityOf(buffer.kind);
    };
    // One oversized buffer of any kind triggers splitting, but only bitstream and slice control
    // get divided. Without short slices, an oversized buffer makes `Fill` throw.
    if (stream_.hasShortSlices && std::ranges::any_of(buffers, isTooLarge)) {
        const size_t slices = capacityOf(BufferKind::SliceControl) / sizeof(mmd::HostShortSlice);
        return Decode(target, SplitCalls(buffers, capacityOf(BufferKind::Bitstream), slices));
    }
    return Decode(target, std::span(&buffers, 1));
}

uint32_t VideoDecoder::Decode(SurfaceHandle target, std::span<const PictureBuffers> calls) {
    uint32_t result = Begin(target);
    if (result != 0) return result;
    for (const PictureBuffers& buffers : calls) {
        // After an error the remaining calls are skipped, but `End` still runs to match the
        // successful `Begin`. The first error is the one returned.
        if (result == 0) result = Execute(Fill(buffers));
    }
    const uint32_t ended = End();
    return result != 0 ? result : ended;
}

uint32_t VideoDecoder::Begin(SurfaceHandle target) {
    constexpr uint32_t kOutOfMemory = 0x8007000E;
    return target ? path_->Begin(target) : kOutOfMemory;  // the surface's creation may have failed
}

std::vector<mmd::HostCompressedBuffer> VideoDecoder::Fill(const PictureBuffers& buffers) {
    std::vector<mmd::HostCompressedBuffer> descriptions;
    for (const auto& [kind, data, macroblocks] : buffers) {
        const SurfaceHandle surface = buffers_.at(kind);
        const std::span bytes = path_->View(surface).bytes;
        if (data.size() > bytes.size()) throw std::runtime_error("the decoder's buffers are too small");
        std::ranges::copy(data, bytes.begin());
        descriptions.push_back({.resource = surface.resource,
                                .subresource = surface.subresource,
                                .dataSize = static_cast<uint32_t>(data.size()),
                                .macroblockCount = macroblocks});
    }
    return descriptions;
}

uint32_t VideoDecoder::Execute(std::span<const mmd::HostCompressedBuffer> buffers) {
    return path_->Execute(buffers);
}

uint32_t VideoDecoder::End() { return path_->End(); }

std::vector<PictureReport> VideoDecoder::TakeReports() {
    constexpr size_t kMostReports = 512;
    const ReportLayout& layout = stream_.report;
    ByteList answer(kMostReports * layout.bytes);
    // A layout of 0 bytes means that the stream has no reports, and also would keep the loop below
    // from advancing.
    if (answer.empty() || path_->Report(std::as_writable_bytes(std::span(answer))) != 0) return {};

    std::vector<PictureReport> reports;
    for (size_t at = 0; at < answer.size(); at += layout.bytes) {
        // The surface's offset tells the width of the number before it: at offset 2 the number has
        // 16 bits, otherwise 32 are read.
        const PictureReport report{layout.surface == 2 ? ReadU16(answer, at) : ReadU32(answer, at),
                                   ReadU8(answer, at + layout.surface), ReadU8(answer, at + layout.status)};
        // Number 0 marks the first unused record, so pictures must be numbered from 1 to be
        // reported.
        if (report.number == 0) break;
        reports.push_back(report);
    }
    return reports;
}

}  // namespace sim
