/*
 * Decodes video through Direct3D 11's function table, behind the interface of VideoPath. Open
 * checks profile, format and configurations, creates a surface for each buffer type that the
 * device reports, and creates the decoder last. It also stores the profile and the buffer types,
 * which Begin and Execute read later, so it has to run before them. A picture then goes through
 * Begin, Execute and End, which all pass the same decoder ticket. Output views are made when a
 * target is first used and are kept until Close.
 */
#include <algorithm>
#include <type_traits>

#include "mmd/decoder_names.h"
#include "simulator/player/video_path.h"

namespace sim {
namespace {

using Table = mmd::DxxFunctionTable;

/// Direct3D 11 numbers the types of buffers from 1 on.
BufferKind KindOf(uint32_t type) {
    // Type 1 becomes Parameters itself, type 2 the kind after it, and so on.
    return static_cast<BufferKind>(static_cast<uint32_t>(BufferKind::Parameters) + type - 1);
}

class Dx11Path final : public VideoPath {
public:
    explicit Dx11Path(Dx11Device& device) : device_(device) {}

    void Close() override {
        // The views go before the decoder, and the map is cleared only after the calls, because it
        // owns the tickets they point to. Buffer surfaces from Open aren't destroyed here; their
        // handles are with the caller.
        for (const auto& [target, view] : views_) device_.Call(&Table::DestroyOutputView, view.get());
        views_.clear();
        device_.Call(&Table::DestroyDecoder, &decoder_);
        decoder_ = mmd::Ticket::None;
    }

    SurfaceHandle CreateSurface(const SurfaceDescription& description) override {
        return device_.CreateSurface(description);
    }
    void DestroySurface(SurfaceHandle surface) override { device_.DestroySurface(surface); }
    SurfaceView View(SurfaceHandle surface) override { return device_.View(surface); }

    uint32_t Open(const VideoStream& stream, uint32_t width, uint32_t height, Buffers& buffers) override;
    uint32_t Begin(SurfaceHandle target) override {
        const mmd::DxxFrameArguments frame{ViewOf(target)};
        return device_.Call(&Table::DecoderBeginFrame, &decoder_, &frame);
    }
    uint32_t Execute(std::span<const mmd::HostCompressedBuffer> buffers) override;
    uint32_t End() override { return device_.Call(&Table::DecoderEndFrame, &decoder_); }
    uint32_t Report(std::span<std::byte> out) override {
        const mmd::DxxDecoderExtension extension{.function = mmd::kReportStatus,
                                                 .output = out.data(),
                                                 .outputSize = static_cast<uint32_t>(out.size())};
        return device_.Call(&Table::DecoderExtension, &decoder_, &extension);
    }
    mmd::HostHandle Decoder() const override { return static_cast<mmd::HostHandle>(decoder_); }

private:
    /// Applications have a view for each target.
    const mmd::Ticket* ViewOf(SurfaceHandle target) {
        // A new target gets an empty pointer from operator[], so null means that this is its first
        // use.
        std::unique_ptr<mmd::Ticket>& view = views_[target];
        if (!view) {
            view = std::make_unique<mmd::Ticket>();
            // The view is tied to one subresource and to the profile that Open stored last.
            const mmd::DxxOutputViewArguments arguments{.resource = device_.PlaceOf(target.resource),
                                                        .profile = profile_,
                                                        .slice = target.subresource};
            device_.Call(&Table::CreateOutputView, &arguments, view.get());
        }
        return view.get();
    }

    // A pointer to one of the table's entries. Its last parameter lets the compiler deduce the
    // record type from the entry that Execute names.
    template <typename Buffer>
    using SubmitEntry = uint32_t (*Table::*)(mmd::DxxDevice*, const mmd::Ticket*, uint32_t, const Buffer*);
    template <typename Buffer>
    uint32_t Submit(SubmitEntry<Buffer> entry, std::span<const mmd::HostCompressedBuffer> buffers);

    // Held by reference, so the device has to outlive the path.
    Dx11Device& device_;
    uint32_t calls_ = 0;  ///< there are three calls to submit buffers, used alternately
    mmd::Guid profile_;
    mmd::Ticket decoder_ = mmd::Ticket::None;
    std::map<SurfaceHandle, std::unique_ptr<mmd::Ticket>> views_;
    std::map<HostHandle, uint32_t> types_;  ///< types of the decoder's buffers
};

uint32_t Dx11Path::Open(const VideoStream& stream, uint32_t width, uint32_t height, Buffers& buffers) {
    constexpr uint32_t kNotOffered = 0x80004001, kNoMemory = 0x8007000E;
    profile_ = stream.profile;
    const mmd::DxxDecoderDescription description{stream.profile, width, height, DxgiFormatOf(stream.format)};
    // The zeros count as "not supported" if a query fails without writing its output.
    uint32_t isSupported = 0, configs = 0, kinds = 0;
    device_.Call(&Table::CheckDecoderFormat, &stream.profile, description.format, &isSupported);
    device_.Call(&Table::GetDecoderConfigCount, &description, &configs);
    if (!IsOffered(device_, stream) || isSupported == 0 || configs == 0) return kNotOffered;

    // Prefer short slice records if there is a choice.
    mmd::DxxDecoderArguments arguments{description, {}};
    for (uint32_t i = 0; i < configs; ++i) {
        mmd::HostDecodeConfig config;
        device_.Call(&Table::GetDecoderConfig, &description, i, &config);
        // The first configuration is taken in any case, later ones only if their value is greater.
        // With values 1, 2, 2 the second one wins.
        if (i == 0 || config.bitstreamRaw > arguments.config.bitstreamRaw) arguments.config = config;
    }
    device_.Call(&Table::GetDecoderBufferTypeCount, &description, &kinds);
    for (uint32_t i = 0; i < kinds; ++i) {
        mmd::DxxBufferInfo info;
        device_.Call(&Table::GetDecoderBufferInfo, &description, i, &info);
        const BufferKind kind = KindOf(info.type);
        // A compressed buffer is a surface of one row, as wide as its size in bytes, whose format
        // is the number of its kind.
        const SurfaceHandle surface = device_.CreateSurface({.width = info.bytes,
                                                             .height = 1,
                                                             .format = static_cast<uint32_t>(kind),
                                                             .use = Use::CompressedBuffer});
        // Surfaces created in earlier rounds stay in `buffers` when this fails.
        if (!surface) return kNoMemory;
        buffers[kind] = surface;
        // Submit finds a buffer's type by its resource alone.
        types_[surface.resource] = info.type;
    }
    return device_.Call(&Table::CreateDecoder, &arguments, &decoder_);
}

// Translates the host's records into the layout that the entry expects. The resource becomes the
// device's ticket, and the type comes from the map that Open filled.
template <typename Buffer>
uint32_t Dx11Path::Submit(SubmitEntry<Buffer> entry, std::span<const mmd::HostCompressedBuffer> buffers) {
    std::vector<Buffer> own;
    for (const mmd::HostCompressedBuffer& buffer : buffers) {
        // The buffers have to be ones that Open created: for an unknown resource, operator[] would
        // insert type 0, while real types start at 1.
        own.push_back({.resource = device_.PlaceOf(buffer.resource),
                       .type = types_[buffer.resource],
                       .dataOffset = buffer.dataOffset,
                       .dataSize = buffer.dataSize});
        // Only this record type receives the slice and the number of macroblocks here.
        if constexpr (std::is_same_v<Buffer, mmd::DxxCompressedBuffer>) {
            own.back().slice = buffer.subresource;
            own.back().macroblockCount = buffer.macroblockCount;
        }
    }
    return device_.Call(entry, &decoder_, static_cast<uint32_t>(own.size()), own.data());
}

uint32_t Dx11Path::Execute(std::span<const mmd::HostCompressedBuffer> buffers) {
    const bool hasMacroblocks =
        std::ranges::any_of(buffers, [](const auto& buffer) { return buffer.macroblockCount != 0; });
    // Macroblocks force the first form and don't advance the counter. Four lists without
    // macroblocks use forms 0, 1, 2 and 0 again.
    const uint32_t form = hasMacroblocks ? 0 : calls_++ % 3;
    return form == 0   ? Submit(&Table::SubmitDecoderBuffers, buffers)
           : form == 1 ? Submit(&Table::SubmitDecoderBuffers56, buffers)
                       : Submit(&Table::SubmitDecoderBuffers64, buffers);
}

}  // namespace

std::unique_ptr<VideoPath> MakeVideoPath(Dx11Device& device) { return std::make_unique<Dx11Path>(device); }

// Profiles can only be fetched by index, so they are compared one at a time. If the count stays 0,
// the answer is false.
bool IsOffered(Dx11Device& device, const VideoStream& stream) {
    uint32_t count = 0;
    device.Call(&Table::GetDecoderProfileCount, &count);
    for (uint32_t i = 0; i < count; ++i) {
        mmd::Guid profile;
        device.Call(&Table::GetDecoderProfile, i, &profile);
        if (profile == stream.profile) return true;
    }
    return false;
}

}  // namespace sim
