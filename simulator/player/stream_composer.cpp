/*
 * Drives a Direct3D 11 video processor through the device's function table. The constructor
 * creates an enumerator and, from it, the processor; `Input` and `Output` then make views of
 * surfaces, which `Blit` takes to compose a frame. The composer owns these views and destroys them
 * with itself, so callers just borrow the returned tickets.
 */
#include "simulator/player/stream_composer.h"

#include <stdexcept>

namespace sim {

using namespace mmd;

StreamComposer::StreamComposer(Dx11Device& device, const DxxProcessorContent& content,
                               uint32_t rateConversion)
    : device_(device) {
    constexpr HostHandle kProcessor = 5;
    const DxxProcessorArguments arguments{.enumerator = &enumerator, .rateConversion = rateConversion};
    // The processor's arguments point to `enumerator`, so the enumerator must be created first.
    // The short circuit skips the processor if that fails.
    if (device.Call(&Table::CreateEnumerator, &content, &enumerator) != 0 ||
        device.Call(&Table::CreateProcessor, &arguments, &processor, kProcessor) != 0)
        throw std::runtime_error("the library refuses a video processor");
}

StreamComposer::~StreamComposer() {
    // Views and processor were created with the enumerator, so it goes last. Each view carries its
    // own destroy entry because input and output views have different ones.
    for (const View& view : views_) device_.Call(view.destroy, &view.ticket);
    device_.Call(&Table::DestroyProcessor, &processor);
    device_.Call(&Table::DestroyEnumerator, &enumerator);
}

const Ticket* StreamComposer::Input(SurfaceHandle surface) {
    const DxxInputViewArguments arguments{.resource = device_.PlaceOf(surface.resource),
                                          .enumerator = &enumerator,
                                          .slice = surface.subresource,
                                          .count = 1};
    // The view enters the list before the call, so that the ticket is filled at its final address.
    // A deque keeps this address valid as more views are added; a vector would not.
    View& view = views_.emplace_back(View{.destroy = &Table::DestroyInputView});
    constexpr HostHandle kView = 6;
    if (device_.Call(&Table::CreateInputView, &arguments, &view.ticket, kView) != 0)
        throw std::runtime_error("the library refuses a stream's surface");
    return &view.ticket;
}

const Ticket* StreamComposer::Output(SurfaceHandle surface, uint32_t count) {
    const DxxProcessorOutputViewArguments arguments{.resource = device_.PlaceOf(surface.resource),
                                                    .enumerator = &enumerator,
                                                    .slice = surface.subresource,
                                                    .count = count};
    // Stored like an input view, but with the other destroy entry and a count that the caller
    // chooses.
    View& view = views_.emplace_back(View{.destroy = &Table::DestroyProcessorOutputView});
    constexpr HostHandle kView = 7;
    if (device_.Call(&Table::CreateProcessorOutputView, &arguments, &view.ticket, kView) != 0)
        throw std::runtime_error("the library refuses an output");
    return &view.ticket;
}

uint32_t StreamComposer::Blit(const Ticket* output, std::span<const DxxProcessorStream> streams,
                              uint32_t frame) {
    return device_.Call(&Table::BlitProcessor, &processor, output, frame,
                        static_cast<uint32_t>(streams.size()), streams.data());
}

uint32_t StreamComposer::Blit(const Ticket* output, const std::vector<const Ticket*>& inputs) {
    std::vector<DxxProcessorStream> streams;
    // The order of the inputs becomes the order of the streams.
    for (const Ticket* const input : inputs) streams.push_back({.isEnabled = 1, .input = input});
    return Blit(output, streams);
}

}  // namespace sim
