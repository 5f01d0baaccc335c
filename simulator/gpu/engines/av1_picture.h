#pragma once

#include <array>
#include <memory>
#include <optional>

#include "simulator/bitstream/av1_syntax.h"
#include "simulator/gpu/engines/av1_grain.h"
#include "simulator/gpu/engines/complaints.h"

struct Dav1dContext;
struct Dav1dPicture;

namespace sim {

/// Decodes the pictures of one AV1 stream, whose tiles are all that the engine gets of it: the headers are
/// made from the message, so that a wrong field spoils the picture.
class Av1Picture {
public:
    Av1Picture();
    ~Av1Picture();
    Av1Picture(const Av1Picture&) = delete;
    Av1Picture& operator=(const Av1Picture&) = delete;

    /// `tables` are the driver's for film grain. Nothing for pictures that the decoder can't make out and for
    /// those that need one it never had. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView tables,
                                        Complaints& complaints);

private:
    static constexpr uint32_t kNoSurface = 0x7F;

    /// A picture as the decoder has it in one of its slots, which are not those of the stream.
    struct Slot {
        uint32_t surface = kNoSurface;
        av1::FrameHeader header;
    };
    struct Picture {
        Slot slot;
        ByteList tiles;  // with their lengths
    };

    void StartStream(const av1::SequenceHeader& sequence);
    void Release();
    /// A slot whose surface the stream doesn't know any more.
    std::optional<uint32_t> FindFreeSlot(ByteView record) const;
    bool FindReferences(ByteView record, av1::FrameHeader& header) const;
    /// Puts it into a slot, or into none.
    bool Run(Picture& picture, std::optional<uint32_t> slot);

    Dav1dContext* decoder_ = nullptr;
    std::unique_ptr<Dav1dPicture> output_;
    av1::SequenceHeader sequence_;
    std::array<Slot, av1::kSlots> slots_;
    std::optional<Picture> waiting_;  // for a slot
    std::optional<Av1Grain> grain_;
};

}  // namespace sim
