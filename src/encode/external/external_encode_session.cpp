#include "encode/external/external_encode_session.h"

#include <algorithm>
#include <array>

#include "gpu/surface_lock.h"
#include "mmd/external_encoder_records.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "programs/engines/submission.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Types of packets: the first says where the application's commands lie, the others describe a surface each.
enum BridgePacket : uint32_t {
    kCommandsPacket = 0x32000001,
    kTwoPlanesPacket = 0x32000002,
    kOnePlanePacket = 0x32000003,
    kBufferPacket = 0x32000004,
};

constexpr uint32_t kMostCommandBytes = 16384, kMostResources = 64;

/// Whether the engine needs the addresses of both planes of a picture with that format. The library's AYUV
/// surfaces have only one, and so get a `kOnePlanePacket` all the same.
bool NeedsBothPlanes(SurfaceFormat format) {
    switch (format) {
        case SurfaceFormat::NV12Tiled:
        case SurfaceFormat::NV12:
        case SurfaceFormat::AYUV8888:
        case SurfaceFormat::AYUV2101010:
        case SurfaceFormat::P010: return true;
        default: return false;
    }
}

/// The engine's code for a plane's memory layout, from the host's number for it: a swizzle mode, or a tile
/// mode on older GPUs. 0 is linear, and stands for all layouts that the engine doesn't know.
uint32_t TileModeCode(const HwSurface& plane) {
    struct Layout {
        uint32_t hostMode, code;
    };
    // The comments are the modes' names (`GetSwizzleModeName`), which begin with the size of a tile.
    constexpr Layout kSwizzleModes[] = {
        {1, 1},    // 256bS
        {5, 2},    // 4kS
        {9, 3},    // 64kS
        {21, 4},   // 4kSX
        {25, 5},   // 64kSX
        {2, 6},    // 256bD
        {6, 7},    // 4kD
        {10, 8},   // 64kD
        {27, 11},  // 64kRX
    };
    const uint32_t mode = plane.GetHostSwizzleMode();
    if (mode == kNoSwizzleMode)  // a GPU with tile modes
        return plane.GetHostTileMode() == 2 ? 10 : plane.GetHostTileMode() == 7 ? 9 : 0;
    const auto* const layout = std::ranges::find(kSwizzleModes, mode, &Layout::hostMode);
    return layout != std::end(kSwizzleModes) ? layout->code : 0;
}

}  // namespace

ExternalEncodeSession::ExternalEncodeSession(GpuDevice& device)
    : device_(device),
      buffers_(device, {.width = kMostCommandBytes,
                        .height = 1,
                        .format = SurfaceFormat::X8,
                        // With `kUseLayout`, a `layoutOrAlignment` of 1 is swizzle mode 0: linear.
                        // Hosts don't get `hostWord` without `SurfaceRequest::kUseHostWord`.
                        .request = {.heapType = HeapType::Visible,
                                    .flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kUseLayout,
                                    .layoutOrAlignment = 1,
                                    .hostWord = 256,
                                    .cpuUse = CpuUse::Writes}}) {}

bool ExternalEncodeSession::IsSupported(const AdapterInfo& info) {
    constexpr uint32_t kFirstFamily = 142;
    return info.GetFamilyId() >= kFirstFamily;
}

/// Lists the display pipes that have encode engines, as indices of their records in `AdapterInfo`.
std::vector<size_t> ExternalEncodeSession::ListEngines(const AdapterInfo& info) {
    std::vector<size_t> engines;
    const size_t count =
        IsSupported(info) ? std::min<size_t>(info.Hardware().pipeCount, kDisplayPipeCount) : 0;
    for (size_t i = 0; i < count; ++i) {
        const DisplayPipe record = info.GetEngineRecord(i);
        if (record.type != 0 || record.words[0] != 0)
            engines.push_back(i);  // else the record isn't filled in
    }
    return engines;
}

/// Opens the engine that the request names, and starts the thread that calls the application back.
Status ExternalEncodeSession::Init(const Request& request) {
    if (!request.callback.function) return Status::Failed;
    callback_ = request.callback;
    const AdapterInfo& info = InfoOf(device_);
    if (!IsSupported(info)) return Status::NotSupported;

    using enum EngineKind;
    struct Core {
        uint32_t kind;             ///< as the request names it
        EngineKind first, second;  ///< in the first and in the second set of encode engines
    };
    constexpr std::array<Core, 4> kCores{{{1, NewEncode, OtherNewEncode},
                                          {2, SecondNewEncode, SecondOtherNewEncode},
                                          {4, ThirdNewEncode, ThirdOtherNewEncode},
                                          {8, NewEncode, OtherNewEncode}}};
    const auto* const core = std::ranges::find(kCores, request.engineKind, &Core::kind);
    const std::vector<size_t> engines = ListEngines(info);
    if (core == kCores.end() || request.engine >= engines.size()) return Status::Failed;
    const EngineKind engine = engines[request.engine] == 0 ? core->first : core->second;

    stream_.emplace(device_, engine);
    if (const Status status = stream_->Open(); status != Status::Ok) return status;
    submitter_.emplace(device_, engine, field::kEncodeEngine, /*lowFirst=*/true);
    worker_.emplace([this](uint64_t number) { return WaitForJob(number); },
                    [this](uint64_t number) { Notify(number); });
    return worker_->Start() ? Status::Ok : Status::Failed;
}

/// Reads a surface's record from the application's memory.
ExternalEncodeSession::Resource ExternalEncodeSession::ReadResource(ClientRecord record,
                                                                    ExternalResources records) {
    if (records == ExternalResources::Pictures) {
        return {.value = record.Get(&ExternalPicture::value),
                .isShared = record.Get(&ExternalPicture::kind) == ExternalPicture::kShared};
    }
    const uint32_t flags = record.Get(&ExternalResource::flags);
    return {.value = record.Get(&ExternalResource::value),
            .offset = record.Get(&ExternalResource::offset),
            .isBuffer = (flags & ExternalResource::kIsBuffer) != 0,
            .isShared = (flags & ExternalResource::kIsShared) != 0};
}

/// Submits commands of the application with the surfaces that they use.
Status ExternalEncodeSession::Submit(ClientRecord submission, ExternalResources records,
                                     std::span<VideoSurface* const> surfaces) {
    const uint32_t bytes = submission.Get(&ExternalSubmission::bytes),
                   count = submission.Get(&ExternalSubmission::resourceCount);
    const ClientRecord resources = submission.Follow(&ExternalSubmission::resources);
    if (!submission.Follow(&ExternalSubmission::commands) || bytes == 0 || bytes > kMostCommandBytes ||
        count > kMostResources || count > surfaces.size() || (count != 0 && !resources)) {
        return Status::Failed;
    }
    if (bytes % 4 != 0) TraceFailure(TraceCategory::Encoders);  // unusual, but left to the engine
    RecycleCompleted();

    // First allocate all that is needed after the submission: once the engine has the job, nothing may fail.
    worker_->Reserve();
    std::list<Job> added(1);
    Job& job = added.front();
    job.number = submitted_ + 1;
    job.commands = buffers_.Take();
    if (!job.commands) return Status::Failed;
    // Write the packets: where the commands lie, and each surface.
    const size_t recordBytes =
        records == ExternalResources::Pictures ? sizeof(ExternalPicture) : sizeof(ExternalResource);
    packets_.Clear();
    shared_.clear();
    packets_.Add(programs::submission::kPacket, 2)[0] = programs::submission::kEncodeOutside;
    Status status = WriteCommands(*job.commands.Surface(), submission);
    for (uint32_t i = 0; i < count && status == Status::Ok; ++i) {
        const Resource resource = ReadResource(resources.At(recordBytes * i), records);
        // Among `ExternalPicture`s, only the first shared one is kept from graphics.
        const bool takesShared = records != ExternalResources::Pictures || shared_.empty();
        if (resource.isShared && takesShared) shared_.push_back(surfaces[i]);
        const HwSurface* const plane = surfaces[i]->MainPlane();
        if (plane && (!resource.isBuffer || resource.offset < plane->GetSizeBytes())) {
            AddResource(*surfaces[i], resource);
        } else {
            status = Status::Failed;
        }
    }
    // The first packet has the length of all, after its size, its type and `kEncodeOutside`.
    packets_.Words()[3] = packets_.BytesFrom(0);
    if (status == Status::Ok) status = submitter_->Send(packets_.Words(), packets_.Addresses(), shared_);
    if (status != Status::Ok) return status;

    // The engine has the job: have the worker wait for it.
    ++submitted_;
    uint32_t fence = 0;
    if (stream_->SignalFence(fence) == Status::Ok) job.fence = fence;
    {
        const std::scoped_lock lock(lock_);
        jobs_.splice(jobs_.end(), added);
    }
    worker_->Push(submitted_);
    return Status::Ok;
}

/// Copies the application's commands into `buffer` and writes the packet for them.
Status ExternalEncodeSession::WriteCommands(VideoSurface& buffer, ClientRecord submission) {
    const uint32_t bytes = submission.Get(&ExternalSubmission::bytes);
    {
        const SurfaceLock lock(buffer);
        if (lock.Result() != Status::Ok) return lock.Result();
        if (lock.Bytes().size() < bytes) return Status::Failed;
        submission.Follow(&ExternalSubmission::commands).CopyTo(lock.Bytes().first(bytes));
    }
    const std::span<uint32_t> payload = packets_.Add(kCommandsPacket, 3);
    payload[2] = bytes;
    packets_.PutAddress(payload, 0, *buffer.MainPlane());
    return Status::Ok;
}

/// Writes the packet for a surface: a buffer, or a picture in one or two planes.
void ExternalEncodeSession::AddResource(VideoSurface& surface, const Resource& resource) {
    const HwSurface& plane = *surface.MainPlane();
    const HwSurface* const chroma = surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(1);
    const uint32_t flag = surface.IsProtected();
    if (resource.isBuffer) {
        const std::span<uint32_t> payload = packets_.Add(kBufferPacket, 4);
        payload[0] = resource.value;
        packets_.PutAddress(payload, 1, plane, resource.offset);
        payload[3] = flag;
        return;
    }
    if (!NeedsBothPlanes(surface.GetFormat()) || !chroma) {
        const std::span<uint32_t> payload = packets_.Add(kOnePlanePacket, 6);
        payload[0] = resource.value;
        packets_.PutAddress(payload, 1, plane);
        payload[3] = plane.pitch;
        payload[4] = TileModeCode(plane);
        payload[5] = flag;
        return;
    }
    const std::span<uint32_t> payload = packets_.Add(kTwoPlanesPacket, 11);
    payload[0] = resource.value;
    packets_.PutAddress(payload, 1, plane);
    // The engine expects the luma plane's address twice. Only the first is patched by the host.
    payload[3] = static_cast<uint32_t>(plane.GetGpuAddress());
    payload[4] = static_cast<uint32_t>(plane.GetGpuAddress() >> 32);
    packets_.PutAddress(payload, 5, *chroma);
    payload[7] = plane.pitch;
    payload[8] = chroma->pitch;
    payload[9] = TileModeCode(plane);
    payload[10] = flag;
}

ExternalEncodeSession::Job* ExternalEncodeSession::FindJob(uint64_t number) {
    const std::scoped_lock lock(lock_);
    const auto job = std::ranges::find(jobs_, number, &Job::number);
    return job == jobs_.end() ? nullptr : &*job;
}

/// Blocks until the engine has executed a submission; the worker calls this on its thread. The job stays
/// valid, as only completed ones are removed.
bool ExternalEncodeSession::WaitForJob(uint64_t number) {
    const Job& job = *FindJob(number);
    if (job.fence && stream_->WaitForFence(*job.fence) == Status::Ok) return true;
    // Without a fence, try to lock the buffer with the commands, which works once the engine is done. If the
    // host refuses, the worker calls again.
    return SurfaceLock(*job.commands.Surface(), VideoSurface::kDoNotFlush).Result() == Status::Ok;
}

/// Calls the application back. The worker calls this on its thread.
void ExternalEncodeSession::Notify(uint64_t number) {
    completed_.store(number, std::memory_order_release);
    callback_.function(callback_.context, number);
}

/// Returns the buffers of completed submissions to their pool.
void ExternalEncodeSession::RecycleCompleted() {
    const uint64_t completed = completed_.load(std::memory_order_acquire);
    const std::scoped_lock lock(lock_);
    while (!jobs_.empty() && jobs_.front().number <= completed) jobs_.pop_front();
}

}  // namespace mmd
