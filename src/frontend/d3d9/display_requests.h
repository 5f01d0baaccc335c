#pragma once

#include <cstdint>

#include "mmd/composition_records.h"

namespace mmd {

class GpuDevice;

/// The number of the display that shows a window; 0, the first one, if none does.
uint32_t DisplaySourceOf(uint64_t window);

/// Lists stereo modes of the window's display in `caps.displayModes`. Stays empty if the driver knows none.
void ListStereoModes(GpuDevice& device, uint64_t window, CompositionCaps& caps);

/// What a composition asks of the kernel-mode driver for its display: a refresh rate that suits the video,
/// and a picture for each eye.
class DisplayRequests {
public:
    explicit DisplayRequests(GpuDevice& device) : device_(device) {}
    DisplayRequests(const DisplayRequests&) = delete;
    DisplayRequests& operator=(const DisplayRequests&) = delete;
    ~DisplayRequests() { MoveTo(0); }  // only to end all requests

    /// Ends all requests; later ones are for `display`. If the driver refuses to end one, the next call tries
    /// again, unless `display` is another one than before: then the old request is forgotten.
    void MoveTo(uint32_t display);
    /// Asks for a refresh rate for `rate` pictures a second. Called with each frame; ignores senseless rates.
    void SuitRate(float rate);
    /// Has the display take a picture for each eye. Returns false if the driver refuses.
    bool StartPairs();

private:
    bool RequestRate(uint32_t kind, uint32_t numerator = 0, uint32_t denominator = 0);
    bool SwitchPairs(uint32_t action);

    GpuDevice& device_;
    uint32_t display_ = 0;
    bool hasRate_ = false;   ///< the driver has accepted a rate
    bool hasPairs_ = false;  ///< the driver has accepted pairs of pictures
};

}  // namespace mmd
