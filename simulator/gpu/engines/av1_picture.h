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

/// Decodes the pictures of an AV1 stream with dav1d. Real engines get only tiles, and all headers as fields
/// of a message. So headers are written anew from the message here, and a wrong field corrupts the picture,
/// as on a real GPU.
class Av1Picture {
public:
    Av1Picture();
    ~Av1Picture();
    Av1Picture(const Av1Picture&) = delete;
    Av1Picture& operator=(const Av1Picture&) = delete;

    /// Returns nothing if the picture can't be decoded, or if it needs a reference that was never decoded.
    /// `tables` is the driver's buffer for film grain. The planes are valid until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView tables,
                                        Complaints& complaints);

private:
    static constexpr uint32_t kNoSurface = 0x7F;

    /// A slot of the decoder's reference memory. Its slots are assigned independently of the stream's.
    struct Slot {
        uint32_t surface = kNoSurface;
        av1::FrameHeader header;
    };
    struct Picture {
        Slot slot;
        ByteList tiles;  // data of the tiles, each with its length
    };

    void StartStream(const av1::SequenceHeader& sequence);
    void Release();
    /// Finds a slot whose picture the stream no longer references.
    std::optional<uint32_t> FindFreeSlot(ByteView record) const;
    bool FindReferences(ByteView record, av1::FrameHeader& header) const;
    /// Decodes the picture, and stores it in `slot` if there is one.
    bool Run(Picture& picture, std::optional<uint32_t> slot);

    Dav1dContext* decoder_ = nullptr;
    std::unique_ptr<Dav1dPicture> output_;
    av1::SequenceHeader sequence_;
    std::array<Slot, av1::kSlots> slots_;
    std::optional<Picture> waiting_;  // found no free slot; decoded again into one if it is still referenced
    std::optional<Av1Grain> grain_;
};

}  // namespace sim
