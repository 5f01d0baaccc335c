#include "gpu/surface_layout_policy.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "decode/decode_caps.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kTileMode = 7;  // the host's number of the mode in which decode targets are laid out

// Alignments without the addressing library: of planes in bytes and rows, and of pitches in elements.
constexpr uint32_t kUnit = 256;
constexpr uint32_t kLumaPitchUnit = 4 * kUnit;
constexpr uint32_t kChromaPitchUnit = 2 * kUnit;

/// Returns the bytes that a target takes at most without the addressing library, whether it is tiled (two
/// planes) or stacked (luma and chroma of two fields). Between planes, there is space to align the next one.
uint32_t MostTargetBytes(uint32_t width, uint32_t height) {
    const uint32_t pitch = AlignUp(width, kLumaPitchUnit);
    const uint32_t frameRows = AlignUp(height, kUnit) + AlignUp(height / 2, kUnit);
    const uint32_t fieldRows = AlignUp(height / 2, kUnit) + AlignUp(height / 4, kUnit);
    const uint32_t tiled = frameRows * pitch + kUnit, stacked = 2 * fieldRows * pitch + 3 * kUnit;
    return std::max(tiled, stacked);
}

/// Values of the registers that say how the GPU's memory is organised.
struct MemoryRegisters {
    uint32_t config = 0;  ///< the memory's configuration, as the addressing library needs it
    uint32_t banks = 0;   ///< banks and ranks; 0 on GPUs with swizzle modes
};

/// Reads the registers that describe the GPU's memory. Layouts only depend on the first and, on GPUs with
/// tile modes, on the second one; the others are read and not used.
MemoryRegisters ReadMemoryRegisters(GpuDevice& device, bool hasSwizzleModes) {
    constexpr uint32_t kBankedSet[] = {0x263E, 0x9D8, 0x263D, 0x263F};
    constexpr uint32_t kSwizzledSet[] = {0x263E, 0x263D, 0xA0D4, 0xA0D5};
    std::array<uint32_t, 4> values{};
    std::ranges::transform(hasSwizzleModes ? kSwizzledSet : kBankedSet, values.begin(),
                           [&](uint32_t number) { return device.ReadRegister(number); });
    return {.config = values[0], .banks = hasSwizzleModes ? 0 : values[1]};
}

/// Describes the GPU's memory to the addressing library, from registers and from what the host says.
SurfaceAddressingCreateInput DescribeMemory(GpuDevice& device) {
    const AdapterInfo& info = InfoOf(device);
    const bool hasSwizzleModes = info.Hardware().hasSwizzleModes;
    const std::span<const uint32_t> tileModes = info.Hardware().TileModes();
    const std::span<const uint32_t> macroModes = info.Hardware().MacroTileModes();
    const MemoryRegisters registers = ReadMemoryRegisters(device, hasSwizzleModes);
    SurfaceAddressingCreateInput input{
        .engine = info.Hardware().addressingEngine,
        .familyId = info.GetFamilyId(),
        .revision = info.GetRevisionId(),
        .client = {.allocate =
                       [](const AddressingMemRequest& request) {
                           return ::operator new(request.byteCount, std::nothrow);
                       },
                   .release = [](const AddressingMemRequest& request) { ::operator delete(request.memory); }},
        .options = {.checkSizes = true},
        .configWord = registers.config,
        .bankCode = registers.banks & 3,
        .rankCode = registers.banks >> 2 & 1,
        .tileModeRegs = tileModes.data(),
        .tileModeRegCount = static_cast<uint32_t>(tileModes.size()),
        .macroModeRegs = macroModes.data(),
        .macroModeRegCount = static_cast<uint32_t>(macroModes.size()),
    };
    // If the host doesn't name the generation of addressing, the GPU's kind of modes decides.
    constexpr uint32_t kTileModeEngine = 10, kSwizzleModeEngine = 13;
    if (input.engine == 0) input.engine = hasSwizzleModes ? kSwizzleModeEngine : kTileModeEngine;
    return input;
}

}  // namespace

/// Whether a setting asks for tiled or stacked decode targets. GPUs with swizzle modes don't have them.
bool SurfaceLayoutPolicy::LaysOutTargets() const {
    constexpr uint32_t kLinear = 0, kTiled = 1, kStacked = 2;  // values of the setting
    const AdapterCore& adapter = device_.Adapter();
    const uint32_t tiling = adapter.GetDecodeCaps().GetTilingOverride().value_or(kLinear);
    return !adapter.Info().Hardware().hasSwizzleModes && (tiling == kTiled || tiling == kStacked);
}

/// Creates the addressing library.
Status SurfaceLayoutPolicy::Initialize() {
    SurfaceAddressingCreateOutput output;
    if (CreateSurfaceAddressing(DescribeMemory(device_), output) != AddressingStatus::Success) {
        TraceFailure(TraceCategory::Surfaces);
        return Status::Failed;
    }
    library_.emplace(std::move(output.library));
    return Status::Ok;
}

/// Computes the layout of a decode target: first each plane on its own, then pitches that match, and from
/// these the sizes. For a stacked target, the planes are those of one field.
Status SurfaceLayoutPolicy::ComputeNv12Layout(uint32_t width, uint32_t height, SurfaceFormat format,
                                              TargetLayout& layout) const {
    if (width > kLargestSide || height > kLargestSide) return Status::Failed;
    const bool isStacked = format == SurfaceFormat::NV12Stacked;
    const uint32_t rows = isStacked ? height / 2 : height;
    const DecodeCaps& caps = device_.Adapter().GetDecodeCaps();
    layout = {.luma = {.format = caps.GetTiling().luma}, .chroma = {.format = caps.GetTiling().chroma}};
    if (!library_) {
        UseFixedAlignments(width, rows, layout);
    } else if (!AskLibrary(width, rows, layout)) {
        return Status::Failed;
    }

    // A row of chroma has half as many elements as one of luma, and each is twice as large.
    layout.chroma.pitch = std::max(layout.chroma.pitch, layout.luma.pitch / 2);
    layout.luma.pitch = std::max(layout.luma.pitch, layout.chroma.pitch * 2);
    for (TargetLayout::Plane* plane : {&layout.luma, &layout.chroma}) {
        const uint32_t bytes = plane->pitch * plane->height * GetFormatBytesPerElement(plane->format);
        plane->size = AlignUp(bytes, layout.alignment);
    }
    // The decode engines with `ShortTargetDescription` need memory for a second copy of chroma, unless they
    // have luma in their own tiling. Stacked targets have the memory, too, but no plane for the copy.
    const bool hasMemoryForSecondChroma =
        layout.luma.format != HwFormat::TiledLuma && caps.Has(DecodeFeature::ShortTargetDescription);
    layout.hasSecondChroma = hasMemoryForSecondChroma && !isStacked;
    layout.size = layout.luma.size + layout.chroma.size * (hasMemoryForSecondChroma ? 2 : 1);
    if (isStacked) layout.size *= 2;  // for the second field
    if (!library_) layout.size = std::max(layout.size, MostTargetBytes(width, height));
    return Status::Ok;
}

/// Computes alignments, pitches and rows of both planes with the addressing library. Returns false if it
/// fails. In the decode engine's own tiling, an element of the library has four bytes, which stand for four
/// columns. Luma comes last, as the layout keeps the tile mode of the last plane.
bool SurfaceLayoutPolicy::AskLibrary(uint32_t width, uint32_t height, TargetLayout& layout) const {
    const bool isTiled = layout.luma.format == HwFormat::TiledLuma;
    const uint32_t columns = isTiled ? DivideUp(width, 4u) : width;
    const auto ask = [&](TargetLayout::Plane& plane, uint32_t planeWidth, uint32_t planeHeight) {
        SurfaceLayoutOutput output;
        if (!library_->ComputeLayout(planeWidth, planeHeight, static_cast<uint32_t>(plane.format), kTileMode,
                                     /*display=*/false, /*displayMinPitch=*/false, output, plane.tilingWord,
                                     layout.tileMode)) {
            return false;
        }
        plane.pitch = isTiled ? output.pitch * output.bpp / 8 : output.pitch;  // `bpp`: bits of an element
        plane.height = output.height;
        layout.alignment = std::max(layout.alignment, output.baseAlign);
        return true;
    };
    return ask(layout.chroma, columns / 2, height / 2) && ask(layout.luma, columns, height);
}

/// Computes alignments, pitches and rows of both planes without the addressing library.
void SurfaceLayoutPolicy::UseFixedAlignments(uint32_t width, uint32_t height, TargetLayout& layout) const {
    constexpr uint32_t kTilingWord = 2 << 12;  // tiles are split at 256 bytes (`HwSurface::layoutWordA`)
    constexpr uint32_t kSwizzleMode = 10;      // blocks of 64 KiB, in the order for displays
    layout.luma.pitch = AlignUp(width, kLumaPitchUnit);
    layout.luma.height = AlignUp(height, kUnit);
    layout.luma.tilingWord = kTilingWord;
    layout.chroma.pitch = AlignUp(width / 2, kChromaPitchUnit);
    layout.chroma.height = AlignUp(height / 2, kUnit);
    layout.tileMode = kTileMode;
    if (InfoOf(device_).Hardware().hasSwizzleModes) layout.swizzleMode = kSwizzleMode;
    layout.alignment = kUnit;
}

}  // namespace mmd
