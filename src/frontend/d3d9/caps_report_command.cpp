#include "frontend/d3d9/caps_report_command.h"

#include <cstring>

#include "capability/system_report.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"

namespace mmd {

uint32_t CapsReportCommand::Execute(const HostExtensionBlit& blit) {
    constexpr uint32_t kReported = 1, kNothing = 0;
    SystemReportRequest request;
    if (!blit.data) return kNothing;
    std::memcpy(&request, blit.data, sizeof(request));
    if (!request.system || !request.report) return kNothing;

    std::array<uint32_t, 2> form{};  // no more than this is sure to be there
    std::memcpy(form.data(), request.system, sizeof(form));
    const bool isKnown =
        form == std::array<uint32_t, 2>{SystemDescription::kVersion, sizeof(SystemDescription)};
    SystemReport report{.isRefused = 1};
    if (isKnown) {
        SystemDescription system;
        std::memcpy(&system, request.system, sizeof(system));
        // Engines needn't reach the picture, of which only the format counts.
        const Dx9VideoSurface* const picture =
            blit.samples && blit.sampleCount != 0
                ? Dx9VideoSurface::ResolveHostBuffer(Device(), blit.samples[0].resource,
                                                     blit.samples[0].subresource)
                : nullptr;
        report = ReportOn(system, picture ? picture->GetFormat() : SurfaceFormat::NV12, Device());
    }
    std::memcpy(request.report, &report, sizeof(report));
    return isKnown ? kReported : kNothing;
}

}  // namespace mmd
