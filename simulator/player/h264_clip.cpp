#include "simulator/player/h264_clip.h"

#include <algorithm>
#include <stdexcept>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

constexpr uint32_t kForgetAll = 5;

uint32_t MaxFrameNum(const h264::SequenceSet& sequence) { return 16u << sequence.log2MaxFrameNumMinus4; }

/// Short-term pictures from before frame_num wrapped count as negative.
int32_t PictureNumber(const H264Clip::Reference& reference, const H264Clip::Picture& current) {
    const auto number = static_cast<int32_t>(reference.frameNum);
    return reference.frameNum > current.firstSlice.frameNum
               ? number - static_cast<int32_t>(MaxFrameNum(current.sequence))
               : number;
}

}  // namespace

H264Clip::H264Clip(ByteView stream) {
    h264::ParameterSets sets;
    for (ByteView unit : SplitUnits(stream)) {
        const h264::UnitHeader header(unit[0]);
        if (!header.IsSlice()) {
            sets.Take(unit);
            continue;
        }
        const bool first = std::to_integer<uint32_t>(unit[1]) & 0x80;  // macroblock 0
        if (first) {
            if (!pictures_.empty()) Mark(pictures_.back());
            Begin(unit, sets);
        }
        if (pictures_.empty()) throw std::runtime_error("the clip starts inside a picture");
        Picture& picture = pictures_.back();
        const auto slice = h264::ReadSliceHeader(unit, picture.sequence, picture.set);
        if (!slice) throw std::runtime_error("damaged slice");
        picture.intra &= slice->IsIntra();
        picture.slices.push_back(unit);
    }
    const std::vector<PlannedPicture> places = PlanSurfaces(times_);
    for (size_t i = 0; i < pictures_.size(); ++i) static_cast<PlannedPicture&>(pictures_[i]) = places[i];
}

void H264Clip::Begin(ByteView unit, const h264::ParameterSets& sets) {
    const h264::UnitHeader header(unit[0]);
    const h264::PictureSet* set = sets.FindPicture(h264::ReadPictureSetId(unit));
    const h264::SequenceSet* sequence = set ? sets.FindSequence(set->sequence) : nullptr;
    if (!sequence) throw std::runtime_error("slice without parameter sets");
    Picture picture;
    picture.sequence = *sequence;
    picture.set = *set;
    picture.firstSlice = h264::ReadSliceHeader(unit, *sequence, *set).value_or(h264::SliceHeader{});
    if (picture.firstSlice.field) throw std::runtime_error("single fields are not read");
    picture.idr = header.type == h264::UnitType::IdrSlice;
    picture.reference = header.referenceIdc != 0;
    if (picture.idr) {
        memory_.clear();
        ++period_;
    }
    picture.references = memory_;
    for (const Reference& reference : memory_) times_[reference.picture].lastUse = pictures_.size();
    CountOrder(picture, header);
    times_.push_back({period_, std::min(picture.orderCount[0], picture.orderCount[1]), pictures_.size()});
    pictures_.push_back(std::move(picture));
}

void H264Clip::CountOrder(Picture& picture, h264::UnitHeader unit) {
    const h264::SliceHeader& slice = picture.firstSlice;
    if (picture.idr) frameNumOffset_ = 0, orderHigh_ = 0, orderLow_ = 0;
    if (picture.sequence.orderCountType == 0) {
        const int32_t range = 16 << picture.sequence.log2MaxOrderCountLsbMinus4;
        const auto low = static_cast<int32_t>(slice.orderCountLsb);
        int32_t high = orderHigh_;
        if (low < orderLow_ && orderLow_ - low >= range / 2) high += range;
        if (low > orderLow_ && low - orderLow_ > range / 2) high -= range;
        picture.orderCount = {high + low, high + low + slice.deltaOrderBottom};
        if (unit.referenceIdc != 0) orderHigh_ = high, orderLow_ = low;
    } else {
        if (!picture.idr && lastFrameNum_ > slice.frameNum) frameNumOffset_ += MaxFrameNum(picture.sequence);
        const auto count = static_cast<int32_t>(2 * (frameNumOffset_ + slice.frameNum));
        picture.orderCount.fill(unit.referenceIdc == 0 ? count - 1 : count);
    }
    lastFrameNum_ = slice.frameNum;
}

/// Runs when all slices of the picture were read.
void H264Clip::Mark(const Picture& picture) {
    if (!picture.reference) return;
    const h264::SliceHeader& slice = picture.firstSlice;
    Reference self{pictures_.size() - 1, slice.longTermIdr, slice.longTermIdr ? 0 : slice.frameNum};
    if (!picture.idr && slice.marking.empty() &&
        memory_.size() >= std::max(picture.sequence.referenceFrames, 1u)) {
        const auto oldest = std::ranges::min_element(memory_, {}, [&](const Reference& r) {
            return r.longTerm ? INT32_MAX : PictureNumber(r, picture);
        });
        memory_.erase(oldest);
    }
    for (const h264::MarkingCommand& command : slice.marking) {
        Apply(command, picture);
        if (command.operation == 6) self.longTerm = true, self.frameNum = command.first;
        if (command.operation == kForgetAll) {
            self.frameNum = 0;
            lastFrameNum_ = frameNumOffset_ = 0;
            orderHigh_ = 0;
            orderLow_ = picture.orderCount[0] - std::min(picture.orderCount[0], picture.orderCount[1]);
        }
    }
    memory_.push_back(self);
}

void H264Clip::Apply(const h264::MarkingCommand& command, const Picture& picture) {
    const auto forgetLongTerm = [this](auto condition) {
        std::erase_if(memory_, [&](const Reference& r) { return r.longTerm && condition(r.frameNum); });
    };
    const auto number =
        static_cast<int32_t>(picture.firstSlice.frameNum) - static_cast<int32_t>(command.first) - 1;
    const auto isNamed = [&](const Reference& r) {
        return !r.longTerm && PictureNumber(r, picture) == number;
    };
    switch (command.operation) {
        case 1:
            std::erase_if(memory_, isNamed);
            break;
        case 2:
            forgetLongTerm([&](uint32_t index) { return index == command.first; });
            break;
        case 3: {
            forgetLongTerm([&](uint32_t index) { return index == command.second; });
            const auto named = std::ranges::find_if(memory_, isNamed);
            if (named != memory_.end()) named->longTerm = true, named->frameNum = command.second;
            break;
        }
        case 4:
            forgetLongTerm([&](uint32_t index) { return index >= command.first; });
            break;
        case kForgetAll:
            memory_.clear();
            ++period_;
            break;
        case 6:
            forgetLongTerm([&](uint32_t index) { return index == command.first; });
            break;
        default:
            throw std::runtime_error("unknown marking command");
    }
}

}  // namespace sim
