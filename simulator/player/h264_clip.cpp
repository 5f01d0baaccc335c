/*
 * Turns an H.264 stream into a list of pictures in decoding order, with order counts, references
 * and surfaces. The constructor hands parameter sets to the parser and slices to Take, which calls
 * Begin when a slice opens a new picture. Begin first lets Mark enter the previous picture into
 * the DPB, then collects the new one's references and derives its order. Surfaces are planned once
 * all units are read, by frame, so both fields of a frame share one.
 */
#include "simulator/player/h264_clip.h"

#include <algorithm>
#include <numeric>
#include <stdexcept>
#include <utility>

#include "simulator/bitstream/nal_units.h"
#include "simulator/player/slice_buffers.h"

namespace sim {
namespace {

/// Whether a slice belongs to another picture than the one before.
bool StartsPicture(const H264Clip::Picture& next, const H264Clip::Picture& last) {
    const h264::SliceHeader &slice = next.firstSlice, &before = last.firstSlice;
    // A first macroblock of 0 is enough by itself. The other comparisons find a new picture whose
    // first slice is missing.
    return slice.firstMb == 0 || slice.frameNum != before.frameNum || slice.field != before.field ||
           slice.bottomField != before.bottomField || next.idr != last.idr || slice.idrId != before.idrId ||
           next.reference != last.reference || slice.orderCountLsb != before.orderCountLsb ||
           slice.deltaOrder != before.deltaOrder;
}

/// Whether the picture is the second field of the frame that the last one started.
bool CompletesFrame(const H264Clip::Picture& next, const H264Clip::Picture& last) {
    const h264::SliceHeader &slice = next.firstSlice, &before = last.firstSlice;
    // The last picture must not be a second field itself, or a third field would join the same
    // frame.
    return slice.field && before.field && !last.isSecondField && slice.bottomField != before.bottomField &&
           slice.frameNum == before.frameNum && !next.idr;
}

/// Order counts of damaged streams may overflow.
int32_t Wrap(int64_t count) { return static_cast<int32_t>(count); }

// Bit 0 stands for the top field and bit 1 for the bottom field; a frame has both.
uint32_t FieldsOf(const h264::SliceHeader& slice) { return !slice.field ? 3 : slice.bottomField ? 2 : 1; }

}  // namespace

H264Clip::H264Clip(ByteView stream) {
    h264::ParameterSets sets;
    for (ByteView unit : SplitUnits(stream)) {
        const h264::UnitHeader header(unit[0]);
        if (header.type == h264::UnitType::Messages) isEntry_ |= HasRecoveryPoint(unit.subspan(1));
        if (header.IsSlice()) {
            Take(unit, sets);
        } else {
            isBehindSets_ |= sets.Take(unit);
        }
    }
    if (pictures_.empty()) throw std::runtime_error("no H.264 picture that could be read");
    const std::vector<PlannedPicture> places = PlanSurfaces(times_);
    for (size_t i = 0; i < pictures_.size(); ++i) {
        // The cast assigns only the planned part and leaves the rest of the picture alone.
        static_cast<PlannedPicture&>(pictures_[i]) = places[frameOf_[i]];
    }
}

void H264Clip::Take(ByteView unit, const h264::ParameterSets& sets) {
    // Only pictures since the last IDR picture are compared. A slice dropped here leaves
    // isBehindSets_ as it was.
    if (CameBefore<Picture>(unit, std::span(pictures_).subspan(periodStart_), isBehindSets_)) return;
    isBehindSets_ = false;
    const h264::UnitHeader header(unit[0]);
    const h264::PictureSet* set = sets.FindPicture(h264::ReadPictureSetId(unit));
    const h264::SequenceSet* sequence = set ? sets.FindSequence(set->sequence) : nullptr;
    const auto slice = sequence ? h264::ReadSliceHeader(unit, *sequence, *set) : std::nullopt;
    // Skips slices whose parameter sets are unknown or whose header can't be read, and redundant
    // copies.
    if (!slice || slice->redundantCount != 0) return;
    Picture picture;
    picture.firstSlice = *slice;
    picture.idr = header.type == h264::UnitType::IdrSlice;
    picture.reference = header.referenceIdc != 0;
    if (!last_ || StartsPicture(picture, *last_)) {
        picture.sequence = *sequence;
        picture.set = *set;
        // Kept even if the picture is left out, so that its remaining slices are recognised as
        // belonging to it. The copy has to precede the move below.
        last_ = picture;
        isLeftOut_ = !Begin(std::move(picture));
    }
    if (isLeftOut_) return;
    // Starts as true and stays so only while each slice is intra.
    pictures_.back().intra &= slice->IsIntra();
    pictures_.back().slices.push_back(unit);
}

bool H264Clip::Begin(Picture picture) {
    // A recovery point counts for one picture, even if that one is then left out.
    const bool isEntry = std::exchange(isEntry_, false);
    // isLeftOut_ still describes the previous picture here. If that was left out, pictures_.back()
    // is an older one, which was marked before.
    if (!pictures_.empty() && !isLeftOut_) {
        Mark();
        picture.isSecondField = CompletesFrame(picture, pictures_.back());
    }
    if (picture.idr) {
        memory_.Clear();
        // Order counts start again at an IDR picture, so a new period keeps its frames apart from
        // earlier ones.
        ++period_;
        periodStart_ = pictures_.size();
    }
    // Taken after Mark and Clear: a second field can refer to the first, and an IDR picture has no
    // references.
    picture.references = memory_.References();
    CountOrder(picture);
    if (!CanStartWith(picture, isEntry)) return false;
    if (!picture.isSecondField) {
        const auto& [top, bottom] = picture.orderCount;
        const int32_t order = !picture.firstSlice.field        ? std::min(top, bottom)
                              : picture.firstSlice.bottomField ? bottom
                                                               : top;
        // Only a first field or a whole frame adds an entry. Its last use is at first its own
        // index.
        times_.push_back({period_, order, times_.size()});
    }
    for (const Reference& reference : picture.references) {
        // All references in the DPB must keep their surfaces at least until this frame.
        times_[frameOf_[reference.picture]].lastUse = times_.size() - 1;
    }
    frameOf_.push_back(times_.size() - 1);
    pictures_.push_back(std::move(picture));
    return true;
}

bool H264Clip::CanStartWith(const Picture& picture, bool isEntry) {
    // Index 0 serves frames as well as top fields.
    const int32_t order = picture.orderCount[picture.firstSlice.bottomField];
    if (picture.idr) {
        start_ = INT32_MIN;
    } else if (picture.references.empty()) {
        // Without references, decoding can start only at an intra picture or at a recovery point.
        if (!picture.firstSlice.IsIntra() && !isEntry) return false;
        // Later pictures that precede this one in order are left out: after a start at 8, one with
        // count 4 is dropped.
        start_ = order;
    }
    return order >= start_;
}

void H264Clip::CountOrder(Picture& picture) {
    const h264::SliceHeader& slice = picture.firstSlice;
    const h264::SequenceSet& sequence = picture.sequence;
    if (picture.idr) frameNumOffset_ = lastFrameNum_ = 0, orderHigh_ = orderLow_ = 0;
    std::array<int32_t, 2> counts{};
    if (sequence.orderCountType == 0) {
        const int32_t range = 16 << sequence.log2MaxOrderCountLsbMinus4;
        const auto low = static_cast<int32_t>(slice.orderCountLsb);
        int32_t high = orderHigh_;
        // The low part has wrapped around: with a range of 16, a step from 14 to 2 adds 16, so the
        // count is 18. The next line handles a step back across the same border.
        if (low < orderLow_ && orderLow_ - low >= range / 2) high += range;
        if (low > orderLow_ && low - orderLow_ > range / 2) high -= range;
        counts = {high + low, Wrap(int64_t{high} + low + slice.deltaOrderBottom)};
        // Only reference pictures become the base for the next one.
        if (picture.reference) orderHigh_ = high, orderLow_ = low;
    } else {
        // A smaller frame number means that it has wrapped around.
        if (lastFrameNum_ > slice.frameNum) frameNumOffset_ += 16u << sequence.log2MaxFrameNumMinus4;
        uint32_t number = frameNumOffset_ + slice.frameNum;
        if (sequence.orderCountType == 2) {
            // Order follows decoding: number 3 gives 6 for a reference picture and 5 for another.
            counts.fill(static_cast<int32_t>(2 * number) - !picture.reference);
        } else {
            const std::vector<int32_t>& cycle = sequence.orderCycle;
            // Other pictures count from the frame before them. An empty cycle sets the number to
            // 0, which avoids the division by its size.
            if (cycle.empty() || (!picture.reference && number > 0)) number = cycle.empty() ? 0 : number - 1;
            int64_t count = picture.reference ? 0 : sequence.orderOfNonReference;
            if (number > 0) {
                const auto rounds = static_cast<int64_t>((number - 1) / cycle.size());
                const auto rest = static_cast<ptrdiff_t>((number - 1) % cycle.size());
                // Whole cycles plus the begun one: for a cycle of 2 and 4, number 5 gives 2 * 6 +
                // 2 = 14.
                count += rounds * std::accumulate(cycle.begin(), cycle.end(), int64_t{});
                count = std::accumulate(cycle.begin(), cycle.begin() + rest + 1, count);
            }
            count += slice.deltaOrder[0];
            counts = {Wrap(count), Wrap(count + sequence.orderOfBottomField + slice.deltaOrder[1])};
        }
    }
    lastFrameNum_ = slice.frameNum;
    if (picture.isSecondField) {
        picture.orderCount = pictures_.back().orderCount;
        // The first field's count is kept, and only this field's own is replaced.
        picture.orderCount[slice.bottomField] = counts[slice.bottomField];
    } else {
        picture.orderCount = counts;
    }
}

/// Updates the DPB when all slices of the last picture were read.
void H264Clip::Mark() {
    const Picture& picture = pictures_.back();
    if (!picture.reference) return;
    const size_t index = pictures_.size() - 1;
    const h264::SliceHeader& slice = picture.firstSlice;
    const auto forgetsAll = [](const h264::MarkingCommand& command) {
        return command.operation == h264::MarkingCommand::kForgetAll;
    };
    // A copy, since the picture keeps its original counts while the DPB gets the adjusted ones.
    auto orderCount = picture.orderCount;
    if (std::ranges::any_of(slice.marking, forgetsAll)) {
        // After memory_management_control_operation 5, order counts start again from this picture.
        lastFrameNum_ = frameNumOffset_ = 0;
        orderHigh_ = 0;
        // Counts of 20 and 21 become 0 and 1.
        const int32_t first = slice.field ? orderCount[slice.bottomField] : std::ranges::min(orderCount);
        for (int32_t& count : orderCount) count = Wrap(int64_t{count} - first);
        orderLow_ = slice.bottomField ? 0 : orderCount[0];
        // The frame moves to the start of a new period but keeps its last use.
        times_.back() = {++period_, 0, times_.back().lastUse};
    }
    // A second field is entered under the index of the first, so both belong to one frame in the
    // DPB.
    memory_.Take({index - picture.isSecondField, picture.idr, FieldsOf(slice), orderCount}, slice,
                 picture.sequence);
}

}  // namespace sim
