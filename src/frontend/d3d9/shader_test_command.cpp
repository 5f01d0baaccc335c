#include "frontend/d3d9/shader_test_command.h"

#include <cstring>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/host_result.h"
#include "frontend/shader_test.h"

namespace mmd {

/// Runs the job `function` on the blit's surfaces. `repeat` is the address of the number of runs; 0: one run.
uint32_t ShaderTestCommand::Execute(const HostExtensionBlit& blit) {
    uint32_t repeats = 1;
    const uint64_t address = blit.repeat;
    if (address != 0) std::memcpy(&repeats, reinterpret_cast<const void*>(address), sizeof repeats);
    return RunShaderTest(Device(), blit.function, SurfacesOf(blit), {.data = blit.data}, repeats)
               ? host_result::kOk
               : host_result::kFailed;
}

}  // namespace mmd
