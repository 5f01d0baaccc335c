#include "compute/kernel.h"

#include "compute/compute_bed.h"
#include "compute/container.h"
#include "compute/nd_range.h"
#include "compute/sampler.h"
#include "programs/kernels/kernel_name.h"

namespace mmd::compute::kernel_test {
namespace {

// Types of arguments, as containers number them, and the access of images that the kernel reads.
constexpr uint32_t kInt = 4, kUchar = 6, kUshort = 7, kUint = 8, kFloat = 10, kImage = 19;
constexpr uint32_t kRead = 2;

/// Builds the container's program, and creates its kernel.
Ref<Kernel> Make(ComputeBed& bed, const TestContainer& container) {
    const auto program = Ref<Program>::Adopt(new Program(bed.context, container.Pack()));
    EXPECT_EQ(program->Build(), CallStatus::Success);
    return program->CreateKernel(container.name).object;
}

/// What the GPU will read at this offset in the kernel's block of arguments.
template <typename T>
T ValueAt(const Kernel& kernel, uint32_t offset) {
    T value;
    std::memcpy(&value, &kernel.GetBindings().values[offset], sizeof(T));
    return value;
}

TEST(KernelArguments, AreRefusedIfSizeOrTypeDoesntFit) {
    ComputeBed bed;
    TestContainer container;
    // The values of all arguments lie in a block of 1,024 bytes, each at its offset. Buffers need 8 bytes
    // there.
    container.arguments = {{.name = "int4", .type = kInt, .width = 4},
                           {.name = "buffer", .memory = kGlobal, .offset = 1020},
                           {.name = "image", .type = kImage, .offset = 32, .access = kRead},
                           {.name = "plain", .type = kImage, .offset = 64},  // without an access
                           {.name = "late", .type = kUint, .offset = 1022}};
    const auto kernel = Make(bed, container);
    const OwnedSurface surface = bed.Make(64, 4, SurfaceFormat::ARGB8888);
    const auto image =
        ShowPlaneAsImage(bed.context, *surface, /*plane=*/0, {ChannelOrder::BGRA, ChannelType::UnormInt8});
    MemObject *const object = image.Get(), *const none = nullptr;
    constexpr std::array<uint32_t, 4> kNumbers{1, 2, 3, 4};
    EXPECT_EQ(kernel->SetArg(5, kNumbers), CallStatus::InvalidArgIndex) << "there are five arguments";
    EXPECT_EQ(kernel->SetArg(0, /*size=*/8, kNumbers.data()), CallStatus::InvalidArgSize);
    EXPECT_EQ(kernel->SetArg(0, /*size=*/16, nullptr), CallStatus::InvalidArgValue);
    EXPECT_EQ(kernel->SetArg(0, kNumbers), CallStatus::Success);
    EXPECT_EQ(kernel->SetArg(1, none), CallStatus::InvalidMemObject);
    EXPECT_EQ(kernel->SetArg(1, object), CallStatus::OutOfHostMemory)
        << "the buffer's address ends after the block";
    EXPECT_EQ(kernel->SetArg(2, none), CallStatus::InvalidMemObject);
    EXPECT_EQ(kernel->SetArg(2, object), CallStatus::Success);
    EXPECT_EQ(kernel->SetArg(3, object), CallStatus::InvalidArgValue) << "neither read nor written";
    EXPECT_EQ(kernel->SetArg(4, uint32_t{1}), CallStatus::OutOfResources) << "the value ends after the block";
    EXPECT_FALSE(kernel->AreArgsSet());
    EXPECT_EQ(kernel->GetBindings().valueBytes, 64u)
        << "the image has 32 bytes at offset 32; later ones failed";
    const Bindings::Image& bound = kernel->GetBindings().images.at(0);
    EXPECT_EQ(bound.binding.selects[0], ComponentSelect::Z) << "blue comes first";
    EXPECT_EQ(bound.binding.format, HwFormat::R8G8B8A8);
    EXPECT_EQ(ValueAt<uint32_t>(*kernel, 32), 64u) << "the image's width";
}

TEST(KernelArguments, PlaceEachFourElementsOfSmallVectorsIn16Bytes) {
    ComputeBed bed;
    TestContainer container;
    container.arguments = {{.name = "bytes", .type = kUchar, .width = 8},
                           {.name = "words", .type = kUshort, .width = 16, .offset = 32},
                           {.name = "floats", .type = kFloat, .width = 8, .offset = 96}};
    const auto kernel = Make(bed, container);
    // Four bytes lie at the beginning of each 16 bytes, with zeros after them. Floats follow each other.
    EXPECT_EQ(kernel->SetArg(0, std::array<uint8_t, 8>{1, 2, 3, 4, 5, 6, 7, 8}), CallStatus::Success);
    EXPECT_EQ(ValueAt<uint64_t>(*kernel, 0), 0x04030201u);
    EXPECT_EQ(ValueAt<uint64_t>(*kernel, 16), 0x08070605u);
    EXPECT_EQ(kernel->SetArg(1, std::array<uint16_t, 16>{}), CallStatus::Success);
    EXPECT_EQ(kernel->GetBindings().valueBytes, 96u) << "16 elements from byte 32 on";
    EXPECT_EQ(kernel->SetArg(2, std::array<float, 8>{0, 1, 2, 3, 4, 5, 6, 7}), CallStatus::Success);
    EXPECT_EQ(ValueAt<float>(*kernel, 96 + 28), 7.0f);
}

TEST(KernelArguments, PlaceLocalMemoryAfterTheKernelsOwn) {
    ComputeBed bed;
    TestContainer container;
    container.localBytes = 1024;  // the kernel's own
    container.arguments = {{.name = "a", .memory = kLocal},
                           {.name = "b", .offset = 16},
                           {.name = "c", .memory = kLocal, .offset = 32}};
    const auto kernel = Make(bed, container);
    // Of local memory, which the threads of a group share, the application only sets the size.
    EXPECT_EQ(kernel->SetArg(0, /*size=*/256, nullptr), CallStatus::Success);
    EXPECT_EQ(kernel->SetArg(2, /*size=*/512, nullptr), CallStatus::Success);
    EXPECT_EQ(kernel->GetBindings().localBytes, 1792u) << "1024 + 256 + 512";
    EXPECT_EQ(kernel->SetArg(0, /*size=*/128, nullptr), CallStatus::Success);
    EXPECT_EQ(ValueAt<uint32_t>(*kernel, 32), 1152u) << "where the second argument's memory begins";
    EXPECT_EQ(kernel->GetBindings().localBytes, 1664u);

    EXPECT_EQ(kernel->SetArg(1, uint32_t{}), CallStatus::Success);
    EXPECT_EQ(kernel->SetArg(0, uint64_t{1} << 32, nullptr), CallStatus::Success);
    constexpr uint64_t kItems = 64;
    EXPECT_EQ(EnqueueNDRangeKernel(*kernel, &bed.queue, {.dimensions = 1, .globalSize = &kItems}),
              CallStatus::OutOfResources)
        << "more than any group can have";
}

/// Containers from other compilers may declare an argument as a pointer and as an image. Images in global
/// memory are images, and all in local memory is local.
TEST(KernelArguments, WithContradictoryTypesInTheContainerAreAccepted) {
    constexpr auto kLine = static_cast<uint32_t>(ArgType::Image1dBuffer);
    ComputeBed bed;
    TestContainer container;
    container.arguments = {
        {.name = "buffer", .memory = kGlobal},
        {.name = "image", .type = kImage, .memory = kGlobal, .offset = 32, .access = kRead},
        {.name = "local", .type = kLine, .memory = kLocal, .offset = 64}};
    const auto kernel = Make(bed, container);
    const OwnedSurface surface = bed.Make(64, 4, SurfaceFormat::ARGB8888);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    const auto image =
        ShowPlaneAsImage(bed.context, *surface, /*plane=*/0, {ChannelOrder::BGRA, ChannelType::UnormInt8});
    EXPECT_EQ(kernel->SetArg(0, buffer.Get()), CallStatus::Success);
    EXPECT_EQ(kernel->SetArg(1, image.Get()), CallStatus::Success);
    EXPECT_EQ(kernel->SetArg(2, /*size=*/256, nullptr), CallStatus::Success);
    // The kernel can keep a reference to both objects.
    for (uint32_t i = 0; i < 3; ++i) kernel->RetainArgument(i);
    EXPECT_EQ(buffer->GetRefCount(), 2u);
    EXPECT_EQ(image->GetRefCount(), 2u);
    EXPECT_EQ(ValueAt<uint32_t>(*kernel, 32), 64u) << "the image's width";
}

/// The kernel finds a buffer by its slot. If two have the same one, it needs their addresses instead.
TEST(KernelArguments, WithTheSameBufferSlotArePassedAsAddresses) {
    ComputeBed bed;
    TestContainer container;
    container.arguments = {{.name = "a", .memory = kGlobal, .buffer = 12},
                           {.name = "b", .memory = kGlobal, .buffer = 12, .offset = 16}};
    const auto kernel = Make(bed, container);
    const OwnedSurface surface = bed.Make(1024, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    MemObject* const object = buffer.Get();
    EXPECT_EQ(kernel->SetArg(1, object), CallStatus::Success);
    EXPECT_EQ(ValueAt<uint64_t>(*kernel, 16), surface->MainPlane()->GetGpuAddress());
}

/// Performance tools know the library's kernels by these ids.
TEST(ComputeKernel, GetsItsLibraryIdFromItsName) {
    ComputeBed bed({.chip = sim::kChip130});
    TestContainer container;
    for (const auto& [name, id] :
         {std::pair{"Gamma", 27u}, {"FullSearch16x16AdvWithHistory", 13u}, {"gamma", 0u}}) {
        container.name = name;
        EXPECT_EQ(Make(bed, container)->libraryId, id) << name;
    }
    const Kernel* const second = bed.library.GetKernel(KernelName::NewerSearch);
    ASSERT_TRUE(second);
    EXPECT_EQ(second->libraryId, 34u) << "two kernels have the same name as number 13";
}

/// The code of the kernel `copyBuffer` (number 2) gets its source from the program's data, as a buffer, and
/// that of `fillBufferUint` (10) its pattern, as constants.
TEST(ComputeKernel, ReadsConstantDataStoredInItsProgram) {
    ComputeBed bed;
    const OwnedSurface surface = bed.Make(1024, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    MemObject* const object = buffer.Get();
    for (const bool isBuffer : {true, false}) {
        TestContainer container(isBuffer ? 2 : 10);
        container.dataBinding = isBuffer ? 2 : 1;  // as a buffer, or as constants
        container.dataSlot = isBuffer ? 12 : 2;    // where the code finds its first buffer or constants
        container.data = {isBuffer, 2, 3, 4};
        container.arguments = {
            {.name = "target", .memory = kGlobal, .buffer = isBuffer ? 13u : 12u, .offset = 16},
            {.name = "offset", .offset = 32},
            {.name = isBuffer ? "to" : "patternSize", .offset = 48},
            {.name = "count", .offset = 64}};
        const auto kernel = Make(bed, container);
        // Copies 4 dwords, or repeats a pattern of 4 dwords until 8 are filled.
        const uint32_t middle = isBuffer ? 0 : 4, count = isBuffer ? 4 : 8;
        ASSERT_EQ(kernel->SetArg(0, object), CallStatus::Success);
        ASSERT_EQ(kernel->SetArg(1, uint32_t{0}), CallStatus::Success);
        ASSERT_EQ(kernel->SetArg(2, middle), CallStatus::Success);
        ASSERT_EQ(kernel->SetArg(3, count), CallStatus::Success);
        constexpr uint64_t kItems = 64;
        for (int i = 0; i < 2; ++i)  // only the first run copies the data to GPU memory
            ASSERT_EQ(EnqueueNDRangeKernel(*kernel, &bed.queue, {.dimensions = 1, .globalSize = &kItems}),
                      CallStatus::Success);
        ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
        const std::vector<std::byte> bytes = bed.Read(*surface);
        EXPECT_TRUE(
            std::equal(bytes.begin(), bytes.begin() + 16, std::as_bytes(std::span(container.data)).begin()));
    }
}

struct RangeCase {
    const char* what;
    uint32_t dimensions;
    std::array<uint64_t, 3> global;  // all items, one for each thread
    std::array<uint64_t, 3> local;   // threads in a group; 0: chosen by the runtime
    CallStatus status;
    std::array<uint32_t, 3> chosen{};  // threads in a group
};

constexpr CallStatus kBadGroup = CallStatus::InvalidWorkGroupSize;
// The runtime chooses groups of up to 256 threads, and up to 64 in a dimension. Their sizes are powers of two
// that divide the number of items.
const RangeCase kRanges[] = {
    // what, dimensions, all items, threads of a group, status, chosen threads
    {"no dimension", 0, {1}, {}, CallStatus::InvalidWorkDimension},
    {"four dimensions", 4, {1}, {}, CallStatus::InvalidWorkDimension},
    {"nothing to do", 2, {1, 0}, {}, CallStatus::InvalidGlobalWorkSize},
    {"groups that don't fill the range", 2, {100, 100}, {16, 16}, kBadGroup},
    {"more items than a GPU counts", 1, {uint64_t{1} << 32}, {64}, kBadGroup},
    {"a group that no register holds", 1, {1 << 17}, {1 << 17}, kBadGroup},
    {"a picture", 2, {1920, 1080}, {}, CallStatus::Success, {64, 4, 1}},
    {"an odd picture", 2, {100, 100}, {}, CallStatus::Success, {4, 4, 1}},
    {"seven items", 1, {7}, {}, CallStatus::Success, {1, 1, 1}},
    {"large groups", 2, {1024, 1}, {512, 1}, CallStatus::Success, {512, 1, 1}},
};

TEST(KernelDispatch, DividesTheItemsIntoWorkGroups) {
    ComputeBed bed;
    const OwnedSurface surface = bed.Make(64, 4, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    const auto kernel = bed.context.GetBuiltInKernel(KernelName::CopyBuffer);
    ASSERT_TRUE(kernel);
    // Without a queue, without arguments, and with an invalid list of events.
    constexpr uint64_t kOne = 1;
    EXPECT_EQ(EnqueueNDRangeKernel(*kernel, nullptr, {}), CallStatus::InvalidCommandQueue);
    EXPECT_EQ(EnqueueNDRangeKernel(*kernel, &bed.queue, {.dimensions = 1, .globalSize = &kOne}),
              CallStatus::InvalidKernelArgs);
    EXPECT_EQ(EnqueueNDRangeKernel(*kernel, &bed.queue, {.dimensions = 1, .globalSize = &kOne}, {.count = 1}),
              CallStatus::InvalidEventWaitList);  // is reported first
    // The kernel copies nothing here: its arguments are source, target, both offsets, and a count of 0.
    MemObject* const object = buffer.Get();
    for (uint32_t i = 0; i < 2; ++i) ASSERT_EQ(kernel->SetArg(i, object), CallStatus::Success);
    for (uint32_t i = 2; i < 5; ++i) ASSERT_EQ(kernel->SetArg(i, uint32_t{}), CallStatus::Success);
    for (const RangeCase& c : kRanges) {
        SCOPED_TRACE(c.what);
        const NDRange range{.dimensions = c.dimensions,
                            .globalSize = c.global.data(),
                            .localSize = c.local[0] != 0 ? c.local.data() : nullptr};
        ASSERT_EQ(EnqueueNDRangeKernel(*kernel, &bed.queue, range), c.status);
        if (c.status != CallStatus::Success) continue;
        ASSERT_EQ(bed.queue.Flush(), CallStatus::Success);
        // Finds the size of the groups in the submitted commands.
        const sim::SentWork& sent = bed.bed.journal.submissions.back();
        std::array<uint32_t, 3> threads{};
        for (size_t at = 0; at < sent.dwords.size(); at += sim::PacketLength(sent.dwords[at])) {
            const sim::Packet packet{std::span(sent.dwords).subspan(at, sim::PacketLength(sent.dwords[at]))};
            // Three registers have the threads of a group. Packets count registers from the first one on.
            constexpr uint32_t kThreads = 0x2E07 - 0x2C00;
            if (packet.GetOpcode() != sim::Opcode::SetShReg || packet.words[1] - kThreads >= 3) continue;
            threads[packet.words[1] - kThreads] = packet.words[2];
        }
        EXPECT_EQ(threads, c.chosen);
    }
}

TEST(KernelDispatch, AcceptsOnlyTheWorkGroupSizeThatTheKernelRequires) {
    ComputeBed bed({.chip = sim::kChip146});
    TestContainer container(2);  // the code of `copyBuffer`, which the library lacks on this GPU
    container.groupSize = {8, 8, 1};
    container.arguments = {{.name = "source", .memory = kGlobal, .buffer = 12},
                           {.name = "target", .memory = kGlobal, .buffer = 13, .offset = 16},
                           {.name = "from", .offset = 32},
                           {.name = "to", .offset = 48},
                           {.name = "count", .offset = 64}};
    const auto kernel = Make(bed, container);
    const OwnedSurface surface = bed.Make(1024, 2, SurfaceFormat::X8);
    bed.FillWithNoise(*surface);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    MemObject* const object = buffer.Get();
    for (uint32_t i = 0; i < 2; ++i) ASSERT_EQ(kernel->SetArg(i, object), CallStatus::Success);
    constexpr std::array<uint32_t, 3> kFromToCount{0, 64, 32};
    for (uint32_t i = 0; i < 3; ++i) ASSERT_EQ(kernel->SetArg(2 + i, kFromToCount[i]), CallStatus::Success);

    // The kernel requires groups of 8 x 8 threads.
    constexpr std::array<uint64_t, 2> kItems{64, 8}, kRight{8, 8}, kWrong{16, 4};
    const auto enqueue = [&](const uint64_t* local) {
        return EnqueueNDRangeKernel(*kernel, &bed.queue,
                                    {.dimensions = 2, .globalSize = kItems.data(), .localSize = local});
    };
    EXPECT_EQ(enqueue(nullptr), kBadGroup);
    EXPECT_EQ(enqueue(kWrong.data()), kBadGroup);
    EXPECT_EQ(enqueue(kRight.data()), CallStatus::Success);
    ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
    const std::vector<std::byte> bytes = bed.Read(*surface);
    // 32 dwords were copied from the start to dword 64.
    EXPECT_TRUE(std::equal(bytes.begin(), bytes.begin() + 128, bytes.begin() + 256));
}

}  // namespace
}  // namespace mmd::compute::kernel_test
