#pragma once

#include <cstdint>

#include "mmd/composition_records.h"

namespace mmd {

class GpuDevice;

/// The number of the display that shows a window.
uint32_t DisplaySourceOf(uint64_t window);

/// The modes of the window's display that show a picture for each eye, in two lists. They stay empty if the
/// driver knows of none.
void ListStereoModes(GpuDevice& device, uint64_t window, CompositionCaps& caps);

/// What the kernel-mode driver does for a display as long as composed frames go there.
class DisplayRequests {
public:
    explicit DisplayRequests(GpuDevice& device) : device_(device) {}
    DisplayRequests(const DisplayRequests&) = delete;
    DisplayRequests& operator=(const DisplayRequests&) = delete;
    /// Takes all requests back.
    ~DisplayRequests() { MoveTo(0); }

    /// Requests for another display end.
    void MoveTo(uint32_t display);
    /// The display may refresh in step with a video of so many frames in a second. Told with each frame.
    void SuitRate(float rate);
    /// Pictures come in pairs from now on. False if the driver refuses.
    bool StartPairs();

private:
    bool RequestRate(uint32_t kind, uint32_t numerator = 0, uint32_t denominator = 0);
    bool SwitchPairs(uint32_t action);

    GpuDevice& device_;
    uint32_t display_ = 0;
    bool hasRate_ = false;
    bool hasPairs_ = false;
};

}  // namespace mmd
