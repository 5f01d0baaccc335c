#include "encode/newer/pictures/nal_writer.h"

namespace mmd {

/// Adds the trailing bits and the start code, and keeps start codes out of the payload.
NalUnit NalWriter::Close() {
    if (Position() > 8 * headerBytes_) {
        Flag(true);
        AlignTo(8);
    }
    NalUnit unit;
    for (const uint8_t byte : {0, 0, 0, 1}) unit.Append(byte);
    uint32_t zeros = 0, index = 0;
    for (const uint8_t byte : Bytes()) {
        // After two zeros, values up to 3 would look like a start code: emulation_prevention_three_byte.
        const bool isPayload = index++ >= headerBytes_;
        if (isPayload && zeros >= 2 && byte <= 3) {
            unit.Append(3);
            zeros = 0;
        }
        zeros = isPayload && byte == 0 ? zeros + 1 : 0;
        unit.Append(byte);
    }
    return unit;
}

/// Writes a NAL unit with one SEI message, whose payload is `payload`.
NalUnit WriteMessage(uint32_t header, uint32_t headerBytes, uint32_t type, HeaderBits payload) {
    if (payload.Position() % 8 != 0) {
        payload.Flag(true);
        payload.AlignTo(8);
    }
    NalWriter out(header, headerBytes);
    out.Bits(type, 8);
    out.Bits(static_cast<uint32_t>(payload.Bytes().size()), 8);
    for (const uint8_t byte : payload.Bytes()) out.Bits(byte, 8);
    return out.Close();
}

}  // namespace mmd
