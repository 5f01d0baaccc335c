#pragma once

#include <deque>
#include <span>
#include <vector>

#include "mmd/dxx_processor_records.h"
#include "simulator/host/dx11_device.h"

namespace sim {

/// A Direct3D 11 application that has its device compose streams into frames.
class StreamComposer {
public:
    using Table = mmd::DxxFunctionTable;

    /// Throws when the library refuses the processor.
    StreamComposer(Dx11Device& device, const mmd::DxxProcessorContent& content, uint32_t rateConversion = 0);
    StreamComposer(const StreamComposer&) = delete;
    StreamComposer& operator=(const StreamComposer&) = delete;
    ~StreamComposer();

    /// Views last as long as the composer.
    const mmd::Ticket* Input(SurfaceHandle surface);
    const mmd::Ticket* Output(SurfaceHandle surface, uint32_t count = 1);

    /// 0 or the host's error code. `frame` counts the frames of the output.
    uint32_t Blit(const mmd::Ticket* output, std::span<const mmd::DxxProcessorStream> streams,
                  uint32_t frame = 0);
    uint32_t Blit(const mmd::Ticket* output, const std::vector<const mmd::Ticket*>& inputs);

    template <typename... Parameters, typename... Arguments>
    void Set(void (*Table::*entry)(mmd::DxxDevice*, const mmd::Ticket*, Parameters...),
             Arguments... arguments) {
        device_.Call(entry, &processor, arguments...);
    }

    // The host's places for the library's objects.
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
