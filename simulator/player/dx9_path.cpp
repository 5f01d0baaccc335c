/*
 * Decodes video on Direct3D 9 by filling request records and passing them to the device's entries,
 * behind the interface of VideoPath. Open asks the device for lists of profiles, formats,
 * configurations and buffers, and gives up as soon as a list it depends on has nothing suitable.
 * It then creates the buffers' surfaces and the decoder, whose handle goes into the requests of
 * Begin, Execute, End and Report. A handle of 0 means that there is no decoder.
 */
#include <algorithm>

#include "mmd/caps_records.h"
#include "mmd/decoder_names.h"
#include "simulator/player/video_path.h"

namespace sim {
namespace {

constexpr uint32_t kNotSupported = 0x80004001, kOutOfMemory = 0x8007000E;

/// Queries the length of a list, then the list.
template <typename Item>
std::vector<Item> AskForList(Dx9Device& device, mmd::HostCapsQuery count, mmd::HostCapsQuery list,
                             const void* about) {
    // The first query returns a number of items, while the second wants a size in bytes: three
    // formats of four bytes give a length of 3 and a dataSize of 12.
    uint32_t length = 0;
    const mmd::HostCapsRequest forLength{
        .type = count, .info = about, .data = &length, .dataSize = sizeof(length)};
    if (device.GetCaps(forLength) != 0) return {};
    std::vector<Item> items(length);
    const mmd::HostCapsRequest forItems{.type = list,
                                        .info = about,
                                        .data = items.data(),
                                        .dataSize = static_cast<uint32_t>(length * sizeof(Item))};
    // A result other than 0 is a failure. Callers see an empty list then, just as if the device
    // offered nothing.
    if (device.GetCaps(forItems) != 0) items.clear();
    return items;
}

class Dx9Path final : public VideoPath {
public:
    explicit Dx9Path(Dx9Device& device) : device_(device) {}

    void Close() override {
        // The check and the reset below make a second Close do nothing.
        if (decoder_ != 0) device_.Call<mmd::DeviceEntry::DestroyDecodeDevice>(decoder_);
        decoder_ = 0;
    }

    SurfaceHandle CreateSurface(const SurfaceDescription& description) override {
        return device_.CreateSurface(description);
    }
    void DestroySurface(SurfaceHandle surface) override { device_.DestroySurface(surface); }
    SurfaceView View(SurfaceHandle surface) override { return device_.View(surface); }

    uint32_t Open(const VideoStream& stream, uint32_t width, uint32_t height, Buffers& buffers) override;
    uint32_t Begin(SurfaceHandle target) override {
        mmd::HostDecodeTarget request{decoder_, target.resource, target.subresource};
        // The target is set before the frame begins. If the device refuses it, no frame is begun
        // and the caller gets that result.
        const uint32_t result = device_.Call<mmd::DeviceEntry::SetDecodeRenderTarget>(request);
        if (result != 0) return result;
        return device_.Call<mmd::DeviceEntry::DecodeBeginFrame>(mmd::HostDecodeFrame{decoder_});
    }
    uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers) override {
        // The records already have the form that this entry takes, so they are passed on without a
        // copy.
        return device_.Call<mmd::DeviceEntry::DecodeExecute>(mmd::HostDecodeBuffers{
            .decoder = decoder_, .count = static_cast<uint32_t>(buffers.size()), .buffers = buffers.data()});
    }
    uint32_t End() override {
        return device_.Call<mmd::DeviceEntry::DecodeEndFrame>(mmd::HostDecodeFrame{decoder_});
    }
    uint32_t Report(std::span<std::byte> out) override {
        // The request points to this record, which in turn points to the caller's memory, so both
        // must exist until the call returns.
        const mmd::HostPrivateData output{out.data(), static_cast<uint32_t>(out.size())};
        mmd::HostDecodeExtension request{
            .decoder = decoder_, .function = mmd::kReportStatus, .output = &output};
        return device_.Call<mmd::DeviceEntry::DecodeExtensionExecute>(request);
    }
    mmd::HostHandle Decoder() const override { return decoder_; }

private:
    Dx9Device& device_;
    mmd::HostHandle decoder_ = 0;
};

uint32_t Dx9Path::Open(const VideoStream& stream, uint32_t width, uint32_t height, Buffers& buffers) {
    using enum mmd::HostCapsQuery;
    if (!IsOffered(device_, stream)) return kNotSupported;
    const auto formats = AskForList<uint32_t>(device_, DecodeFormatCount, DecodeFormats, &stream.profile);
    // The list depends on the profile, so a format counts only if it is offered for this one.
    if (std::ranges::find(formats, stream.format) == formats.end()) return kNotSupported;

    // Holds a pointer to the stream's profile. The queries for configurations and for buffers both
    // describe the decoder with it.
    const mmd::HostDecoderDescription decoder{&stream.profile, width, height};
    const auto configs =
        AskForList<mmd::HostDecodeConfig>(device_, DecodeConfigCount, DecodeConfigs, &decoder);
    if (configs.empty()) return kNotSupported;
    const auto infos =
        AskForList<mmd::HostDecodeBufferInfo>(device_, DecodeBufferCount, DecodeBuffers, &decoder);
    for (const mmd::HostDecodeBufferInfo& info : infos) {
        // Size, format and pool are all the device's choice.
        const SurfaceHandle surface = device_.CreateSurface({.width = info.width,
                                                             .height = info.height,
                                                             .format = info.format,
                                                             .use = Use::CompressedBuffer,
                                                             .pool = info.pool});
        // Surfaces created before the failure stay in `buffers`.
        if (!surface) return kOutOfMemory;
        // Here the format is the buffer kind's own number, so a cast is enough.
        buffers[static_cast<BufferKind>(info.format)] = surface;
    }

    // Prefer short slice records if there is a choice.
    const auto* const config =
        &*std::ranges::max_element(configs, {}, [](const auto& each) { return each.bitstreamRaw; });
    // The configuration is a pointer into `configs`, which was checked not to be empty and lives
    // until Open returns. Among equal candidates, max_element gives the first.
    mmd::HostDecodeDeviceRequest request{.profile = &stream.profile,
                                         .width = width,
                                         .height = height,
                                         .format = stream.format,
                                         .inputRate = {30, 1},
                                         .outputRate = {30, 1},
                                         .config = config};
    const uint32_t result = device_.Call<mmd::DeviceEntry::CreateDecodeDevice>(request);
    // The entry writes the new handle into the request; its return value is only the status.
    decoder_ = request.decoder;
    return result;
}

}  // namespace

// The path keeps a reference to the device, which has to outlive it.
std::unique_ptr<VideoPath> MakeVideoPath(Dx9Device& device) { return std::make_unique<Dx9Path>(device); }

bool IsOffered(Dx9Device& device, const VideoStream& stream) {
    using enum mmd::HostCapsQuery;
    // This list depends on nothing else, hence the null pointer.
    const auto profiles = AskForList<mmd::Guid>(device, DecodeGuidCount, DecodeGuids, nullptr);
    return std::ranges::find(profiles, stream.profile) != profiles.end();
}

}  // namespace sim
