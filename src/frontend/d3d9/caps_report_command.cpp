#include "frontend/d3d9/caps_report_command.h"

#include <cstring>

#include "capability/system_report.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

/// Reports which features would run on the computer that the program describes. The video for which they
/// would run has the format of the blit's first surface.
uint32_t CapsReportCommand::Execute(const HostExtensionBlit& blit) {
    constexpr uint32_t kReported = 1, kNothing = 0;
    SystemReportRequest request;
    if (!blit.data) return kNothing;
    std::memcpy(&request, blit.data, sizeof(request));
    if (!request.system || !request.report) return kNothing;

    std::array<uint32_t, 2> header{};  // version and size; descriptions of other versions may end after these
    std::memcpy(header.data(), request.system, sizeof(header));
    const bool isKnown =
        header == std::array<uint32_t, 2>{SystemDescription::kVersion, sizeof(SystemDescription)};
    SystemReport report{.isRefused = 1};
    if (isKnown) {
        SystemDescription system;
        std::memcpy(&system, request.system, sizeof(system));
        // As only its format is read, the surface may lie in memory that the GPU can't access.
        const Dx9VideoSurface* const picture =
            blit.samples && blit.sampleCount != 0
                ? Dx9VideoSurface::FindForCpu(Device(), blit.samples[0].resource, blit.samples[0].subresource)
                : nullptr;
        report = ReportOn(system, picture ? picture->GetFormat() : SurfaceFormat::NV12, Device());
    }
    std::memcpy(request.report, &report, sizeof(report));
    return isKnown ? kReported : kNothing;
}

}  // namespace mmd
