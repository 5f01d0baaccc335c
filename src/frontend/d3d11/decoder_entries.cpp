// The host's entries for decoders, and for private devices (`DxxCommand`), which applications create like
// decoders to send them commands. The host keeps an object's ticket in its own memory, at `place`.

#include <memory>
#include <new>
#include <type_traits>

#include "compute/application_calls.h"
#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_command.h"
#include "frontend/d3d11/dxx_decoder.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/entries.h"
#include "frontend/exclusive_work.h"
#include "frontend/host_result.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"

namespace mmd {
namespace {

using namespace host_result;

/// Creates a decoder or a private device, and writes its ticket to `place`. While `ExclusiveWork` lives, no
/// other thread creates or ends a decoder on this device. `Add` is safe without it.
uint32_t CreateDecoder(DxxDevice* device, const DxxDecoderArguments* arguments, Ticket* place) try {
    if (!device || !arguments || !place) return kInvalidArgument;
    if (DxxCommand::IsCommand(arguments->description.profile)) {
        uint32_t made = kFailed;
        const ExclusiveWork work(*device, NoticeKind::DecodeDevice);
        auto command = DxxCommand::Create(*device, arguments->description, made);
        if (command) *place = device->Hosted().Add(std::move(command));
        return made;
    }
    auto decoder = std::make_unique<DxxDecoder>(*device);
    uint32_t result = kOk;
    {
        const ExclusiveWork work(*device, NoticeKind::DecodeDevice);
        result = decoder->CreateDecoder(*arguments);
    }
    if (result == kOk) *place = device->Hosted().Add(std::move(decoder));
    return result;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

void DestroyDecoder(DxxDevice*, const Ticket* place) {
    if (!place) return;
    auto command = HostedObjects::Take<DxxCommand>(*place);
    const auto decoder = command ? nullptr : HostedObjects::Take<DxxDecoder>(*place);
    if (!command && !decoder) return;
    GpuDevice& device = command ? command->Device() : decoder->Device();
    // Usually the next blit handles the events that the host has queued. An application that only decodes has
    // no blits, so handle the events here, too.
    DispatcherOf(device).HandleQueuedEvents(device);
    // A device for compute commands waits until all threads have left its calls. Their callbacks may create
    // or end decoders, which would wait for `work`.
    if (command && command->MustEndFirst()) command.reset();
    const ExclusiveWork work(device, NoticeKind::DecodeDevice);
    command.reset();
    if (decoder) decoder->ReleaseDecoder();
}

/// Calls `operation` with the decoder at `place`. A private device at `place` decodes nothing, but has a
/// result code for such calls. Some newer entries fail instead.
template <bool knowsPrivateDevices = true, typename Operation>
uint32_t WithDecoder(const Ticket* place, const Operation& operation) try {
    if constexpr (knowsPrivateDevices) {
        if (const auto* const command = FindAt<DxxCommand>(place)) return command->ResultOfDecoding();
    }
    auto* const decoder = FindAt<DxxDecoder>(place);
    return decoder ? operation(*decoder) : kFailed;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

template <typename Frame>
uint32_t BeginFrame(DxxDevice*, const Ticket* place, const Frame* frame) {
    return WithDecoder(place,
                       [&](DxxDecoder& decoder) { return frame ? decoder.BeginFrame(*frame) : kFailed; });
}

template <typename Buffer>
uint32_t SubmitBuffers(DxxDevice*, const Ticket* place, uint32_t count, const Buffer* buffers) {
    constexpr bool isOldestForm = std::is_same_v<Buffer, DxxCompressedBuffer>;
    return WithDecoder</*knowsPrivateDevices=*/isOldestForm>(place, [&](DxxDecoder& decoder) {
        return buffers || count == 0 ? decoder.SubmitBuffers(std::span(buffers, count)) : kFailed;
    });
}

uint32_t EndFrame(DxxDevice*, const Ticket* place) {
    return WithDecoder(place, [](DxxDecoder& decoder) {
        const ExclusiveWork work(decoder.Device(), NoticeKind::Decoding);
        return decoder.EndFrame();
    });
}

/// Runs a private device's command, or has a decoder report on its pictures. Each kind of device has its own
/// error for a call without an `extension`.
uint32_t Extension(DxxDevice*, const Ticket* place, const DxxDecoderExtension* extension) try {
    // Keeps a device for compute commands from ending during the call.
    const compute::ApplicationCalls::Call call(place ? *place : Ticket::None);
    if (auto* const command = FindAt<DxxCommand>(place)) {
        return extension ? command->Execute(*extension) : command->ErrorWithoutCommand();
    }
    return extension ? WithDecoder(place, [&](DxxDecoder& decoder) { return decoder.Extension(*extension); })
                     : kUnexpected;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

uint32_t SetOutputFormat(DxxDevice* device, const Ticket* place, const void*,
                         const DxxOutputDescription* output, uint32_t colorSpace) {
    if (!device || !output) return kFailed;
    return WithDecoder</*knowsPrivateDevices=*/false>(
        place, [&](DxxDecoder& decoder) { return decoder.SetOutputFormat(*output, colorSpace); });
}

/// The ticket itself is the handle.
uint32_t GetHandle(DxxDevice*, const Ticket* place, Ticket* handle) {
    if (place && handle) *handle = *place;
    return kOk;
}

uint32_t NotImplemented() { return kNotImplemented; }

uint32_t CreateOutputView(DxxDevice* device, const DxxOutputViewArguments* arguments, Ticket* place) try {
    if (!device || !arguments || !place) return kInvalidArgument;
    *place = device->Hosted().Add(std::make_unique<DecoderOutputView>(*arguments));
    return kOk;
} catch (const std::bad_alloc&) {
    *place = Ticket::None;
    return kOutOfMemory;
}

void DestroyOutputView(DxxDevice*, const Ticket* place) {
    if (place) HostedObjects::Take<DecoderOutputView>(*place);
}

}  // namespace

void FillDecoderEntries(DxxFunctionTable& table) {
    // A number in an entry's name is the size of its record in bytes: newer hosts have other records.
    table.GetDecoderSize = TicketSize;
    table.CreateDecoder = CreateDecoder;
    table.DestroyDecoder = DestroyDecoder;
    table.DecoderExtension = Extension;
    table.DecoderBeginFrame = BeginFrame<DxxFrameArguments>;
    table.DecoderEndFrame = EndFrame;
    table.SubmitDecoderBuffers = SubmitBuffers<DxxCompressedBuffer>;
    table.GetOutputViewSize = TicketSize;
    table.CreateOutputView = CreateOutputView;
    table.DestroyOutputView = DestroyOutputView;
    table.GetDecoderHandle = GetHandle;
    table.SubmitDecoderBuffers56 = SubmitBuffers<DxxCompressedBuffer56>;
    table.SetDecoderOutputFormat = SetOutputFormat;
    table.DecoderNotImplemented = NotImplemented;  // only hosts know what it is for
    table.DecoderBeginFrameWithBuffers = BeginFrame<DxxFrameWithBuffers>;
    table.SubmitDecoderBuffers64 = SubmitBuffers<DxxCompressedBuffer64>;
}

}  // namespace mmd
