#pragma once

#include "mmd/dxx_processor_records.h"
#include "module/hosted_object.h"

namespace mmd {

class DxxDevice;

/// Tells what video processors can do with an application's content.
class ProcessorEnumerator final : public HostedObject {
public:
    ProcessorEnumerator(DxxDevice& device, const DxxProcessorContent& content)
        : device_(device), content_(content) {}

    /// Bit 0: as input, bit 1: as output. Formats are DXGI's numbers, here and below.
    uint32_t GetUses(uint32_t format) const;
    DxxProcessorCaps GetCaps() const;
    DxxRateConversion GetRateConversion(uint32_t index) const;
    /// Of the output, in units of 100 ns; 0 if nobody tells.
    int64_t FrameTime() const;
    /// Whether pictures of one format and colour space can become those of the other.
    bool Converts(const DxxColorConversion& conversion) const;

private:
    bool TakesTenBits() const;
    bool ConvertsHdr() const;

    DxxDevice& device_;
    const DxxProcessorContent content_;
};

}  // namespace mmd
