#include "simulator/player/video_decoder.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>

#include "mmd/caps_records.h"
#include "simulator/gpu/engines/message_view.h"

namespace sim {
namespace {

constexpr uint32_t kNotSupported = 0x80004001, kOutOfMemory = 0x8007000E;

/// Asks for the length of a list, then for the list.
template <typename Item>
std::vector<Item> AskForList(Dx9Device& device, mmd::HostCapsQuery count, mmd::HostCapsQuery list,
                             const void* about) {
    uint32_t length = 0;
    const mmd::HostCapsRequest forLength{
        .type = count, .info = about, .data = &length, .dataSize = sizeof(length)};
    if (device.GetCaps(forLength) != 0) return {};
    std::vector<Item> items(length);
    const mmd::HostCapsRequest forItems{.type = list,
                                        .info = about,
                                        .data = items.data(),
                                        .dataSize = static_cast<uint32_t>(length * sizeof(Item))};
    if (device.GetCaps(forItems) != 0) items.clear();
    return items;
}

}  // namespace

bool IsOffered(Dx9Device& device, const VideoStream& stream) {
    using enum mmd::HostCapsQuery;
    const auto profiles = AskForList<mmd::Guid>(device, DecodeGuidCount, DecodeGuids, nullptr);
    return std::ranges::find(profiles, stream.profile) != profiles.end();
}

VideoDecoder::VideoDecoder(Dx9Device& device, const VideoStream& stream, uint32_t width, uint32_t height)
    : device_(device), stream_(stream), result_(Create(width, height)) {}

VideoDecoder::~VideoDecoder() {
    if (handle_ != 0) device_.Call<mmd::DeviceEntry::DestroyDecodeDevice>(handle_);
    for (const auto& [kind, buffer] : buffers_) device_.DestroySurface(buffer);
}

uint32_t VideoDecoder::Create(uint32_t width, uint32_t height) {
    using enum mmd::HostCapsQuery;
    if (!IsOffered(device_, stream_)) return kNotSupported;
    const auto formats = AskForList<uint32_t>(device_, DecodeFormatCount, DecodeFormats, &stream_.profile);
    if (std::ranges::find(formats, stream_.format) == formats.end()) return kNotSupported;

    const mmd::HostDecoderDescription decoder{&stream_.profile, width, height};
    const auto configs =
        AskForList<mmd::HostDecodeConfig>(device_, DecodeConfigCount, DecodeConfigs, &decoder);
    if (configs.empty()) return kNotSupported;
    const auto buffers =
        AskForList<mmd::HostDecodeBufferInfo>(device_, DecodeBufferCount, DecodeBuffers, &decoder);
    for (const mmd::HostDecodeBufferInfo& buffer : buffers) {
        const SurfaceHandle surface = device_.CreateSurface({.width = buffer.width,
                                                             .height = buffer.height,
                                                             .format = buffer.format,
                                                             .use = Use::CompressedBuffer,
                                                             .pool = buffer.pool});
        if (surface.resource == 0) return kOutOfMemory;
        buffers_[static_cast<BufferKind>(buffer.format)] = surface;
    }

    // Slices in their short form, where there is a choice.
    const auto* const config =
        &*std::ranges::max_element(configs, {}, [](const auto& each) { return each.bitstreamRaw; });
    mmd::HostDecodeDeviceRequest request{.profile = &stream_.profile,
                                         .width = width,
                                         .height = height,
                                         .format = stream_.format,
                                         .inputRate = {30, 1},
                                         .outputRate = {30, 1},
                                         .config = config};
    const uint32_t result = device_.Call<mmd::DeviceEntry::CreateDecodeDevice>(request);
    handle_ = request.decoder;
    return result;
}

uint32_t VideoDecoder::Decode(SurfaceHandle target, std::span<const PictureBuffers> calls) {
    uint32_t result = Begin(target);
    if (result != 0) return result;
    for (const PictureBuffers& buffers : calls) {
        if (result == 0) result = Execute(Fill(buffers));
    }
    const uint32_t ended = End();
    return result != 0 ? result : ended;
}

uint32_t VideoDecoder::Begin(SurfaceHandle target) {
    if (target.resource == 0) return kOutOfMemory;  // the application has no surface
    mmd::HostDecodeTarget request{handle_, target.resource, target.subresource};
    const uint32_t result = device_.Call<mmd::DeviceEntry::SetDecodeRenderTarget>(request);
    if (result != 0) return result;
    return device_.Call<mmd::DeviceEntry::DecodeBeginFrame>(mmd::HostDecodeFrame{handle_});
}

std::vector<mmd::HostCompressedBuffer> VideoDecoder::Fill(const PictureBuffers& buffers) {
    std::vector<mmd::HostCompressedBuffer> descriptions;
    for (const auto& [kind, data, macroblocks] : buffers) {
        const SurfaceHandle surface = buffers_.at(kind);
        const std::span bytes = device_.View(surface).bytes;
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
    return device_.Call<mmd::DeviceEntry::DecodeExecute>(mmd::HostDecodeBuffers{
        .decoder = handle_, .count = static_cast<uint32_t>(buffers.size()), .buffers = buffers.data()});
}

uint32_t VideoDecoder::End() {
    return device_.Call<mmd::DeviceEntry::DecodeEndFrame>(mmd::HostDecodeFrame{handle_});
}

std::vector<PictureReport> VideoDecoder::TakeReports() {
    constexpr uint32_t kReportStatus = 7;
    constexpr size_t kMostReports = 512;
    const ReportLayout& layout = stream_.report;
    ByteList answer(kMostReports * layout.bytes);
    const mmd::HostPrivateData output{answer.data(), static_cast<uint32_t>(answer.size())};
    mmd::HostDecodeExtension request{.decoder = handle_, .function = kReportStatus, .output = &output};
    if (answer.empty() || device_.Call<mmd::DeviceEntry::DecodeExtensionExecute>(request) != 0) return {};

    std::vector<PictureReport> reports;
    for (size_t at = 0; at < answer.size(); at += layout.bytes) {
        const PictureReport report{layout.surface == 2 ? ReadU16(answer, at) : ReadU32(answer, at),
                                   ReadU8(answer, at + layout.surface), ReadU8(answer, at + layout.status)};
        if (report.number == 0) break;
        reports.push_back(report);
    }
    return reports;
}

}  // namespace sim
