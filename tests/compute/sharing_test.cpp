#include "compute/sharing.h"

#include <chrono>
#include <functional>
#include <thread>
#include <utility>

#include "compute/compute_bed.h"
#include "compute/copy_fill.h"
#include "compute/create_object.h"
#include "compute/host_access.h"
#include "compute/kernel.h"
#include "compute/nd_range.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"
#include "gpu/picture_flags.h"
#include "module/process_state.h"
#include "programs/kernels/kernel_name.h"
#include "support/compute_application.h"

namespace mmd::compute::sharing_test {
namespace {

// An application shares the surfaces of its Direct3D device with the compute runtime, as images for kernels.

TEST(SharedSurfaces, BecomeComputeImagesIfDeviceAndFormatFit) {
    constexpr uint64_t kResource = 0x1234;  // the host's handle, of which only 0 is invalid
    ComputeBed bed;
    const auto share = [&](VideoSurface* surface) {
        return CreateMemFromD3D11Resource(&bed.context, surface, kResource);
    };
    EXPECT_EQ(share(nullptr).status, CallStatus::InvalidD3d11Resource);
    const OwnedSurface video = bed.Make(64, 32, SurfaceFormat::P010);
    EXPECT_EQ(CreateMemFromD3D11Resource(&bed.context, video.get(), /*resource=*/0).status,
              CallStatus::InvalidD3d11Resource);
    EXPECT_EQ(CreateMemFromD3D11Resource(nullptr, video.get(), /*resource=*/1).status,
              CallStatus::InvalidContext);
    Context* const stranger = bed.bed.OpenDx11().Library()->Get<KernelLibrary>()->GetContext();
    EXPECT_EQ(CreateMemFromD3D11Resource(stranger, video.get(), /*resource=*/1).status,
              CallStatus::InvalidContext)
        << "of another device";
    // A ten-bit picture has two planes. Chroma has half as many elements in a row, each a pair.
    const auto p010 = share(video.get()).object;
    ASSERT_TRUE(p010 && p010->Planes().size() == 2);
    EXPECT_EQ(p010->format, (ImageFormat{ChannelOrder::P010, ChannelType::UnormInt16}));
    EXPECT_EQ(p010->Planes()[1].format.order, ChannelOrder::RG);
    EXPECT_EQ(p010->Planes()[1].desc.width, 32u);

    // A kernel fills an RGB surface with red, which the application sees.
    const OwnedSurface screen = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    {
        const auto image = share(screen.get()).object;
        ASSERT_TRUE(image && image->IsShared());
        constexpr std::array<float, 4> kRed{1, 0, 0, 1};
        constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
        ASSERT_EQ(EnqueueFillImage(*image, &bed.queue, kRed.data(), kOrigin.data(), kAll.data(), {}),
                  CallStatus::Success);
    }
    const std::vector<std::byte> pixels = bed.Read(*screen);
    EXPECT_EQ(pixels[0], std::byte{0}) << "blue comes first";
    EXPECT_EQ(pixels[2], std::byte{255});
    const OwnedSurface other = bed.Make(64, 32, SurfaceFormat::UYVY);
    EXPECT_EQ(share(other.get()).status, CallStatus::OutOfResources) << "images have no such format";
}

decltype(DxxRuntimeCallbacks::Evict) hostEvict = nullptr;  // the host's own callback
std::function<void()> onEvict;                             // runs once, before the next call of it

/// After a command, the library ends its access with the callback `Evict`. In that moment, another thread of
/// the application destroys the surface.
TEST(SharedSurfaces, StayAliveUntilTheHostsEvictCallbackReturns) {
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx11Device& device = bed.OpenDx11([](sim::Dx11Host::Records& records) {
        hostEvict =
            std::exchange(records.args.callbacks.Evict, [](HostHandle host, const DxxResidency* surfaces) {
                if (const auto call = std::exchange(onEvict, {})) call();
                return hostEvict(host, surfaces);
            });
    });
    // The image shows the second slice of an array.
    const sim::SurfaceHandle texture =
        device.CreateSurface({.width = 64, .height = 32, .format = sim::kArgb8888, .count = 2});
    const Ticket resource = *device.PlaceOf(texture.resource);
    DxxVideoSurface* const slice = Find<DxxVideoSurface>(resource)->Slice(1);
    KernelLibrary& library = *device.Library()->Get<KernelLibrary>().operator->();
    const auto image = CreateMemFromD3D11Resource(library.GetContext(), slice, texture.resource).object;
    ASSERT_TRUE(image);
    // If nothing kept the other thread from it, the slice would be destroyed within 100 ms.
    bool isGone = false;
    std::jthread other;
    onEvict = [&, ticket = slice->GetTicket()] {
        other = std::jthread([&] { device.Call(&DxxFunctionTable::DestroySlice, resource, 1u); });
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        isGone = !FindHostedObject(ticket);
    };
    constexpr std::array<float, 4> kRed{1, 0, 0, 1};
    constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    EXPECT_EQ(
        EnqueueFillImage(*image, library.GetCommandQueue(), kRed.data(), kOrigin.data(), kAll.data(), {}),
        CallStatus::Success);
    EXPECT_TRUE(other.joinable()) << "the callback must have been called";
    EXPECT_FALSE(isGone);
}

/// Two threads have recorded commands for a surface, and the first one ends its access.
TEST(SharedSurfaces, StayResidentUntilAllTheirCommandsAreSubmitted) {
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx11Device& device = bed.OpenDx11([](sim::Dx11Host::Records& records) {
        hostEvict =
            std::exchange(records.args.callbacks.Evict, [](HostHandle host, const DxxResidency* surfaces) {
                if (const auto call = std::exchange(onEvict, {})) call();
                return hostEvict(host, surfaces);
            });
    });
    const sim::SurfaceHandle texture =
        device.CreateSurface({.width = 64, .height = 32, .format = sim::kArgb8888});
    auto* const surface = Find<DxxVideoSurface>(*device.PlaceOf(texture.resource));
    KernelLibrary& library = *device.Library()->Get<KernelLibrary>().operator->();
    const auto image = CreateMemFromD3D11Resource(library.GetContext(), surface, texture.resource).object;
    // The kernel's arguments are the image, the size of the filled part, and the color.
    const auto fill = library.GetContext()->GetBuiltInKernel(KernelName::FillImageFloat);
    ASSERT_TRUE(image && fill);
    fill->SetArg(0, image.Get());
    fill->SetArg(1, std::array<uint32_t, 2>{64, 32});
    fill->SetArg(2, std::array<uint32_t, 4>{});
    constexpr std::array<uint64_t, 2> kAll{64, 32};
    const auto prepare = [&] {
        return PrepareNDRange(*fill, *library.GetCommandQueue(), {.dimensions = 2, .globalSize = kAll.data()},
                              {})
            .object;
    };
    // The first command is submitted, and the second one only recorded, when the first ends its access. That
    // must submit the second one before the host may evict the surface.
    const Ref<Command> first = prepare(), second = prepare();
    const size_t before = bed.journal.submissions.size();
    size_t submitted = 0;
    onEvict = [&] { submitted = bed.journal.submissions.size() - before; };
    EXPECT_TRUE(first->Execute());
    device.Library()->MainWriter()->SubmitCommitted();
    EXPECT_TRUE(second->Execute());
    EXPECT_TRUE(first->ReturnSurfaces());
    EXPECT_EQ(submitted, 2u);
}

/// Video processors don't improve pictures that the application has written itself. The steps up to `Map`
/// only read.
TEST(SharedSurfaces, BypassVideoProcessingOnceTheApplicationWritesThem) {
    constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    const std::byte one{};
    std::vector<std::byte> seen(size_t{64} * 32);
    enum class Step {
        Share,
        Copy,          // from the picture to another surface
        CopyToBuffer,  // from the picture
        CopyMemory,    // the same, but the picture is a buffer, too
        Read,
        Map,
        CopyOver,        // from the other surface to the picture
        CopyFromBuffer,  // to the picture
        Write,
        MapToWrite
    };
    for (const Step step : {Step::Share, Step::Copy, Step::CopyToBuffer, Step::CopyMemory, Step::Read,
                            Step::Map, Step::CopyOver, Step::CopyFromBuffer, Step::Write, Step::MapToWrite}) {
        ComputeBed bed;
        const OwnedSurface video = bed.Make(64, 32, SurfaceFormat::NV12),
                           other = bed.Make(64, 32, SurfaceFormat::X8);
        const auto image = CreateMemFromDx9Surface(&bed.context, video.get(), /*resource=*/1,
                                                   MemObject::kReadWrite, /*plane=*/0)
                               .object,
                   rest = CreateMemFromD3D11Resource(&bed.context, other.get(), /*resource=*/2).object,
                   memory = CreateBufferView(&bed.context, image.Get()).object,
                   buffer = CreateBuffer(&bed.context, {}, seen.size()).object;
        ASSERT_TRUE(image && rest && memory && buffer);
        const auto copy = [&](MemObject& from, MemObject& to) {
            return EnqueueCopyImage(&bed.queue, &from, &to, kOrigin.data(), kOrigin.data(), kAll.data(), {});
        };
        const auto transfer = [&](HostMemory host, const std::array<uint64_t, 3>& region) {
            return EnqueueImageTransfer(&bed.queue, image.Get(),
                                        {.host = host, .origin = kOrigin.data(), .region = region.data()},
                                        /*blocking=*/true, {});
        };
        const auto map = [&](uint64_t flags) {
            uint64_t pitch = 0;
            void* const address =
                EnqueueMapImage(
                    &bed.queue, *image,
                    {.flags = flags, .origin = kOrigin.data(), .region = kAll.data(), .rowPitchOut = &pitch},
                    /*blocking=*/true, {})
                    .address;
            return EnqueueUnmap(&bed.queue, image.Get(), address, {});
        };
        CallStatus status = CallStatus::Success;
        if (step == Step::Copy) status = copy(*image, *rest);
        if (step == Step::CopyToBuffer)
            status = EnqueueCopyImageToBuffer(&bed.queue, image.Get(), buffer.Get(), kOrigin.data(),
                                              kAll.data(), /*offset=*/0, {});
        if (step == Step::CopyMemory)
            status = EnqueueCopyBuffer(&bed.queue, memory.Get(), buffer.Get(), /*sourceOffset=*/0,
                                       /*targetOffset=*/0, seen.size(), {});
        if (step == Step::Read) status = transfer({.destination = seen.data()}, kAll);
        if (step == Step::Map) status = map(kMapRead);
        if (step == Step::CopyOver) status = copy(*rest, *image);
        if (step == Step::CopyFromBuffer)
            status = EnqueueCopyBufferToImage(&bed.queue, buffer.Get(), image.Get(), /*offset=*/0,
                                              kOrigin.data(), kAll.data(), {});
        if (step == Step::Write) status = transfer({.source = &one}, {1, 1, 1});
        if (step == Step::MapToWrite) status = map(kMapWrite);
        EXPECT_EQ(status, CallStatus::Success);
        EXPECT_EQ(bed.queue.Finish(), CallStatus::Success);
        const bool writes = step >= Step::CopyOver;
        EXPECT_EQ(PictureFlags(*video).isBypassed, writes) << "step " << int(step);
    }
}

/// An application destroys a surface that is mapped, and that a pending command of the queue uses.
TEST(SharedSurfaces, FailTheirCommandsOnceDestroyed) {
    constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    constexpr std::array<float, 4> kRed{1, 0, 0, 1};
    ComputeBed bed;
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    const OwnedSurface other = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    const auto image = CreateMemFromD3D11Resource(&bed.context, surface.get(), /*resource=*/1).object;
    const auto rest = CreateMemFromD3D11Resource(&bed.context, other.get(), /*resource=*/2).object;
    const auto fill = [&](MemObject& target, const WaitList& wait = {}) {
        return EnqueueFillImage(target, deferred.Get(), kRed.data(), kOrigin.data(), kAll.data(), wait);
    };
    uint64_t pitch = 0;
    const ImageMap map{
        .flags = kMapWrite, .origin = kOrigin.data(), .region = kAll.data(), .rowPitchOut = &pitch};
    ASSERT_TRUE(EnqueueMapImage(&bed.queue, *image, map, /*blocking=*/true, {}).address);
    // The second command waits for the first one, which is lost with its surface.
    Event* lost = nullptr;
    ASSERT_EQ(fill(*image, {.eventOut = &lost}), CallStatus::Success);
    ASSERT_EQ(fill(*rest, {.count = 1, .events = &lost}), CallStatus::Success);
    surface.reset();
    EXPECT_EQ(deferred->Finish(), CallStatus::InvalidOperation);
    EXPECT_FALSE(lost->Wait());
    lost->Release();
    EXPECT_EQ(EnqueueMapImage(&bed.queue, *image, map, /*blocking=*/true, {}).address, nullptr);
    EXPECT_EQ(Resolve<MemObject>(image.Get()), nullptr);

    // The command that waited hasn't changed the other surface. The queue continues with later commands.
    EXPECT_EQ(ComputeBed::Read(*other)[2], std::byte{0});
    EXPECT_EQ(fill(*rest), CallStatus::Success);
    EXPECT_EQ(deferred->Finish(), CallStatus::Success);
    EXPECT_EQ(ComputeBed::Read(*other)[2], std::byte{255});
}

/// Commands of an application for an image.
class ImageCommands {
public:
    explicit ImageCommands(ComputeApplication& application, uint64_t queueKind)
        : application_(application),
          context_(application.MakeContext()),
          queue_(application.Make(ComputeCreateQueue::kCommand, context_, uint64_t{0}, queueKind)),
          buffer_(application.Make(ComputeCreateBuffer::kCommand, context_, uint64_t{0}, uint64_t{4096},
                                   uint64_t{0})) {}

    static constexpr int kCount = 4;
    static constexpr int kRead = 1, kWrite = 2;  // 0 fills the image, and 3 copies it to a buffer
    /// Sends the command with this number, which may wait for an event first. Returns the status. The first
    /// field of a record is the answer. Reads and writes are blocking (1), and rows have no gaps (pitches of
    /// 0).
    ComputeStatus Send(int command, void* image, const ComputeWait& wait = {}) {
        const uint64_t* const at = kOrigin.data();
        const uint64_t* const all = kAll.data();
        switch (command) {
            case 0: return Run(ComputeFillImage{{}, queue_, image, kWhite.data(), at, all, wait});
            case kRead:
                return Run(ComputeReadImage{{}, queue_, image, 1, at, all, 0, 0, bytes_.data(), wait});
            case kWrite:
                return Run(ComputeWriteImage{{}, queue_, image, 1, at, all, 0, 0, bytes_.data(), wait});
            default: return Run(ComputeCopyToBuffer{{}, queue_, image, buffer_, at, all, 0, wait});
        }
    }
    void Flush() { Run(ComputeFlush{{}, queue_}); }
    void* Context() const { return context_; }

private:
    static constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    static constexpr std::array<float, 4> kWhite{1, 1, 1, 1};

    template <typename Record>
    ComputeStatus Run(const Record& record) {
        return application_.Run(record).status;
    }

    ComputeApplication& application_;
    void* const context_;
    void* const queue_;
    void* const buffer_;
    std::vector<std::byte> bytes_ = std::vector<std::byte>(64 * 32 * 4);
};
constexpr uint64_t kDeferred = 0, kImmediate = 0x10000;  // kinds of queues

/// Sends commands for surfaces until these are refused, while another thread destroys the surface.
template <typename Device>
void UseWhileSurfacesEnd(Device& device) {
    constexpr int kRounds = 400;
    ComputeApplication application(device);
    ImageCommands commands(application, kDeferred);
    for (int round = 0; round < kRounds; ++round) {
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 64, .height = 32});
        void* const image = application.ShareLuma(commands.Context(), surface);
        const std::jthread other([&] { device.DestroySurface(surface); });
        // Ends once the surface is destroyed.
        while (commands.Send(round % commands.kCount, image) == ComputeStatus::Success) commands.Flush();
        EXPECT_EQ(application.Call(ComputeUse::kReleaseMemory, image), 0);
    }
}

/// Applications destroy surfaces on one thread while another one still uses their images.
TEST(SharedSurfaces, RefuseCommandsWhileAnotherThreadDestroysThem) {
    sim::Testbed bed({.chip = sim::kChip130});
    bed.journal.recording = false;
    UseWhileSurfacesEnd(bed.OpenDx9());
    UseWhileSurfacesEnd(bed.OpenDx11());
}

decltype(DxxRuntimeCallbacks::LockAllocation) hostLock = nullptr;
std::function<void()> onLock;

/// Opens a device whose host runs `onLock`, once, before it locks a surface for the CPU.
sim::Dx11Device& OpenWithOnLock(sim::Testbed& bed) {
    return bed.OpenDx11([](sim::Dx11Host::Records& records) {
        hostLock = std::exchange(records.args.callbacks.LockAllocation, [](auto... arguments) {
            if (const auto call = std::exchange(onLock, {})) call();
            return hostLock(arguments...);
        });
    });
}

/// An application destroys the surface on another thread while the CPU reads or writes it or, if the host
/// refuses the lock, a copy that the host makes.
TEST(SharedSurfaces, StayAliveWhileTheCpuAccessesThem) {
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx11Device& device = OpenWithOnLock(bed);
    ComputeApplication application(device);
    ImageCommands commands(application, kImmediate);
    // A command, and how many locks the host refuses.
    for (const auto& [command, refusals] : {std::pair{ImageCommands::kRead, 0},
                                            {ImageCommands::kRead, 1},
                                            {ImageCommands::kWrite, 0},
                                            {ImageCommands::kWrite, 1}}) {
        const sim::SurfaceHandle surface =
            device.CreateSurface({.width = 128, .height = 32, .format = sim::kYuy2});  // the host copies YUY2
        void* const image = application.ShareLuma(commands.Context(), surface);
        bed.faults.Fail(sim::Callback::DxxLockAllocation, refusals);
        bool isGone = true;
        std::jthread other;
        onLock = [&, ticket = *device.PlaceOf(surface.resource)] {
            other = std::jthread([&] { device.DestroySurface(surface); });
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            isGone = !FindHostedObject(ticket);
        };
        EXPECT_EQ(commands.Send(command, image), ComputeStatus::Success);
        EXPECT_FALSE(isGone);
    }
}

/// The host destroys a whole array at once, without destroying its slices first.
TEST(SharedSurfaces, ArraySlicesStayAliveWhileTheCpuAccessesThem) {
    constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx11Device& device = OpenWithOnLock(bed);
    const sim::SurfaceHandle texture =
        device.CreateSurface({.width = 64, .height = 32, .format = sim::kArgb8888, .count = 2});
    const Ticket resource = *device.PlaceOf(texture.resource);
    DxxVideoSurface* const slice = Find<DxxVideoSurface>(resource)->Slice(1);
    KernelLibrary& library = *device.Library()->Get<KernelLibrary>().operator->();
    const auto image = CreateMemFromD3D11Resource(library.GetContext(), slice, texture.resource).object;
    ASSERT_TRUE(image);
    bool isGone = true;
    std::jthread other;
    onLock = [&, ticket = slice->GetTicket()] {
        other = std::jthread([&] { device.Call(&DxxFunctionTable::DestroyResource, resource); });
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        isGone = !FindHostedObject(ticket);
    };
    std::vector<std::byte> bytes(size_t{64} * 32 * 4);
    const ImageTransfer read{
        .host = {.destination = bytes.data()}, .origin = kOrigin.data(), .region = kAll.data()};
    EXPECT_EQ(EnqueueImageTransfer(library.GetCommandQueue(), image.Get(), read, /*blocking=*/true, {}),
              CallStatus::Success);
    EXPECT_FALSE(isGone);
}

/// The thread that destroys a surface may be the one that completes an event for which a command waits.
TEST(SharedSurfaces, CanBeDestroyedWhileTheirCommandWaitsForAnEvent) {
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx9Device& device = bed.OpenDx9();
    ComputeApplication application(device);
    ImageCommands commands(application, kImmediate);
    for (int command = 0; command < commands.kCount; ++command) {
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 64, .height = 32});
        void* const image = application.ShareLuma(commands.Context(), surface);
        void* const event = application.Make(ComputeCreateEvent::kCommand, commands.Context());
        std::jthread waiting([&] {
            EXPECT_NE(commands.Send(command, image, {.count = 1, .events = &event}), ComputeStatus::Success);
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until the command waits
        device.DestroySurface(surface);
        application.Run(ComputeSetEvent{.event = event});
    }
}

/// Hosts refuse to release memory that is still locked.
TEST(SharedSurfaces, AreUnlockedIfDestroyedWhileMapped) {
    constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    ComputeBed bed;
    const sim::SurfaceHandle surface = bed.dx9.CreateSurface({.width = 64, .height = 32});
    const auto image =
        CreateMemFromDx9Surface(&bed.context,
                                Dx9VideoSurface::FindForGpu(bed.device, surface.resource, /*subresource=*/0),
                                surface.resource, MemObject::kReadWrite, /*plane=*/0)
            .object;
    ASSERT_TRUE(image);
    uint64_t pitch = 0;
    const ImageMap map{
        .flags = kMapWrite, .origin = kOrigin.data(), .region = kAll.data(), .rowPitchOut = &pitch};
    ASSERT_TRUE(EnqueueMapImage(&bed.queue, *image, map, /*blocking=*/true, {}).address);
    bed.dx9.DestroySurface(surface);  // the test bed would report a remaining lock
}

/// Applications that register with the capability provider run kernels of their own, which can't read tiled
/// pictures. They get linear copies.
TEST(SharedTiledPictures, AlwaysMatchTheirLinearCopies) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    constexpr std::array<uint64_t, 3> kStart{}, kAll{kWidth, kHeight, 1}, kLeft{kWidth / 2, kHeight, 1};
    ComputeBed bed;
    const OwnedSurface video = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    ComputeBed::FillWithNoise(*video);
    video->SetFormat(SurfaceFormat::NV12Tiled);
    std::vector<std::byte> expected = ComputeBed::Read(*video);
    const std::vector<std::byte> chroma = ComputeBed::Read(*video, 1);
    const auto share = [&] {
        return CreateMemFromD3D11Resource(&bed.context, video.get(), /*resource=*/1).object;
    };
    EXPECT_EQ(&share()->Surface(), video.get()) << "kernels use the picture itself";

    // With a registered application, kernels get a copy with both planes.
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    provider.Register({.tableCallback = [](void*, FeatureTableNotice*) {}});
    const Ref<MemObject> image = share();
    provider.Register({});
    ASSERT_TRUE(image && image->Planes().size() == 2);
    EXPECT_NE(&image->Surface(), video.get());
    EXPECT_EQ(image->Planes()[1].format.order, ChannelOrder::RG);
    EXPECT_EQ(image->Planes()[1].desc.width, kWidth / 2);

    // Each of two queues fills the left half of luma: with white, then with a fifth of that.
    const auto luma = CreatePlaneImage(&bed.context, image.Get(), /*plane=*/0).object;
    ASSERT_TRUE(luma);
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    std::vector<std::byte> seen(expected.size());
    for (CommandQueue* const queue : {&bed.queue, deferred.Get()}) {
        const float grey = queue == &bed.queue ? 1.0f : 0.2f;
        const std::array<float, 4> color{grey, grey, grey, grey};
        ASSERT_EQ(EnqueueFillImage(*luma, queue, color.data(), kStart.data(), kLeft.data(), {}),
                  CallStatus::Success);
        // The next command sees the change, and so does the application's own device.
        const OwnedSurface other = bed.Make(kWidth, kHeight, SurfaceFormat::X8);
        const auto copy = CreateMemFromD3D11Resource(&bed.context, other.get(), /*resource=*/2).object;
        ASSERT_EQ(
            EnqueueCopyImage(queue, luma.Get(), copy.Get(), kStart.data(), kStart.data(), kAll.data(), {}),
            CallStatus::Success);
        ASSERT_EQ(queue->Finish(), CallStatus::Success);
        for (size_t i = 0; i < expected.size(); ++i)
            if (i % kWidth < kWidth / 2) expected[i] = std::byte(grey * 255);
        EXPECT_EQ(ComputeBed::Read(*other), expected);
        EXPECT_EQ(ComputeBed::Read(*video), expected);
        EXPECT_EQ(ComputeBed::Read(*video, 1), chroma);
    }

    // The next reader must see what the application draws in the meantime, and the application must see what
    // the CPU writes through the compute runtime.
    ComputeBed::FillWithNoise(*video, /*seed=*/7);
    expected = ComputeBed::Read(*video);
    const auto transfer = [&](HostMemory host, const std::array<uint64_t, 3>& region) {
        return EnqueueImageTransfer(&bed.queue, luma.Get(),
                                    {.host = host, .origin = kStart.data(), .region = region.data()},
                                    /*blocking=*/true, {});
    };
    ASSERT_EQ(transfer({.destination = seen.data()}, kAll), CallStatus::Success);
    EXPECT_EQ(seen, expected);
    const std::byte one{0x55};
    ASSERT_EQ(transfer({.source = &one}, {1, 1, 1}), CallStatus::Success);
    expected[0] = one;
    EXPECT_EQ(ComputeBed::Read(*video), expected);
}

/// A plane of a tiled picture, as applications with their own kernels get it: in a linear copy.
Ref<MemObject> ShareCopy(ComputeBed& bed, VideoSurface& video, uint32_t plane) {
    video.SetFormat(SurfaceFormat::NV12Tiled);
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    provider.Register({.tableCallback = [](void*, FeatureTableNotice*) {}});
    auto image =
        CreateMemFromDx9Surface(&bed.context, &video, /*resource=*/1, MemObject::kReadWrite, plane).object;
    provider.Register({});
    return image;
}

/// An application reads the surface once the first command is done, and only then allows the second.
TEST(SharedTiledPictures, AreUpdatedFromTheirCopyBeforeACommandCompletes) {
    constexpr std::array<uint64_t, 3> kStart{}, kAll{64, 32, 1};
    constexpr std::array<float, 4> kBlack{}, kWhite{1, 1, 1, 1};
    ComputeBed bed;
    const OwnedSurface video = bed.Make(64, 32, SurfaceFormat::NV12);
    const Ref<MemObject> luma = ShareCopy(bed, *video, /*plane=*/0);
    const auto queue = CommandQueue::Create(bed.context, /*properties=*/0).object;
    const auto signal = Ref<Event>::Adopt(new Event(bed.context));
    Event* const events[] = {signal.Get()};
    Event* done = nullptr;
    const auto fill = [&](const std::array<float, 4>& color, const WaitList& wait) {
        return EnqueueFillImage(*luma, queue.Get(), color.data(), kStart.data(), kAll.data(), wait);
    };
    ASSERT_EQ(fill(kWhite, {.eventOut = &done}), CallStatus::Success);
    ASSERT_EQ(fill(kBlack, {.count = 1, .events = events}), CallStatus::Success);
    std::jthread flush([&] { queue->Flush(); });
    while (done->RefreshStatus() != Execution::Complete) std::this_thread::yield();
    done->Release();
    EXPECT_EQ(ComputeBed::Read(*video)[0], std::byte{255});
    signal->SetStatus(Execution::Complete);
}

/// The copies before and after each kernel are submitted with it.
TEST(SharedTiledPictures, AreCopiedInTheSubmissionOfTheKernel) {
    constexpr std::array<uint64_t, 3> kStart{}, kAll{64, 32, 1};
    constexpr std::array<float, 4> kWhite{1, 1, 1, 1};
    ComputeBed bed;
    const OwnedSurface video = bed.Make(64, 32, SurfaceFormat::NV12);
    const Ref<MemObject> luma = ShareCopy(bed, *video, /*plane=*/0);
    const auto queue = CommandQueue::Create(bed.context, /*properties=*/0).object;
    const auto fillTenTimes = [&] {
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(EnqueueFillImage(*luma, queue.Get(), kWhite.data(), kStart.data(), kAll.data(), {}),
                      CallStatus::Success);
        EXPECT_EQ(queue->Flush(), CallStatus::Success);
    };
    fillTenTimes();  // the first time, kernels and copies get their memory
    const size_t before = bed.bed.journal.calls.size();
    fillTenTimes();
    // Ten submissions or more would mean that kernels are submitted one by one.
    EXPECT_LT(bed.bed.journal.Count(sim::Callback::ReleaseCommandBuffer, before), 5);
}

/// A command first copies the whole picture, changes the left half, and copies all back. If the host refuses
/// one of the steps, the right half mustn't change.
TEST(SharedTiledPictures, StayIntactIfCopyingThemFails) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    constexpr std::array<uint64_t, 3> kStart{}, kLeft{kWidth / 2, kHeight, 1};
    constexpr std::array<float, 4> kWhite{1, 1, 1, 1};
    ComputeBed bed;
    const OwnedSurface video = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const Ref<MemObject> luma = ShareCopy(bed, *video, /*plane=*/0);
    ASSERT_TRUE(luma);
    // The host refuses the first reference to an allocation, then the second, until the command needs no
    // more.
    bool isOver = false;
    for (int refused = 0; !isOver; ++refused) {
        SCOPED_TRACE(refused);
        ComputeBed::FillWithNoise(*video, static_cast<uint32_t>(refused));
        const std::vector<std::byte> expected = ComputeBed::Read(*video);
        bed.bed.faults.Fail(sim::Callback::AddAllocationRefEx, /*times=*/1, refused);
        const bool isDone = EnqueueFillImage(*luma, &bed.queue, kWhite.data(), kStart.data(), kLeft.data(),
                                             {}) == CallStatus::Success &&
                            bed.queue.Finish() == CallStatus::Success;
        isOver = bed.bed.faults.TakeFailure(sim::Callback::AddAllocationRefEx);
        bed.bed.faults = {};
        const std::vector<std::byte> shown = ComputeBed::Read(*video);
        for (size_t i = 0; i < expected.size(); ++i)
            ASSERT_TRUE(i % kWidth < kWidth / 2 || shown[i] == expected[i]) << i;
        EXPECT_TRUE(!isDone || shown[0] == std::byte{255});
    }
}

/// Applications may open each plane separately, or the same one twice, and kernels may write both at once.
TEST(SharedTiledPictures, HaveOneLinearCopyForAllTheirImages) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    constexpr std::array<uint64_t, 3> kStart{}, kAll{kWidth, kHeight, 1}, kHalf{kWidth / 2, kHeight / 2, 1};
    constexpr std::array<float, 4> kWhite{1, 1, 1, 1};
    ComputeBed bed;
    const OwnedSurface video = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    ComputeBed::FillWithNoise(*video);
    const Ref<MemObject> luma = ShareCopy(bed, *video, /*plane=*/0),
                         chroma = ShareCopy(bed, *video, /*plane=*/1),
                         again = ShareCopy(bed, *video, /*plane=*/0);
    ASSERT_TRUE(luma && chroma && again);

    const auto queue = CommandQueue::Create(bed.context, /*properties=*/0).object;
    std::vector<std::byte> seen(size_t{kWidth} * kHeight);
    ASSERT_EQ(EnqueueFillImage(*luma, queue.Get(), kWhite.data(), kStart.data(), kAll.data(), {}),
              CallStatus::Success);
    ASSERT_EQ(EnqueueFillImage(*chroma, queue.Get(), kWhite.data(), kStart.data(), kHalf.data(), {}),
              CallStatus::Success);
    ASSERT_EQ(EnqueueImageTransfer(
                  queue.Get(), again.Get(),
                  {.host = {.destination = seen.data()}, .origin = kStart.data(), .region = kAll.data()},
                  /*blocking=*/false, {}),
              CallStatus::Success);
    ASSERT_EQ(queue->Finish(), CallStatus::Success);
    const std::vector<std::byte> white(seen.size(), std::byte{255});
    EXPECT_EQ(seen, white);
    EXPECT_EQ(ComputeBed::Read(*video), white);
    EXPECT_EQ(ComputeBed::Read(*video, 1), std::vector(white.size() / 2, std::byte{255}));
}

/// Each thread has its own picture and queue on the same GPU.
TEST(SharedTiledPictures, AreUpdatedFromTheirCopiesOnSeveralThreads) {
    constexpr std::array<uint64_t, 3> kStart{}, kAll{64, 32, 1};
    ComputeBed bed;
    const std::array videos{bed.Make(64, 32, SurfaceFormat::NV12), bed.Make(64, 32, SurfaceFormat::NV12)};
    const std::array images{ShareCopy(bed, *videos[0], /*plane=*/0), ShareCopy(bed, *videos[1], /*plane=*/0)};
    std::array<int, 2> failures{};
    const auto fill = [&](size_t i) {
        const auto queue = CommandQueue::Create(bed.context, /*properties=*/0).object;
        for (int value = 1; value <= 50; ++value) {
            const float grey = static_cast<float>(value) / 255;
            const std::array<float, 4> color{grey, grey, grey, grey};
            EnqueueFillImage(*images[i], queue.Get(), color.data(), kStart.data(), kAll.data(), {});
            const bool isDone = queue->Finish() == CallStatus::Success;
            // The last pixel has the color, too.
            failures[i] +=
                !isDone || bed.Look(*videos[i]).Row(/*plane=*/0, /*row=*/31)[63] != std::byte(value);
        }
    };
    std::thread other(fill, 1);
    fill(0);
    other.join();
    EXPECT_EQ(failures, (std::array<int, 2>{}));
}

}  // namespace
}  // namespace mmd::compute::sharing_test
