#include "decode/decode_dumper.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <mutex>
#include <string>

#include "decode/decode_caps.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "platform/files.h"
#include "services/debug_levels.h"
#include "services/log_folder.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Groups of dumps: indices of the debug levels of decoding. Each level is a byte with a bit for each dump.
enum DumpGroup : size_t { kHostBuffers, kEngineBuffers, kPictures, kFeedback, kCreate, kDestroy };
/// The bit in groups with a single dump, and that of messages in `kEngineBuffers`.
constexpr uint8_t kFirstDump = 0x01;
enum PictureDump : uint8_t { kDecodedPicture = 0x01, kReferencePicture = 0x02 };

constexpr uint32_t kMessageBytes = 3556;  // all of a message that is one block; longer ones are cut

// Files keep their names and endings, even the word "streamname", since tools may look for them.
struct HostBufferDump {
    SurfaceFormat kind;
    uint8_t bit;  ///< in the debug level's byte for `kHostBuffers`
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
    uint8_t bit;  ///< in the debug level's byte for `kEngineBuffers`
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

/// Writes up to `bytes` of a buffer. If that is 0, or if the CPU can't read the buffer, the file stays empty.
void WriteBuffer(VideoSurface& buffer, uint32_t offset, uint32_t bytes, const std::string& path,
                 platform::Mode mode = platform::Mode::Create) {
    std::optional<platform::File> file = platform::File::Open(path, mode);
    if (!file) return;
    const SurfaceLock lock(buffer);
    const std::span<const std::byte> rest =
        lock.Bytes().subspan(std::min<size_t>(offset, lock.Bytes().size()));
    if (!rest.empty()) file->Write(rest.first(std::min<size_t>(bytes, rest.size())));
}

/// Whether the CPU can access a surface, and finds the picture's rows one after the other.
bool IsReadable(const VideoSurface& surface) {
    const SurfaceFormat format = surface.GetFormat();
    const bool isTiledOrStacked = IsNv12Layout(format) && format != SurfaceFormat::NV12;
    const bool mayBeTiled = format == SurfaceFormat::P010;  // the format doesn't say it
    // `HeapType::Video` may be memory that the CPU can't access.
    const bool isVisible = surface.IsLockable() && surface.GetHeapType() != HeapType::Video;
    return !isTiledOrStacked && !mayBeTiled && isVisible;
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
    surface.Device().MainWriter()->SubmitCommitted();
    surface.EndGraphicsUse();
    if (status != Status::Ok) copy.reset();
    return copy;
}

/// Writes the rows of each plane without their padding. Leaves out the last plane, a second copy of chroma.
bool WritePlanes(const SurfaceView& frame, platform::File& file) {
    for (size_t i = 0; i < SurfaceView::kSecondChroma; ++i) {
        const HwSurface* const plane = frame.GetPlaneResource(i);
        if (!plane || !plane->cpuAddress) continue;
        const size_t pitch = size_t{plane->pitch} * plane->bytesPerElement;
        const size_t bytes = size_t{plane->width} * plane->bytesPerElement;
        for (uint32_t y = 0; y < plane->height; ++y) {
            if (!file.Write({plane->cpuAddress + y * pitch, bytes})) return false;
        }
    }
    return true;
}

/// Writes the visible rows of all planes into a new file, one plane after the other. The CPU must be able to
/// read the surface. Returns false if the surface can't be locked or the file can't be written.
bool SaveToFile(VideoSurface& surface, const std::string& path) {
    const SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    if (!frame) return false;
    std::optional<platform::File> file = platform::File::Open(path, platform::Mode::Create);
    if (!file) return false;
    SurfaceLock lock(surface, VideoSurface::kReadOnly);
    return lock.Result() == Status::Ok && WritePlanes(*frame, *file) && lock.Unlock() == Status::Ok;
}

/// Writes a surface, which may be null, if `dump` is switched on.
void DumpPicture(VideoSurface* surface, PictureDump dump, uint32_t picture) {
    if (!surface || !IsWimLogLevelEnabled(kPictures, dump)) return;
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
        if (!IsWimLogLevelEnabled(kHostBuffers, dump->bit)) continue;
        // Applications send the views of an H.264 stream as macroblock data, for lack of a kind of their own.
        const bool describesViews =
            dump->kind == SurfaceFormat::MacroBlockData && codec_ == CodecFlag::H264View;
        const std::string path = DumpPath("streamname.%u.%s", picture, describesViews ? "mvc" : dump->ending);
        if (auto file = platform::File::Open(path, platform::Mode::Create)) file->Write(buffer.data);
    }
}

void DecodeDumper::DumpSubmission(const DecodeSubmission& submission, uint32_t picture) const {
    VideoSurface* const message = submission[DecodeBuffer::Message];
    if (message && IsWimLogLevelEnabled(kEngineBuffers, kFirstDump)) {
        WriteBuffer(*message, 0, kMessageBytes, DumpPath("HWWim_MessageBuffer.%u.bin", picture));
    }
    for (const auto& [role, bit, name] : kEngineBufferDumps) {
        VideoSurface* const buffer = submission[role];
        if (!buffer || !IsWimLogLevelEnabled(kEngineBuffers, bit)) continue;
        const uint32_t offset = role == DecodeBuffer::Bitstream ? submission.bitstreamOffset : 0;
        WriteBuffer(*buffer, offset, submission.capacities[static_cast<size_t>(role)],
                    DumpPath("HWWim_%s.%u.bin", name, picture));
    }
}

void DecodeDumper::DumpStreamMessage(VideoSurface* message, uint32_t streamHandle, bool opens) const {
    if (!IsWimLogLevelEnabled(opens ? kCreate : kDestroy, kFirstDump) || !message) return;
    WriteBuffer(*message, 0, kMessageBytes,
                DumpPath("HWWim_%sMessage0x%x.bin", opens ? "Create" : "Destroy", streamHandle));
}

void DecodeDumper::DumpFeedbackLog(VideoSurface* feedback, uint32_t picture) const {
    if (!IsWimLogLevelEnabled(kFeedback, kFirstDump) || !feedback) return;
    constexpr uint32_t kLogStart = 180;  // the log's offset in the feedback buffer, in bytes
    constexpr uint32_t kBytesOfLevel[] = {28, 48, 320, 112};  // what each log level adds to the log
    const size_t levels = std::min<size_t>(environment_.caps.GetFirmwareLogMode(), std::size(kBytesOfLevel));
    uint32_t bytes = 0;
    for (size_t i = 0; i < levels; ++i) bytes += kBytesOfLevel[i];
    WriteBuffer(*feedback, kLogStart, bytes, DumpPath("streamname.%u.fb", picture), platform::Mode::Append);
}

void DecodeDumper::DumpDecodedPicture(VideoSurface* target, uint32_t picture) const {
    DumpPicture(target, kDecodedPicture, picture);
}

void DecodeDumper::DumpReferencePicture(VideoSurface* references, uint32_t picture) const {
    DumpPicture(references, kReferencePicture, picture);
}

}  // namespace mmd
