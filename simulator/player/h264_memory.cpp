/*
 * Keeps the list of H.264 reference frames current while pictures are decoded. Take handles one
 * finished picture: it empties the list for an IDR picture, passes the slice's marking commands to
 * Apply in stream order, and then merges the picture into its frame's entry or appends a new one.
 * Both methods work on references_, so a command sees what the commands before it left there.
 * PictureName and Unwrap bring coded numbers into one signed scale where they can be compared
 * across a wrap of frame_num.
 */
#include "simulator/player/h264_memory.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint32_t kBothFields = 3;

/// A picture number of a marking command. In fields, its lowest bit says whether the field has the current
/// one's parity.
struct PictureName {
    // Negative for a short-term frame from before the wrap, which is what Unwrap returns for it
    // too.
    int32_t frame;
    uint32_t fields;

    PictureName(int32_t number, const h264::SliceHeader& slice)
        : frame(slice.field ? number >> 1 : number), fields(kBothFields) {
        // An odd number means the parity of the current field. In a bottom field, 9 names frame 4
        // and its bottom field (2), while 8 names the top field (1) of the same frame. In a top
        // field the two are swapped.
        if (slice.field) fields = ((number & 1) != 0) == slice.bottomField ? 2 : 1;
    }
};

/// FrameNumWrap: frame_num from before the last wrap is negative.
int32_t Unwrap(uint32_t frameNum, uint32_t current, uint32_t maxFrameNum) {
    // With maxFrameNum 16 and current 2, frame 14 becomes -2 and so sorts before frames 0 to 2. A
    // number equal to current isn't wrapped.
    return static_cast<int32_t>(frameNum) - static_cast<int32_t>(frameNum > current ? maxFrameNum : 0);
}

}  // namespace

void H264Memory::Take(const Newcomer& picture, const h264::SliceHeader& slice,
                      const h264::SequenceSet& sequence) {
    if (picture.idr) references_.clear();
    const uint32_t maxFrameNum = 16u << sequence.log2MaxFrameNumMinus4;
    // A long-term IDR picture starts with long-term index 0. The last member keeps frame_num even
    // then, because later commands still look frames up by it.
    Reference self{picture.frame,  slice.longTermIdr,   slice.longTermIdr ? 0 : slice.frameNum,
                   picture.fields, picture.orderCounts, slice.frameNum};
    // The current picture isn't in the list yet, or just its first field is, so what a command
    // does to it is collected in self while Apply changes the other entries.
    for (const h264::MarkingCommand& command : slice.marking) {
        Apply(command, picture, slice, maxFrameNum);
        if (command.operation == h264::MarkingCommand::kKeepCurrent) {
            self.longTerm = true;
            self.frameNum = command.first;
        }
        // Later pictures then count from frame number 0, as if this picture had followed an IDR
        // picture.
        if (command.operation == h264::MarkingCommand::kForgetAll) self.frameNum = self.codedFrameNum = 0;
    }
    // The second field of a frame joins the entry of the first: fields 1 and 2 give 3. The early
    // return keeps it from pushing out another frame. If a command has just removed that entry,
    // the field is appended as a new one below.
    const auto first = std::ranges::find(references_, picture.frame, &Reference::picture);
    if (first != references_.end()) {
        first->fields |= self.fields;
        first->orderCounts = self.orderCounts;
        first->longTerm = self.longTerm;
        first->frameNum = self.frameNum;
        return;
    }
    // Sliding window: remove the oldest short-term reference.
    while (references_.size() >= std::max(sequence.referenceFrames, 1u)) {
        references_.erase(std::ranges::min_element(references_, {}, [&](const Reference& reference) {
            return reference.longTerm ? INT32_MAX : Unwrap(reference.frameNum, slice.frameNum, maxFrameNum);
        }));
    }
    references_.push_back(self);
}

void H264Memory::Apply(const h264::MarkingCommand& command, const Newcomer& picture,
                       const h264::SliceHeader& slice, uint32_t maxFrameNum) {
    using enum h264::MarkingCommand::Operation;
    // Clears the named fields and drops an entry once none remains. Forgetting the top field of a
    // complete frame leaves 3 & ~1 = 2, so the bottom field stays usable.
    const auto forget = [this](bool longTerm, const PictureName& name, auto numberOf) {
        for (Reference& reference : references_) {
            if (reference.longTerm == longTerm && numberOf(reference) == name.frame) {
                reference.fields &= ~name.fields;
            }
        }
        std::erase_if(references_, [](const Reference& reference) { return reference.fields == 0; });
    };
    const auto forgetLongTerm = [this](auto condition) {
        std::erase_if(references_, [&](const Reference& r) { return r.longTerm && condition(r); });
    };
    // Compares by codedFrameNum, since frameNum holds an index once an entry is long-term.
    const auto number = [&](const Reference& reference) {
        return Unwrap(reference.codedFrameNum, slice.frameNum, maxFrameNum);
    };
    // Fields count in half steps. With frame_num 5 and command.first 0, a field gets 11 - 0 - 1 =
    // 10: frame 5, opposite parity, which is the first field of the same frame. A frame gets 5 - 0
    // - 1 = 4. The unsigned subtraction may wrap below zero; the cast turns that into the negative
    // number that Unwrap yields.
    const uint32_t current = slice.field ? 2 * slice.frameNum + 1 : slice.frameNum;
    const PictureName shortTerm(static_cast<int32_t>(current - command.first - 1), slice);
    switch (command.operation) {
        case kForget: forget(false, shortTerm, number); break;
        case kForgetLongTerm:
            forget(true, PictureName(static_cast<int32_t>(command.first), slice),
                   [](const Reference& reference) { return static_cast<int32_t>(reference.frameNum); });
            break;
        case kKeep: {
            // The second field of a frame gets the long-term index of the first one, so prefer the frame that
            // already has it: another reference may have the same number.
            const auto find = [&](bool longTerm) {
                return std::ranges::find_if(references_, [&](const Reference& reference) {
                    return reference.longTerm == longTerm && number(reference) == shortTerm.frame &&
                           (!longTerm || reference.frameNum == command.second);
                });
            };
            auto named = find(false);
            if (named == references_.end()) named = find(true);
            // Remembers the frame by its picture index, which the removal below compares to spare
            // it. SIZE_MAX matches no entry, so the long-term index is freed even if the named
            // picture is gone.
            const size_t kept = named == references_.end() ? SIZE_MAX : named->picture;
            if (kept != SIZE_MAX) {
                named->longTerm = true;
                named->frameNum = command.second;
            }
            forgetLongTerm(
                [&](const Reference& r) { return r.frameNum == command.second && r.picture != kept; });
            break;
        }
        // With command.first 2, indices 0 and 1 stay; with 0, no long-term entry does.
        case kForgetLongTermFrom:
            forgetLongTerm([&](const Reference& r) { return r.frameNum >= command.first; });
            break;
        case kForgetAll: references_.clear(); break;
        // Frees the index for the current picture. Its own frame is exempt, because the first
        // field may already hold this index and the second one must still find the entry.
        case kKeepCurrent:
            forgetLongTerm([&](const Reference& r) {
                return r.frameNum == command.first && r.picture != picture.frame;
            });
            break;
        default: break;
    }
}

}  // namespace sim
