# After an update of the compiler, those that it had precompiled are passed over.
set(CMAKE_PCH_WARN_INVALID OFF)

# Reads the standard library, and `ARGN`, once for all sources of a target: most of their time would go into it.
# Sources still include what they use.
function(precompile_standard_headers target)
    target_precompile_headers(${target} PRIVATE <algorithm> <array> <atomic> <bit> <chrono> <cmath>
        <condition_variable> <cstring> <functional> <memory> <mutex> <optional> <span> <string> <string_view> <vector>
        ${ARGN})
endfunction()
