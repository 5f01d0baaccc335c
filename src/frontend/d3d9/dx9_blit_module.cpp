#include "frontend/d3d9/dx9_blit_module.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <optional>
#include <span>

#include "frontend/d3d9/dx9_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_access.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "services/trace.h"

namespace mmd {
namespace {

bool IsFractional(float coordinate) {
    constexpr float kTolerance = 0.01f;
    return std::abs(coordinate - std::trunc(coordinate)) > kTolerance;
}

/// Whether the surface's elements are numbers, not colours: the host lacks their formats, and would convert.
bool HoldsNumbers(const VideoSurface& surface) {
    using enum SurfaceFormat;
    constexpr std::array kFormats{X8, XX88, R32, R32G32, X32B32G32R32F};
    return std::ranges::find(kFormats, surface.GetFormat()) != kFormats.end();
}

/// Runs a copy or fill of the host, whose commands are graphics commands. Video engines that share the
/// surfaces don't use them meanwhile (`SyncSide`). These engines only wait for commands that were submitted,
/// so those for shared surfaces are submitted at once.
template <typename Work>
Status RunInTurn(GpuDevice& device, std::span<VideoSurface* const> surfaces, Work work) {
    const std::scoped_lock graphics(device.GraphicsLock());
    const auto writer = device.MainWriter();
    const SurfaceAccess access(writer->Context(), SyncSide::Graphics, surfaces);
    const bool isDone = work();
    const bool isShared = std::ranges::any_of(surfaces, [](VideoSurface* surface) {
        return static_cast<Dx9VideoSurface*>(surface)->GetSyncObjects() != nullptr;
    });
    if (isShared) writer->SubmitCommitted();
    return isDone ? Status::Ok : Status::Failed;
}

/// The rectangle in the host's pixels. Four elements of `X8`, for example, lie in one 32-bit pixel of the
/// host, so columns 4 to 12 become 1 to 3. Empty if an edge lies within a pixel.
std::optional<SurfaceRect> InHostPixels(const Dx9VideoSurface& surface, SurfaceRect rect) {
    const auto count = static_cast<float>(surface.ElementsInHostPixel());
    if (count == 1) return rect;
    // The last pixel of a row may be partly unused: 6 columns of `X8` are 2 pixels, and may fill both.
    if (rect.right >= static_cast<float>(surface.GetWidth()))
        rect.right = std::ceil(rect.right / count) * count;
    rect.left /= count;
    rect.right /= count;
    if (IsFractional(rect.left) || IsFractional(rect.right)) return {};
    return rect;
}

}  // namespace

/// Has the host copy a rectangle, and scale or convert it if need be.
Status Dx9BlitModule::HostBlt(VideoSurface& destination, VideoSurface& source,
                              const SurfaceRect& destinationRect, const SurfaceRect& sourceRect) {
    const auto& to = static_cast<const Dx9VideoSurface&>(destination);
    const auto& from = static_cast<const Dx9VideoSurface&>(source);
    if (from.GetFormat() != to.GetFormat() && (HoldsNumbers(from) || HoldsNumbers(to)))
        return Status::NotSupported;
    const auto fromPart = InHostPixels(from, sourceRect), toPart = InHostPixels(to, destinationRect);
    if (!fromPart || !toPart) return Status::NotSupported;
    HostBltRecord record{.sourceRect = Truncated(*fromPart),
                         .destinationRect = Truncated(*toPart),
                         .source = from.Resource(),
                         .sourceSubresource = from.Subresource(),
                         .destination = to.Resource(),
                         .destinationSubresource = to.Subresource()};
    const std::array exact{fromPart->left, fromPart->top, fromPart->right, fromPart->bottom};
    if (std::ranges::any_of(exact, IsFractional)) {
        record.flags = HostBltRecord::kFractionalSource;
        record.fractionalSourceRect = exact;
    }
    const auto blit = Host().HostBlt;
    return RunInTurn(device_, std::array{&destination, &source},
                     [&] { return blit && blit(device_.HostDevice(), &record) != 0; });
}

Status Dx9BlitModule::HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) {
    const auto& target = static_cast<const Dx9VideoSurface&>(surface);
    const auto part = InHostPixels(target, rect);
    if (!part) return Status::NotSupported;
    const HostFillRecord record{.rect = Truncated(*part),
                                .resource = target.Resource(),
                                .subresource = target.Subresource(),
                                .color = color};
    const auto fill = Host().HostColorFill;
    if (!fill) return Status::Failed;
    const Status status =
        RunInTurn(device_, std::array{&surface}, [&] { return fill(device_.HostDevice(), &record) != 0; });
    // The host may have filled a linked surface (`RedirectTo`). That also counts as a read.
    if (auto* filled = Dx9VideoSurface::FindForCpu(device_, target.Resource(), target.Subresource())) {
        filled->AnnounceUse(VideoSurface::kReadUse | VideoSurface::kWriteUse);
    } else {
        TraceFailure(TraceCategory::Policies);
    }
    return status;
}

/// Has the host repeat a copy that it has prepared. All values of `blit` came from the host, which alone
/// knows which of them are surfaces or rectangles.
Status Dx9BlitModule::HostBltEx(const PreparedBlit& blit) {
    // The host's record takes the first four values of each block.
    const auto start = [](const auto& block) { return std::array{block[0], block[1], block[2], block[3]}; };
    const HostBltExRecord record{.longWord8 = blit.firstWord,
                                 .longWord16 = blit.secondWord,
                                 .word32 = blit.thirdWord,
                                 .block36 = start(blit.data.blocks[0]),
                                 .block52 = start(blit.data.blocks[1]),
                                 .block68 = start(blit.data.blocks[2])};
    const auto copy = Host().HostBltEx;
    return copy && copy(device_.HostDevice(), &record) != 0 ? Status::Ok : Status::Failed;
}

}  // namespace mmd
