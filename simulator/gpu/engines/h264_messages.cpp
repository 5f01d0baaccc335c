#include "simulator/gpu/engines/h264_messages.h"

#include <array>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

/// Places in the record of usability.
enum Usability : size_t {
    kHasAspect = 0,
    kHasOverscan = 4,
    kHasSignalType = 6,
    kHasColours = 9,
    kHasChromaPlace = 13,
    kHasTiming = 16,
    kHasBufferModel = 20,
    kBitRates = 24,
    kBufferSizes = 56,
    kConstantRates = 88,
    kFirstLength = 120,
    kLowDelay = 124,
    kHasStructure = 125,
    kHasRestriction = 126,
};

constexpr size_t kFirstDelays = 3, kDelayOffsets = 35;

class Message {
public:
    enum Type : uint32_t { BufferingPeriod = 0, PictureTiming = 1, RecoveryPoint = 6 };

    BitWriter bits;

    void AppendTo(BitWriter& unit, Type type) {
        if (bits.Position() % 8 != 0) bits.Close();
        unit.Bits(type, 8);
        unit.Bits(static_cast<uint32_t>(bits.Bytes().size()), 8);
        for (const std::byte byte : bits.Bytes()) unit.Bits(std::to_integer<uint32_t>(byte), 8);
    }
};

}  // namespace

bool H264Messages::HasBufferModel() const { return !usability.empty() && usability[kHasBufferModel] != 0; }

void H264Messages::WriteUsability(BitWriter& out) const {
    const auto begin = [&](size_t place) {
        out.Flag(usability[place] != 0);
        return usability[place] != 0;
    };
    const auto bits = [&](size_t place, uint32_t count) { out.Bits(usability[place], count); };
    constexpr uint32_t kOwnAspect = 255;
    if (begin(kHasAspect)) {
        bits(kHasAspect + 1, 8);
        if (usability[kHasAspect + 1] == kOwnAspect) {
            for (size_t i = 2; i < 4; ++i) bits(kHasAspect + i, 16);
        }
    }
    if (begin(kHasOverscan)) begin(kHasOverscan + 1);
    if (begin(kHasSignalType)) {
        bits(kHasSignalType + 1, 3);
        begin(kHasSignalType + 2);
        if (begin(kHasColours)) {
            for (size_t i = 1; i < 4; ++i) bits(kHasColours + i, 8);
        }
    }
    if (begin(kHasChromaPlace)) {
        for (size_t i = 1; i < 3; ++i) out.Unsigned(usability[kHasChromaPlace + i]);
    }
    if (begin(kHasTiming)) {
        for (size_t i = 1; i < 3; ++i) bits(kHasTiming + i, 32);
        begin(kHasTiming + 3);
    }
    if (begin(kHasBufferModel)) {
        const uint32_t last = usability[kHasBufferModel + 1];
        out.Unsigned(last);
        for (size_t i = 2; i < 4; ++i) bits(kHasBufferModel + i, 4);
        for (size_t i = 0; i <= last; ++i) {
            out.Unsigned(usability[kBitRates + i]);
            out.Unsigned(usability[kBufferSizes + i]);
            begin(kConstantRates + i);
        }
        for (size_t i = 0; i < 4; ++i) bits(kFirstLength + i, 5);
    }
    out.Flag(false);  // the other buffer model
    if (HasBufferModel()) begin(kLowDelay);
    begin(kHasStructure);
    if (begin(kHasRestriction)) {
        begin(kHasRestriction + 1);
        for (size_t i = 2; i < 8; ++i) out.Unsigned(usability[kHasRestriction + i]);
    }
}

void H264Messages::AppendTo(ByteList& units, const Picture& picture) const {
    BitWriter unit;
    constexpr uint32_t kMessages = 6;
    unit.Bits(kMessages, 8);
    const size_t empty = unit.Position();
    if (HasBufferModel() && (picture.beginsPeriod || picture.framesToRecover != 0)) {
        Message message;
        message.bits.Unsigned(0);
        const uint32_t length = usability[kFirstLength] + 1;
        for (size_t i = 0; i <= usability[kHasBufferModel + 1]; ++i) {
            for (const size_t first : {kFirstDelays, kDelayOffsets}) {
                message.bits.Bits(delays.empty() ? 0 : delays[first + i], length);
            }
        }
        message.AppendTo(unit, Message::BufferingPeriod);
    }
    const bool hasStructure = !usability.empty() && usability[kHasStructure] != 0;
    if (HasBufferModel() || hasStructure) {
        Message message;
        if (HasBufferModel()) {
            const uint32_t ticks = picture.field == 0 ? 2 : 1;
            message.bits.Bits(ticks * picture.number, usability[kFirstLength + 1] + 1);
            message.bits.Bits(ticks * picture.showDelay, usability[kFirstLength + 2] + 1);
        }
        if (hasStructure) message.bits.Bits(2 * picture.field, 5);  // without a clock's time
        message.AppendTo(unit, Message::PictureTiming);
    }
    if (picture.framesToRecover != 0) {
        Message message;
        message.bits.Unsigned(picture.framesToRecover - 1);
        message.bits.Bits(0b1000, 4);  // exactly, and nothing is missing
        message.AppendTo(unit, Message::RecoveryPoint);
    }
    if (unit.Position() == empty) return;
    unit.Close();
    AppendUnit(units, unit.Bytes());
}

}  // namespace sim
