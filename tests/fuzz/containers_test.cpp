#include <chrono>
#include <cstring>
#include <gtest/gtest.h>
#include <random>

#include "compute/compute_bed.h"
#include "compute/nd_range.h"
#include "compute/sampler.h"

// Builds kernels from containers with random changes, passes the arguments that accepted kernels ask for, and
// runs them. The round's number is the random seed.

namespace mmd::containers_test {
namespace {

using Bytes = std::vector<std::byte>;

/// Replaces up to three 32-bit values: by one near the limits of a type, by another one of the container, or
/// by a random number. Sometimes cuts off the end.
void Damage(Bytes& container, std::mt19937& random) {
    constexpr uint32_t kEdges[] = {0,     1,          3,          0x7F,       0xFF,
                                   0x400, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF8, UINT32_MAX};
    for (uint32_t changes = 1 + random() % 3; changes > 0; --changes) {
        const size_t at = random() % (container.size() / 4) * 4;
        uint32_t word = kEdges[random() % std::size(kEdges)];
        if (random() % 2) std::memcpy(&word, &container[random() % (container.size() / 4) * 4], 4);
        if (random() % 4 == 0) word = uint32_t(random()) >> random() % 32;
        std::memcpy(&container[at], &word, 4);
    }
    if (random() % 8 == 0) container.resize(random() % container.size() + 1);
}

/// Sets each argument that the kernel asks for: samplers, images and buffers, or zeros of several sizes.
void SetAll(compute::Kernel& kernel, compute::MemObject* image, compute::Sampler* sampler) {
    const std::vector<std::byte> zeros(4096);
    for (uint32_t i = 0; i < kernel.Info().arguments.size(); ++i) {
        const compute::KernelArgInfo& argument = kernel.Info().arguments[i];
        const bool isObject = argument.isPointer || argument.type == compute::ArgType::Image2d ||
                              argument.type == compute::ArgType::Image1dBuffer;
        if (argument.type == compute::ArgType::Sampler && !argument.isPointer)
            kernel.SetArg(i, sampler);
        else if (isObject)
            kernel.SetArg(i, image);
        else
            for (const uint64_t size : {1, 4, 8, 16, 32})
                kernel.SetArg(i, size * argument.width % 4096, zeros.data());
    }
}

void RunOnce(compute::Kernel& kernel, compute::CommandQueue& queue) {
    const std::array<uint64_t, 2> size{64, 32};
    compute::EnqueueNDRangeKernel(kernel, &queue, {.dimensions = 2, .globalSize = size.data()});
    queue.Flush();
}

/// Damaged programs may fail to build, or compute anything. Only a crash fails the test.
TEST(KernelContainers, WithRandomChangesDoNotCrashTheLibrary) {
    constexpr std::chrono::milliseconds kTime(400);
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        compute::ComputeBed bed({.chip = chip});
        const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::ARGB8888);
        const auto image = compute::ShowPlaneAsImage(
            bed.context, *surface, 0, {compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8});
        const auto sampler = compute::Ref<compute::Sampler>::Adopt(new compute::Sampler(bed.context, {}));
        std::vector<std::span<const std::byte>> originals;
        // Programs of different features. Not every GPU has all of them.
        for (const uint32_t program : {1, 38, 50, 52, 54, 80, 107})
            if (const auto found = KernelsOf(bed.device).GetContainer(program); !found.empty())
                originals.push_back(found);
        const auto end = std::chrono::steady_clock::now() + kTime;
        for (uint32_t round = 0; std::chrono::steady_clock::now() < end; ++round) {
            std::mt19937 random(round);
            const auto original = originals[round % originals.size()];
            Bytes container(original.begin(), original.end());
            Damage(container, random);
            const auto program =
                compute::Ref<compute::Program>::Adopt(new compute::Program(bed.context, container));
            if (program->Build() != compute::CallStatus::Success) continue;
            for (const compute::KernelInfo& info : program->Kernels()) {
                const auto kernel = program->CreateKernel(info);
                SetAll(*kernel, image.Get(), sampler.Get());
                RunOnce(*kernel, bed.queue);
            }
        }
        bed.bed.gpu.TakeFaults();  // faults of damaged code are the application's own
    }
}

}  // namespace
}  // namespace mmd::containers_test
