/*
 * Walks the packets of the simple encoder and writes a frame number to a status address instead of
 * encoding. The frame packet supplies the number and the input packet the address, so both must
 * come before the encode packet that stores them. Pictures are only checked for their memory and
 * layout.
 */
#include "simulator/gpu/engines/simple_encode_engine.h"

#include <algorithm>

#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/work.h"

namespace sim {
namespace {

enum SimplePacket : uint32_t {
    kSimpleFrame = 2,
    kSimpleInput = 4,
    kSimpleWritten = 5,
    kSimpleCompared = 7,
    kSimpleEncode = 0x8000003
};
constexpr size_t kPayloadWords = 62;

}  // namespace

// An empty list passes, too. `RunSimpleEncoder` relies on this length, as it indexes payloads
// unchecked.
bool IsForSimpleEncoder(const std::vector<EnginePacket>& packets) {
    return std::ranges::all_of(
        packets, [](const EnginePacket& packet) { return packet.payload.size() == kPayloadWords; });
}

void RunSimpleEncoder(Work& work, const std::vector<EnginePacket>& packets) {
    uint32_t frame = 0;
    uint64_t status = 0;
    for (const EnginePacket& packet : packets) {
        work.SetPosition(packet.dword);
        if (packet.type == kSimpleFrame) {
            frame = packet.payload[1];
            // The stated length runs from this packet's size dword to the submission's end: at
            // dword 10 of 200 it must be 760 bytes.
            const uint32_t rest = 4 * (static_cast<uint32_t>(work.GetDwords().size()) - packet.dword);
            if (packet.payload[0] != rest)
                work.Report(FaultKind::BadMessage, packet.payload[0], "the frame's length");
        } else if (packet.type == kSimpleInput) {
            constexpr size_t kLuma = 0, kPitch = 4, kStatus = 7;
            status = AddressIn(packet.payload, kStatus);
            work.Resolve(AddressIn(packet.payload, kLuma), packet.payload[kPitch]);
            work.IsLinear(AddressIn(packet.payload, kLuma), "the simple encoder's input");
        } else if (packet.type == kSimpleWritten || packet.type == kSimpleCompared) {
            const size_t luma = packet.type == kSimpleWritten ? 4 : 0;
            work.IsLinear(AddressIn(packet.payload, luma), "a picture of the simple encoder");
        } else if (packet.type == kSimpleEncode) {
            // Tied to the first frame so that it isn't repeated for every picture.
            if (frame == 1) reportDamage("the simple encoder codes nothing here, it only counts pictures");
            work.Store(status, frame);
        }
    }
}

}  // namespace sim
