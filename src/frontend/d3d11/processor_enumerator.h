#pragma once

#include "mmd/dxx_processor_records.h"
#include "module/hosted_object.h"

namespace mmd {

class DxxDevice;

/// Tells what video processors can do with a described video. Formats and colour spaces are DXGI's numbers.
class ProcessorEnumerator final : public HostedObject {
public:
    ProcessorEnumerator(DxxDevice& device, const DxxProcessorContent& content)
        : device_(device), content_(content) {}

    /// Bit 0: the format can be an input; bit 1: an output.
    uint32_t GetUses(uint32_t format) const;
    DxxProcessorCaps GetCaps() const;
    DxxRateConversion GetRateConversion(uint32_t index) const;
    /// Duration of an output frame, in units of 100 ns; 0 if the application hasn't said it.
    int64_t FrameTime() const;
    /// Whether pictures of one format and colour space can be converted to another and keep their look.
    bool Converts(const DxxColorConversion& conversion) const;

private:
    /// Whether processors take P010 as input and output.
    bool TakesTenBits() const;
    /// Whether the GPU has programs that convert between SDR and HDR.
    bool ConvertsHdr() const;

    DxxDevice& device_;
    const DxxProcessorContent content_;
};

}  // namespace mmd
