#include "frontend/d3d11/register_jobs.h"

#include <algorithm>
#include <array>

#include "frontend/d3d11/dxx_device.h"
#include "gpu/command_scope.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "gpu/surface_lock.h"
#include "module/adapter_info.h"
#include "module/device_services.h"

namespace mmd {
namespace {

using Numbers = std::array<uint32_t, 18>;
constexpr size_t kProgramSurfaces = 11;
using Surfaces = std::span<VideoSurface* const, kProgramSurfaces>;
enum ResultIndex : size_t { kResult = 8, kSecondResult, kLastResult };  ///< among the job's surfaces

/// An address takes two registers: the one here gets the low half, and the register after it the high half.
enum AddressRegister : uint32_t {
    kPictureAddress = 0x40F2,
    kResultAddress = 0x40F4,
    kSecondResultAddress = 0x40F8,
    kLastResultAddress = 0x4104,
};

/// A surface that the engine uses as a picture. Only the engine knows what the registers' values select.
struct PictureUse {
    size_t surface;         ///< index among the job's surfaces
    uint32_t place;         ///< for the register `kPicturePlace`
    uint32_t distance;      ///< for the register `kPictureDistance`
    uint32_t doneBits = 1;  ///< that the engine sets in `kTransferDone` once it has the address
};
constexpr PictureUse kPictures[] = {{1, 0, 128},  {2, 4, 128}, {3, 8, 128}, {4, 18, 64},
                                    {5, 22, 192}, {6, 26, 64}, {7, 30, 192}};
constexpr PictureUse kLastPicture{0, 1, 0, /*doneBits=*/15};

/// Writes the commands of a job, in which the engine reads eight pictures and writes three results.
class Program {
public:
    explicit Program(PacketWriter& writer) : writer_(writer) {}

    void Write(const Numbers& p, Surfaces surfaces) {
        BeginJob();

        // The application's numbers, in the engine's bit fields. `p[0]` isn't used.
        Set(0x4060, (p[5] * 2 | p[4]) * 8 | p[3]);
        Set(0x4061, p[2] << 16 | p[1]);
        Set(0x4044, p[8] != 0 ? p[8] | 0x10000 : 0);
        Set(0x4045, (p[7] * 2 | p[6]) * 4 | 0x202);
        SetAddress(kResultAddress, *surfaces[kResult]);
        for (const PictureUse& use : kPictures) AddPicture(use, surfaces);
        Set(0x4046, p[10] << 9 | p[9]);
        Set(0x404D, p[11] >> 4);
        SetAddress(kSecondResultAddress, *surfaces[kSecondResult]);
        Set(0x404B, p[14]);
        Set(0x404C, p[15]);
        Set(0x4066, (p[13] >> 4) << 16 | p[12] >> 4);
        Set(0x4067, 0);
        Set(0x4068, p[16]);
        Set(0x4069, p[17]);
        AddPicture(kLastPicture, surfaces);
        SetAddress(kLastResultAddress, *surfaces[kLastResult]);
        constexpr uint32_t kStart = 4;
        writer_.WriteRawRegister(0x4040, 0, kStart, 0);
    }

private:
    static constexpr uint32_t kTransferControl = 0x40AE, kTransferMask = 0x40AF, kTransferStart = 0x1400200;
    static constexpr uint32_t kPictureDistance = 0x4062, kPicturePlace = 0x4063, kTransferDone = 0x4065;

    // The arguments between number and value are a condition and a type: 0 writes, 3 waits.
    void Set(uint32_t number, uint32_t value) { writer_.WriteRawRegister(number, 0, 0, value); }
    void WaitFor(uint32_t number, uint32_t value) { writer_.WriteRawRegister(number, 3, 3, value); }

    /// Sets register 0x4077, waits until the engine confirms that in bit 16, and clears it again, before each
    /// job. The same wait follows again.
    void BeginJob() {
        Set(0x4077, 1);
        Set(kTransferControl, kTransferStart);
        Set(kTransferMask, 0x10000);
        WaitFor(0x4077, 0x10000);
        Set(0x4077, 0);
        Set(kTransferMask, 0);
        WaitFor(0x4077, 0x10000);
        Set(0x4041, 127);
    }

    void SetAddress(AddressRegister low, VideoSurface& surface) {
        const HwSurface& plane = *surface.MainPlane();
        const uint64_t address = plane.GetGpuAddress();
        const auto lowHalf = static_cast<uint32_t>(address), highHalf = static_cast<uint32_t>(address >> 32);
        // `Set` writes two dwords, the register and its value: the values come in dwords 1 and 3 from here.
        writer_.WriteRelocation({.allocation = plane.allocation,
                                 .lowValue = lowHalf,
                                 .lowKind = field::kEngine.low,
                                 .lowDword = 3,
                                 .highValue = highHalf,
                                 .highKind = field::kEngine.high,
                                 .highDword = 1});
        Set(low + 1, highHalf);
        Set(low, lowHalf);
    }

    /// Tells the engine about a picture, and waits until it has the address: all pictures use one register.
    void AddPicture(const PictureUse& use, Surfaces surfaces) {
        SetAddress(kPictureAddress, *surfaces[use.surface]);
        Set(kPictureDistance, use.distance);
        Set(kPicturePlace, use.place);
        Set(kTransferMask, use.doneBits);
        Set(kTransferControl, kTransferStart);
        WaitFor(kTransferDone, use.doneBits);
    }

    PacketWriter& writer_;
};

/// Submits a job to the engine.
Status SubmitProgram(DxxDevice& device, const Numbers& numbers, Surfaces surfaces) {
    constexpr uint32_t kBudget = 512;
    const auto hasPlane = [](VideoSurface* surface) { return surface->MainPlane() != nullptr; };
    // For older GPUs `WriteRawRegister` writes nothing: the job would seem to succeed without a result.
    const bool hasRegisters = InfoOf(device).Hardware().hasSwizzleModes;
    if (!hasRegisters || !std::ranges::all_of(surfaces, hasPlane)) return Status::Failed;

    const auto writer = device.GetEngineWriter(EngineKind::Register);
    const CommandLossWatch watch(writer->Kind());  // notices if the host refuses the commands
    writer->BeginCommands(kBudget, /*wantPreamble=*/true);
    if (!writer->EnsureRoom(kBudget)) {
        writer->AbortCommands();
        return Status::Failed;
    }
    Program(*writer).Write(numbers, surfaces);
    writer->TagPass(pass_tag::kRegisterJob);
    writer->EndCommands();
    writer->SubmitCommitted();
    return watch.FailIfLost(Status::Ok);
}

/// Runs a job, and waits until its results can be read. Other threads may use the device meanwhile.
Status RunProgram(DxxDevice& device, const Numbers& numbers, Surfaces surfaces) {
    const Status status = SubmitProgram(device, numbers, surfaces);
    if (status != Status::Ok) return status;
    // Locking the results waits for the engine. If the host refuses the locks, the job succeeds all the same:
    // the application waits when it reads the results.
    const SurfaceLock result(*surfaces[kResult]), lastResult(*surfaces[kLastResult]);
    return Status::Ok;
}

}  // namespace

RegisterJobHandler::RegisterJobHandler(DxxDevice& device)
    : JobHandler(JobCommand::RunProgram, JobCommand::DoNothing), device_(device) {}

JobStatus RegisterJobHandler::Open(ClientRecord, std::unique_ptr<EncodeStream>& stream) {
    constexpr EngineRequest kRequest{.commandSize = 32768, .allocationCount = 128};
    if (!device_.GetContext(EngineKind::Register)) return JobStatus::Failed;
    stream = std::make_unique<EncodeStream>(device_, EngineKind::Register);
    return JobStatusOf(stream->Open(kRequest));
}

JobStatus RegisterJobHandler::Run(JobCommand number, EncodeStream&, ClientRecord command,
                                  std::span<VideoSurface* const> surfaces) {
    if (number == JobCommand::DoNothing) return JobStatus::Ok;
    if (surfaces.size() < kProgramSurfaces) return JobStatus::InvalidArgument;
    const Status status =
        RunProgram(device_, command.Get<Numbers>(kData), surfaces.first<kProgramSurfaces>());
    return status == Status::Ok ? JobStatus::Ok : JobStatus::Failed;
}

}  // namespace mmd
