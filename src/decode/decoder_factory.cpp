#include "decode/decoder_factory.h"

namespace mmd {

DecoderCreator FindDecoderCreator(CodecFlag codec) {
    switch (codec) {
        default:
            return nullptr;
    }
}

}  // namespace mmd
