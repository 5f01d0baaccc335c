/*
 * Maps a family number to its engine class: 141 and 142 share one, 143 and 146 another, and a
 * number outside these gives null.
 */
#include "addressing/family141_addressing.h"
#include "addressing/family143_addressing.h"
#include "addressing/swizzled_addressing.h"

namespace mmd {

std::unique_ptr<SurfaceAddressingLib> NewSwizzledAddressing(const SurfaceAddressingCreateInput& input) {
    switch (input.familyId) {
        case 141:
        case 142: return NewAddressingEngine<Family141Addressing>(input);
        case 143:
        case 146: return NewAddressingEngine<Family143Addressing>(input);
        default: return nullptr;
    }
}

}  // namespace mmd
