#pragma once

#include "simulator/bitstream/bits.h"

namespace sim {

// Two classes with the same functions: one reads fields into variables, the other writes the variables. A
// template that takes either describes the syntax of a header once for both directions.

class FieldReader {
public:
    static constexpr bool kWrites = false;

    explicit FieldReader(ByteView bytes) : in_(bytes) {}

    template <class Value>
    void Bits(Value& value, uint32_t count) {
        value = static_cast<Value>(in_.Bits(count));
    }
    void Flag(bool& value) { value = in_.Flag(); }
    void Skip(uint32_t bits) { in_.Skip(bits); }

    size_t Position() const { return in_.Position(); }
    bool Overrun() const { return in_.Overrun(); }

private:
    BitReader in_;
};

class FieldWriter {
public:
    static constexpr bool kWrites = true;

    template <class Value>
    void Bits(Value& value, uint32_t count) {
        out_.Bits(static_cast<uint32_t>(value), count);
    }
    void Flag(bool& value) { out_.Flag(value); }
    /// Writes zeros.
    void Skip(uint32_t bits) { out_.Bits(0, bits); }

    size_t Position() const { return out_.Position(); }
    const ByteList& Bytes() const { return out_.Bytes(); }

private:
    BitWriter out_;
};

}  // namespace sim
