#include <array>
#include <gtest/gtest.h>

#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/gpu_block_list.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd::host_refusals_test {
namespace {

using sim::Callback;

/// Opens and closes a stream of an engine.
template <EngineKind kEngine>
Status OpenAndCloseEngine(GpuDevice& device) {
    GpuJobContext& context = device.GetEngineWriter(kEngine)->Context();
    EngineStream stream;
    const Status status = context.Open({}, stream);
    if (status == Status::Ok) context.Close(stream);
    return status;
}

/// Writes a constant for shaders, and submits it.
Status Draw(GpuDevice& device) {
    const auto writer = device.MainWriter();
    Status status = Status::Failed;
    {
        const CommandScope scope(device);
        const std::array<ConstantRegister, 1> constants{};
        status = writer->ReserveConstants();
        if (status == Status::Ok) status = writer->WriteConstantData(constants, constants);
    }
    writer->SubmitCommitted();
    return status;
}

Status FillSharedSurface(GpuDevice& device) {
    OwnedSurface surface;
    Status status = CreateSurface(device, surface, 64, 64, SurfaceFormat::XRGB8888,
                                  PictureRequest(/*isProtected=*/false));
    if (status == Status::Ok) status = surface->PrepareSync();
    if (status != Status::Ok) return status;
    surface->BeginGraphicsUse();
    status = FillSurface(*surface, /*color=*/7);
    surface->EndGraphicsUse();
    return status;
}

/// Tasks for which the library calls the host.
constexpr Status (*kTasks[])(GpuDevice&) = {
    OpenAndCloseEngine<EngineKind::Decode>,
    OpenAndCloseEngine<EngineKind::Unused2>,
    OpenAndCloseEngine<EngineKind::FirstEncode>,
    OpenAndCloseEngine<EngineKind::Jpeg>,
    OpenAndCloseEngine<EngineKind::EncodingDecode>,
    Draw,
    FillSharedSurface,
};

/// Whether the callback releases something, which leaks if the host refuses.
bool ReleasesSomething(Callback callback) {
    switch (callback) {
        case Callback::UnlockAllocation:
        case Callback::DestroyContext:
        case Callback::DestroyObject:
        case Callback::DestroySyncObject: return true;
        default: return false;
    }
}

class RefusedHostCallbacks : public testing::Test {
protected:
    /// Runs `check` for each callback with a host of its own, which reports all leaks.
    template <typename Check>
    static void ForEachCallback(Check check) {
        // A callback is known by its offset in the host's record.
        for (size_t place = 0; place < sizeof(MmdllHostRecord); place += sizeof(void*)) {
            const Callback callback{static_cast<uint16_t>(place)};
            // Only the host can delete the library's surfaces, so a refusal would always leak.
            if (callback == Callback::DestroyResource) continue;
            SCOPED_TRACE(NameOf(callback));
            check(callback);
        }
    }
    /// Accepts the leak that a refusal of this callback causes.
    static void AllowLeakBy(sim::Testbed& bed, Callback callback) {
        if (ReleasesSomething(callback)) bed.onProblem = [](const std::string&) {};
    }
};

TEST_F(RefusedHostCallbacks, DoNotAffectLaterCallsOfTheLibrary) {
    ForEachCallback([](Callback callback) {
        sim::Testbed bed;
        AllowLeakBy(bed, callback);
        GpuDevice& device = *bed.OpenDx9().Library();
        for (const auto task : kTasks) {
            // The host refuses one call, so the first try may fail. The second one must succeed.
            bed.faults.Fail(callback);
            task(device);
            bed.faults.TakeFailure(callback);  // if the first try never made this call
            EXPECT_EQ(task(device), Status::Ok) << "task " << &task - kTasks;
        }
    });
}

TEST_F(RefusedHostCallbacks, DoNotCrashTheLibraryWhenACallbackIsMissing) {
    ForEachCallback([](Callback callback) {
        sim::Testbed bed({.faults = sim::FaultPlan().Without(callback)});
        AllowLeakBy(bed, callback);
        GpuDevice& device = *bed.OpenDx9().Library();
        for (const auto task : kTasks) task(device);
    });
}

}  // namespace
}  // namespace mmd::host_refusals_test
