#pragma once

#include <deque>
#include <span>
#include <vector>

#include "mmd/dxx_processor_records.h"
#include "simulator/host/dx11_device.h"

namespace sim {

/// A Direct3D 11 application whose video processor composes several streams into frames.
class StreamComposer {
public:
    using Table = mmd::DxxFunctionTable;

    /// Throws if the library refuses the processor.
    StreamComposer(Dx11Device& device, const mmd::DxxProcessorContent& content, uint32_t rateConversion = 0);
    StreamComposer(const StreamComposer&) = delete;
    StreamComposer& operator=(const StreamComposer&) = delete;
    ~StreamComposer();

    /// Views for surfaces. They are valid as long as the composer.
    const mmd::Ticket* Input(SurfaceHandle surface);
    const mmd::Ticket* Output(SurfaceHandle surface, uint32_t count = 1);

    /// Returns 0 or the host's error code. `frame` is the number of the output frame.
    uint32_t Blit(const mmd::Ticket* output, std::span<const mmd::DxxProcessorStream> streams,
                  uint32_t frame = 0);
    uint32_t Blit(const mmd::Ticket* output, const std::vector<const mmd::Ticket*>& inputs);

    template <typename... Parameters, typename... Arguments>
    void Set(void (*Table::*entry)(mmd::DxxDevice*, const mmd::Ticket*, Parameters...),
             Arguments... arguments) {
        device_.Call(entry, &processor, arguments...);
    }

    // The library writes its names for the objects here.
    mmd::Ticket enumerator{}, processor{};

private:
    struct View {
        mmd::Ticket ticket{};
        void (*Table::*destroy)(mmd::DxxDevice*, const mmd::Ticket*);
    };

    Dx11Device& device_;
    std::deque<View> views_;
};

}  // namespace sim
