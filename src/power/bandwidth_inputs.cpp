#include "power/bandwidth_inputs.h"

#include "services/debug_print.h"

namespace mmd {
namespace {

void PrintValue(const char* label, uint32_t value) {
    DebugPrint("    %-29s: %d\n", label, static_cast<int>(value));
}

}  // namespace

/// Prints the facts by which `BandwidthModel` decides. "PCOM": compute kernels compose the desktop.
void DebugPrintDecisionInputs(const BandwidthInputs& inputs) noexcept {
    DebugPrint("**************BEGIN decision inputs*************\n");
    DebugPrint("SYS INFO\n");
    PrintValue("mem width per channel", inputs.memWidthPerChannel);
    PrintValue("mem channels", inputs.memChannels);
    PrintValue("mem clock (Hz)", inputs.memClockHz);
    PrintValue("mem type", inputs.memType);
    PrintValue("mem size  (MB)", inputs.memSizeMB);
    PrintValue("gpu clk   (Hz)", inputs.gpuClockHz);
    PrintValue("gpu engines", inputs.gpuEngines);
    DebugPrint("SOURCE\n");
    PrintValue("scan type", inputs.scanType);
    PrintValue("src width", inputs.srcWidth);
    PrintValue("src height", inputs.srcHeight);
    PrintValue("src fps", inputs.srcFps);
    PrintValue("src pixel depth", inputs.srcPixelDepth);
    PrintValue("src out width", inputs.srcOutWidth);
    PrintValue("src out height", inputs.srcOutHeight);
    PrintValue("dst pixel depth", inputs.dstPixelDepth);
    PrintValue("decode output format", inputs.decodeOutputFormat);
    DebugPrint("DEST\n");
    PrintValue("dst width", inputs.dstWidth);
    PrintValue("dst height", inputs.dstHeight);
    PrintValue("dst fps", inputs.dstFps);
    PrintValue("horizontal frequency (Hz)", inputs.horizontalFrequencyHz);
    PrintValue("monitor pixel depth", inputs.monitorPixelDepth);
    PrintValue("virtual resolution enabled", inputs.virtualResolutionEnabled);
    PrintValue("virtual resolution w shaders", inputs.virtualResolutionWithShaders);
    PrintValue("actual dst width", inputs.actualDstWidth);
    PrintValue("actual dst height", inputs.actualDstHeight);
    PrintValue("wireless display enabled", inputs.wirelessDisplayEnabled);
    DebugPrint("OTHER\n");
    PrintValue("use PCOM", inputs.usePcom);
    PrintValue("multiple stream", inputs.multipleStream);
    PrintValue("forceLevel", inputs.forceLevel);
    DebugPrint("**************END decision inputs*************\n");
}

}  // namespace mmd
