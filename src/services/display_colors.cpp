#include "services/display_colors.h"

#include <cstddef>
#include <span>

#include "mmd/driver_codes.h"
#include "services/escape_block.h"

namespace mmd {

std::optional<DisplayColors> ReadDisplayColors(DriverEscapes& driver) {
    const DriverRequest<52> request(driver_request::kReadColors);  // with 32 bytes of parameters, all 0
    DisplayColors colors;
    if (driver.EscapeCommand(request.Bytes(), std::as_writable_bytes(std::span(&colors, 1))) != 0) return {};
    return colors;
}

/// The request contains a list of changes, so its sizes have to be set here. If the driver refuses, callers
/// aren't told.
void WriteDisplayColors(DriverEscapes& driver, uint32_t request, const DisplayColorChanges& changes) {
    using Change = DisplayColorChange;
    constexpr uint32_t kParameters = 32;  // bytes from `parameterBytes` to the list, which doesn't count
    if (changes.empty()) return;
    DriverRequest<Change::kFirst + kDisplayControls * sizeof(Change)> block(request);
    const size_t size = Change::kFirst + changes.size() * sizeof(Change);
    block.Put(offsetof(DriverRequestFrame, bytes), static_cast<uint32_t>(size - sizeof(uint32_t)));
    block.Put(offsetof(DriverRequestFrame, parameterBytes), kParameters);
    block.Put(Change::kCount, static_cast<uint32_t>(changes.size()));
    for (size_t i = 0; i < changes.size(); ++i) block.Put(Change::kFirst + i * sizeof(Change), changes[i]);
    EscapeBlock<4> answer;
    driver.EscapeCommand(block.Bytes().first(size), answer.Bytes());
}

}  // namespace mmd
