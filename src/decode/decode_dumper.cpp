#include "decode/decode_dumper.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <mutex>
#include <string>

#include "decode/decode_buffer_ring.h"
#include "decode/decode_caps.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_file.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "platform/files.h"
#include "services/debug_levels.h"
#include "services/log_folder.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Indices of the debug levels of decoding. Each is a byte, whose bits switch on one kind of dump each.
enum DumpSwitches : size_t { kHostBuffers, kEngineBuffers, kPictures, kFeedback, kCreate, kDestroy };
enum PictureSwitches : uint8_t { kDecodedPicture = 0x01, kReferencePicture = 0x02 };

constexpr uint32_t kMessageBytes = 3556;  // a message that is one block; longer lists of items are cut

struct HostBufferDump {
    SurfaceFormat kind;
    uint8_t level;  ///< the switch in `kHostBuffers`
    const char* ending;
};
constexpr HostBufferDump kHostBufferDumps[] = {
    {SurfaceFormat::PictureParamsData, 0x01, "pic"}, {SurfaceFormat::BitStreamData, 0x02, "bs"},
    {SurfaceFormat::SliceControlData, 0x04, "aux"},  {SurfaceFormat::InverseQuantizationData, 0x08, "qm"},
    {SurfaceFormat::MacroBlockData, 0x10, "mb"},     {SurfaceFormat::ResidualDifferenceData, 0x20, "idct"},
    {SurfaceFormat::DeblockingData, 0x40, "db"},
};

struct EngineBufferDump {
    DecodeBuffer buffer;
    uint8_t level;  ///< the switch in `kEngineBuffers`
    const char* name;
};
constexpr EngineBufferDump kEngineBufferDumps[] = {
    {DecodeBuffer::Bitstream, 0x02, "BitstreamBuffer"},
    {DecodeBuffer::PictureParameters, 0x04, "PicParamBuffer"},
    {DecodeBuffer::Matrices, 0x08, "ITScalingsBuffer"},
    {DecodeBuffer::MacroblockControl, 0x10, "MBControlBuffer"},
    {DecodeBuffer::Residual, 0x20, "IDCTBuffer"},
    {DecodeBuffer::Deblocking, 0x40, "DblkBuffer"},
    {DecodeBuffer::Probabilities, 0x80, "ProbSegBuffer"},
};

/// Returns the path of a file in the log folder, whose name is made like one of `printf`.
template <typename... Values>
std::string DumpPath(const char* format, Values... values) {
    std::array<char, 128> name;
    std::snprintf(name.data(), name.size(), format, values...);
    return GetLogFolder() + name.data();
}

/// Writes up to `bytes` of a buffer. If the CPU can't read the buffer, the file stays empty.
void WriteBuffer(VideoSurface& buffer, uint32_t offset, uint32_t bytes, const std::string& path,
                 platform::Mode mode = platform::Mode::Create) {
    std::optional<platform::File> file = platform::File::Open(path, mode);
    if (!file) return;
    const SurfaceLock lock(buffer);
    const std::span<const std::byte> rest =
        lock.Bytes().subspan(std::min<size_t>(offset, lock.Bytes().size()));
    if (!rest.empty()) file->Write(rest.first(std::min<size_t>(bytes, rest.size())));
}

/// Whether the CPU can read a surface, and finds its picture row by row. P010 is taken to be tiled.
bool IsReadable(const VideoSurface& surface) {
    const SurfaceFormat format = surface.GetFormat();
    const bool isLinear = format == SurfaceFormat::NV12 || !IsNv12Layout(format);
    // `HeapType::Video` may be memory that the CPU can't access.
    const bool isVisible = surface.IsLockable() && surface.GetHeapType() != HeapType::Video;
    return isLinear && format != SurfaceFormat::P010 && isVisible;
}

/// Has the GPU copy a picture to a surface that the CPU can read. Returns null if that fails.
OwnedSurface MakeReadableCopy(VideoSurface& surface) {
    const SurfaceFormat format =
        IsNv12Layout(surface.GetFormat()) ? SurfaceFormat::NV12 : surface.GetFormat();
    OwnedSurface copy;
    Status status = CreateSurface(surface.Device(), copy, surface.GetWidth(), surface.GetHeight(), format,
                                  {.heapType = HeapType::Visible, .flags = 0, .cpuUse = CpuUse::Reads});
    const std::scoped_lock graphics(surface.Device().GraphicsLock());
    surface.BeginGraphicsUse();
    if (status == Status::Ok) status = BlitSurface(*copy, surface);
    surface.Device().MainWriter()->SubmitAndTime();
    surface.EndGraphicsUse();
    if (status != Status::Ok) copy.reset();
    return copy;
}

/// Writes a surface if the switch `level` is on. `surface` may be null.
void DumpPicture(VideoSurface* surface, PictureSwitches level, uint32_t picture) {
    if (!surface || !IsWimLogLevelEnabled(kPictures, level)) return;
    OwnedSurface copy;
    if (!IsReadable(*surface)) {
        copy = MakeReadableCopy(*surface);
        surface = copy.get();
        if (!surface) return;
    }
    const std::string name(GetSurfaceFormatName(surface->GetFormat()));
    SaveToFile(*surface, DumpPath("streamname.%ux%u.%s.%u.yuv", surface->GetWidth(), surface->GetHeight(),
                                  name.c_str(), picture));
}

}  // namespace

void DecodeDumper::DumpHostBuffers(std::span<const HostBuffer> buffers, uint32_t picture) const {
    for (const HostBuffer& buffer : buffers) {
        const auto dump = std::ranges::find(kHostBufferDumps, buffer.kind, &HostBufferDump::kind);
        if (!buffer.data.data() || dump == std::end(kHostBufferDumps)) continue;
        if (!IsWimLogLevelEnabled(kHostBuffers, dump->level)) continue;
        const bool describesViews =
            dump->kind == SurfaceFormat::MacroBlockData && codec_ == CodecFlag::H264View;
        const std::string path = DumpPath("streamname.%u.%s", picture, describesViews ? "mvc" : dump->ending);
        if (auto file = platform::File::Open(path, platform::Mode::Create)) file->Write(buffer.data);
    }
}

void DecodeDumper::DumpSubmission(const DecodeSubmission& submission, uint32_t picture) const {
    VideoSurface* const message = submission[DecodeBuffer::Message];
    if (message && IsWimLogLevelEnabled(kEngineBuffers, 0x01)) {
        WriteBuffer(*message, 0, kMessageBytes, DumpPath("HWWim_MessageBuffer.%u.bin", picture));
    }
    for (const auto& [role, level, name] : kEngineBufferDumps) {
        VideoSurface* const buffer = submission[role];
        if (!buffer || !IsWimLogLevelEnabled(kEngineBuffers, level)) continue;
        const uint32_t offset = role == DecodeBuffer::Bitstream ? submission.bitstreamOffset : 0;
        WriteBuffer(*buffer, offset, submission.capacities[static_cast<size_t>(role)],
                    DumpPath("HWWim_%s.%u.bin", name, picture));
    }
}

void DecodeDumper::DumpCreateMessage(VideoSurface* message, uint32_t streamHandle) const {
    if (!IsWimLogLevelEnabled(kCreate, 0x01) || !message) return;
    WriteBuffer(*message, 0, kMessageBytes, DumpPath("HWWim_CreateMessage0x%x.bin", streamHandle));
}

void DecodeDumper::DumpDestroyMessage(VideoSurface* message, uint32_t streamHandle) const {
    if (!IsWimLogLevelEnabled(kDestroy, 0x01) || !message) return;
    WriteBuffer(*message, 0, kMessageBytes, DumpPath("HWWim_DestroyMessage0x%x.bin", streamHandle));
}

void DecodeDumper::DumpFeedbackLog(VideoSurface* feedback, uint32_t picture) const {
    if (!IsWimLogLevelEnabled(kFeedback, 0x01) || !feedback) return;
    constexpr uint32_t kLogStart = 180;  // its offset in the feedback buffer
    // From each level to the next, the firmware's log gets longer by so many bytes.
    constexpr uint32_t kPartBytes[] = {28, 48, 320, 112};
    const size_t parts = std::min<size_t>(environment_.caps.GetFirmwareLogMode(), std::size(kPartBytes));
    uint32_t bytes = 0;
    for (size_t i = 0; i < parts; ++i) bytes += kPartBytes[i];
    WriteBuffer(*feedback, kLogStart, bytes, DumpPath("streamname.%u.fb", picture), platform::Mode::Append);
}

void DecodeDumper::DumpDecodedPicture(VideoSurface* target, uint32_t picture) const {
    DumpPicture(target, kDecodedPicture, picture);
}

void DecodeDumper::DumpReferencePicture(VideoSurface* references, uint32_t picture) const {
    DumpPicture(references, kReferencePicture, picture);
}

}  // namespace mmd
