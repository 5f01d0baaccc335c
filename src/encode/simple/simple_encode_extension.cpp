/*
 * Carries out the commands with which applications create, use and destroy simple encoders.
 * `Execute` checks the number, lets `Run` do the work and writes the result into the record. `Run`
 * finds the encoder by its handle, which is the object's address as a number, so each encoder has
 * to stay where it is for as long as it is in the list.
 */
#include "encode/simple/simple_encode_extension.h"

#include <algorithm>
#include <array>
#include <new>

namespace mmd {
namespace {

// `Execute` accepts the whole range from the first to the last number, so the values must stay
// without gaps.
enum SimpleCommand : uint32_t {
    kExchangeVersion = 100,
    kCreateEncoder = 101,
    kDestroyEncoder = 102,
    kGetLimits = 103,
    kInitializeEncoder = 104,
    kEncodePicture = 105,
    kQueryPicture = 106,
};
/// Places in the commands.
constexpr size_t kEncoder = 8, kSimpleStatus = 16, kFirst = 24, kSize = 32, kNumberAddress = 104;

}  // namespace

enum SimpleEncodeExtension::Result : uint32_t {
    kDone = 0,
    kFailedWork = 0x80000001,
    kRefused = 0x80000003,
    kStillBusy = 0x80000005,
    kNoMemory = 0x80000009,
    kOtherVersion = 0x8000000A,
};

// Statuses without a case of their own are reported as failed work.
SimpleEncodeExtension::Result SimpleEncodeExtension::ResultOf(Status status) {
    switch (status) {
        case Status::Ok:
            return kDone;
        case Status::Busy:
            return kStillBusy;
        case Status::NotSupported:
            return kRefused;
        default:
            return kFailedWork;
    }
}

// Returns whether the number belongs to this interface, not whether the command succeeded; that is
// in the record, which says `kRefused` for unknown numbers too.
bool SimpleEncodeExtension::Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) {
    const uint32_t number = command.Get(0);
    const bool isKnown = number >= kExchangeVersion && number <= kQueryPicture;
    Result result = kRefused;
    try {
        if (isKnown) result = Run(command, surfaces);
    } catch (const std::bad_alloc&) {
        // Ends the exception here, so the application gets a result; only encoding reports the
        // lack of memory as such.
        result = number == kEncodePicture ? kNoMemory : kFailedWork;
    }
    command.Put(kSimpleStatus, result);
    return isKnown;
}

// Compares addresses without following the handle, so an unknown one merely yields the end of the
// list.
SimpleEncodeExtension::Encoders::iterator SimpleEncodeExtension::Find(uint64_t handle) {
    return std::ranges::find(encoders_, handle,
                             [](const auto& encoder) { return reinterpret_cast<uint64_t>(encoder.get()); });
}

SimpleEncodeExtension::Result SimpleEncodeExtension::Run(ClientRecord command,
                                                         std::span<VideoSurface* const> surfaces) {
    const uint32_t number = command.Get(0);
    if (number == kExchangeVersion) return command.Get<uint16_t>(kFirst) == 0 ? kDone : kOtherVersion;
    if (number == kCreateEncoder) return CreateEncoder(command);
    // The command that destroys an encoder has its handle at 24, the others at 8.
    const auto found = Find(command.Get<uint64_t>(number == kDestroyEncoder ? kFirst : kEncoder));
    if (found == encoders_.end()) return kRefused;
    SimpleEncoder& encoder = **found;
    switch (number) {
        case kDestroyEncoder:
            // This frees the encoder, so the reference to it must not be used afterwards.
            encoders_.erase(found);
            return kDone;
        case kGetLimits: {
            constexpr std::array<uint32_t, 4> kLimits{0, SimpleEncoder::kMostWidth,
                                                      SimpleEncoder::kMostHeight, 30};
            const ClientRecord out = command.Follow(kFirst);
            if (!out) return kRefused;
            out.Put(0, kLimits);
            return kDone;
        }
        case kInitializeEncoder:
            return ResultOf(encoder.Init(command.Get(kSize), command.Get(kSize + 4)));
        case kEncodePicture: {
            constexpr size_t kPictures = 3;
            const ClientRecord out = command.Follow(kNumberAddress);
            // Checked before encoding, so that no picture is submitted whose number couldn't be
            // returned. Three surfaces are used, but a null among further ones is refused too.
            if (!out || surfaces.size() < kPictures ||
                std::ranges::find(surfaces, nullptr) != surfaces.end()) {
                return kRefused;
            }
            uint64_t frame = 0;
            const Status status = encoder.Encode(surfaces.first<kPictures>(), frame);
            if (status == Status::Ok) out.Put(0, frame);
            return ResultOf(status);
        }
        // Only `kQueryPicture` gets here, as `Execute` lets no other numbers through.
        default:
            return ResultOf(encoder.Query(command.Get<uint64_t>(kFirst)));
    }
}

SimpleEncodeExtension::Result SimpleEncodeExtension::CreateEncoder(ClientRecord command) {
    // Written first, so that the record holds no handle if a later step fails or throws.
    command.Put(kFirst, uint64_t{0});
    auto encoder = std::make_unique<SimpleEncoder>(device_);
    if (const Status status = encoder->Open(); status != Status::Ok) return ResultOf(status);
    // Only opened encoders enter the list; one that fails to open is freed on return.
    encoders_.push_back(std::move(encoder));
    command.Put(kFirst, reinterpret_cast<uint64_t>(encoders_.back().get()));
    return kDone;
}

}  // namespace mmd
