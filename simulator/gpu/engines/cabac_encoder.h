#pragma once

#include <cstdint>

#include "simulator/bitstream/bits.h"

namespace sim {

/// A context variable: the state of a bit's probability, and its more probable value.
struct CabacContext {
    uint8_t state = 0;
    bool likely = false;

    static CabacContext OfH264(int slope, int offset, int qp);
    static CabacContext OfHevc(uint8_t initial, int qp);
};

/// The arithmetic coder (CABAC) of H.264 and HEVC.
class CabacEncoder {
public:
    explicit CabacEncoder(BitWriter& out) : out_(out) {}

    void Bit(CabacContext& context, bool bit);
    /// Bypass bits: 0 and 1 are equally probable.
    void Plain(uint32_t bits, uint32_t count);
    /// The terminate bit. If it is 1, whole bytes may follow, such as PCM samples.
    void End(bool ends);
    /// Initialises the coder again after such bytes.
    void Restart();

private:
    void Renormalize();
    void Put(bool bit);

    BitWriter& out_;
    uint32_t low_ = 0, range_ = 510, outstanding_ = 0;
    bool isFirst_ = true;
};

}  // namespace sim
