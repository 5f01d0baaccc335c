// An application that computes on the GPU of a Direct3D 11 host: it brings a kernel of its own, which turns a
// picture into its negative and counts the bright pixels. Call: compute LIBRARY

#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <stdexcept>
#include <utility>

#include "direct3d11.h"
#include "mmd/compute_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/outside_host.h"
#include "simulator/host/outside_kernel.h"

namespace {

using namespace mmd;

constexpr uint32_t kWidth = 640, kHeight = 480, kFrame = 100;  // pixels; kFrame: width of the black border

/// Returns the container of the kernel "negative", as a compiler would make it of the kernel's source. The
/// simulated GPU calls `run` once for the whole picture, where a real one would run the kernel for each
/// pixel.
std::vector<std::byte> CompileNegative() {
    using Kind = sim::OutsideKernel::Kind;
    return sim::Compile({.name = "negative",
                         .arguments = {{"picture", Kind::WriteImage}, {"bright", Kind::Buffer}},
                         .run = [](sim::OutsideKernel::Values values, const auto& items) {
                             const auto& picture = values[0];
                             uint32_t bright = 0;
                             for (uint32_t y = 0; y < items[1]; ++y) {
                                 for (uint32_t x = 0; x < items[0]; ++x) {
                                     std::byte& luma = picture.memory[y * picture.pitch + x];
                                     luma = ~luma;
                                     bright += luma > std::byte{127};
                                 }
                             }
                             std::memcpy(values[1].memory.data(), &bright, sizeof bright);
                         }});
}

/// The library's compute runtime on a device. Applications reach it as a decoder with a private GUID, and
/// send it commands as decoder extensions.
class Runtime {
public:
    explicit Runtime(const DxxFunctionTable& table) : table_(table) {
        const DxxDecoderArguments arguments{.description = {private_device::kCompute}, .config = {}};
        Check(table.CreateDecoder(table.device, &arguments, &runtime_), "CreateDecoder");
    }
    /// Objects that were created with the runtime, such as buffers, stay until they are released or the
    /// host's device is closed.
    ~Runtime() { table_.DestroyDecoder(table_.device, &runtime_); }

    /// Runs a command with its record, on `surface` if that isn't null, and returns the record with the
    /// results. Throws if the entry doesn't know the command, or if the status in the record reports a
    /// failure.
    template <typename Record>
    Record Run(Record record, uint32_t command = Record::kCommand, const Ticket* surface = nullptr) {
        ComputeStatus status{};
        if constexpr (requires { *record.status; }) record.status = &status;
        const DxxDecoderExtension extension{.function = command,
                                            .output = &record,
                                            .outputSize = sizeof record,
                                            .resourceCount = surface ? 1u : 0u,
                                            .resources = surface ? &surface : nullptr};
        Check(table_.DecoderExtension(table_.device, &runtime_, &extension), "a command");
        if constexpr (!requires { *record.status; }) status = ComputeStatus(record.status);
        if (status != ComputeStatus::Success)
            throw std::runtime_error("command " + std::to_string(command) + " answers " +
                                     std::to_string(int32_t(status)));
        return record;
    }
    /// Passes a buffer or an image to the kernel as argument `index`.
    void SetArgument(ComputeHandle kernel, uint32_t index, const ComputeHandle& object) {
        Run(ComputeSetArgument{.kernel = kernel, .index = index, .size = sizeof object, .value = &object});
    }

private:
    const DxxFunctionTable& table_;
    Ticket runtime_{};
};

/// Inverts the luma of `picture` with the kernel, and returns how many of its pixels are bright then.
uint32_t MakeNegative(Runtime& runtime, const Ticket* picture) {
    ComputeHandle gpu = nullptr;
    runtime.Run(ComputeDeviceList{.entries = 1, .devices = &gpu});
    const ComputeHandle context = runtime.Run(ComputeCreateContext{.devices = &gpu}).context;
    const ComputeHandle queue = runtime.Run(ComputeCreateQueue{.context = context, .device = gpu}).queue;

    const std::vector<std::byte> container = CompileNegative();
    const std::byte* const bytes = container.data();
    const uint64_t size = container.size();
    const ComputeHandle program =
        runtime.Run(ComputeCreateProgram{.context = context, .sizes = &size, .containers = &bytes}).program;
    runtime.Run(ComputeBuildProgram{.program = program});
    const ComputeHandle kernel =
        runtime.Run(ComputeCreateKernel{.program = program, .name = "negative"}).kernel;

    // The kernel gets the picture's first plane, luma, and a buffer for the count.
    const ComputeHandle image =
        runtime.Run(ComputeSurfaceImage{.context = context}, ComputeSurfaceImage::kDx11Command, picture)
            .image;
    const ComputeHandle luma = runtime.Run(ComputeCreatePlane{.context = context, .image = image}).view;
    const ComputeHandle counts =
        runtime.Run(ComputeCreateBuffer{.context = context, .size = sizeof(uint32_t)}).buffer;
    runtime.SetArgument(kernel, 0, luma);
    runtime.SetArgument(kernel, 1, counts);
    const uint64_t items[] = {kWidth, kHeight};
    runtime.Run(ComputeRunKernel{.queue = queue, .kernel = kernel, .dimensions = 2, .items = items});

    uint32_t bright = 0;
    runtime.Run(ComputeReadBuffer{.queue = queue, .buffer = counts, .size = sizeof bright, .data = &bright});
    const std::pair<ComputeHandle, uint32_t> made[] = {
        {counts, ComputeUse::kReleaseMemory},   {luma, ComputeUse::kReleaseMemory},
        {image, ComputeUse::kReleaseMemory},    {kernel, ComputeUse::kReleaseKernel},
        {program, ComputeUse::kReleaseProgram}, {queue, ComputeUse::kReleaseQueue},
        {context, ComputeUse::kReleaseContext}};
    for (const auto& [object, release] : made) runtime.Run(ComputeUse{.object = object}, release);
    return bright;
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 2) throw std::runtime_error("compute LIBRARY");
    void* const library = Load(arguments[1]);
    sim::OutsideDx11Host host({.family = 146, .revision = 1});
    const DxxFunctionTable* const table = &OpenDevice(host, library);

    // A white picture with a black border.
    const Ticket* const picture = host.CreateSurface(kWidth, kHeight, kNv12);
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
            const bool isInside = x - kFrame < kWidth - 2 * kFrame && y - kFrame < kHeight - 2 * kFrame;
            host.Row(picture, 0, y)[x] = std::byte{isInside ? uint8_t{235} : uint8_t{16}};
        }
    }
    uint32_t bright = 0;
    {
        Runtime runtime(*table);
        bright = MakeNegative(runtime, picture);
    }
    const bool isNegative = host.Row(picture, 0, kHeight / 2)[kWidth / 2] == std::byte{255 - 235};
    std::printf("a picture with %u bright pixels, %s\n", bright, isNegative ? "a negative" : "as it was");

    host.CloseDevice();
    dlclose(library);
    const std::vector<std::string> problems = host.Problems();
    for (const std::string& problem : problems) std::printf("%s\n", problem.c_str());
    return problems.empty() && isNegative ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
