#pragma once

#include <cstdint>

#include "simulator/bitstream/bits.h"

namespace sim {

/// What the arithmetic coder expects of a bit.
struct CabacContext {
    uint8_t state = 0;
    bool likely = false;

    static CabacContext OfH264(int slope, int offset, int qp);
    static CabacContext OfHevc(uint8_t initial, int qp);
};

/// The arithmetic coder of H.264 and HEVC.
class CabacEncoder {
public:
    explicit CabacEncoder(BitWriter& out) : out_(out) {}

    void Bit(CabacContext& context, bool bit);
    /// As likely as not.
    void Plain(uint32_t bits, uint32_t count);
    /// Whether something ends here. If so, what follows are whole bytes.
    void End(bool ends);
    /// Begins anew behind them.
    void Restart();

private:
    void Renormalize();
    void Put(bool bit);

    BitWriter& out_;
    uint32_t low_ = 0, range_ = 510, outstanding_ = 0;
    bool isFirst_ = true;
};

}  // namespace sim
