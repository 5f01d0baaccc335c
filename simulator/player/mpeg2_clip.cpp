#include "simulator/player/mpeg2_clip.h"

#include "simulator/bitstream/nal_units.h"

namespace sim {

Mpeg2Clip::Mpeg2Clip(ByteView stream) {
    Read(stream);
    Plan();
}

void Mpeg2Clip::Read(ByteView stream) {
    mpeg2::Sequence sequence;
    uint32_t period = 0;
    bool inPicture = false;
    for (const ByteView unit : SplitMpegUnits(stream)) {
        if (mpeg2::IsSlice(unit)) {
            pictures_.at(pictures_.size() - 1).slices.push_back(unit);
            continue;
        }
        switch (mpeg2::CodeOf(unit)) {
            case mpeg2::kSequence:
                sequence = mpeg2::ReadSequence(unit);
                inPicture = false;
                break;
            case mpeg2::kGroup:
                ++period;
                inPicture = false;
                break;
            case mpeg2::kExtension:
                if (inPicture) {
                    mpeg2::ReadExtension(unit, pictures_.back().header);
                } else {
                    mpeg2::ReadExtension(unit, sequence);
                }
                break;
            case mpeg2::kPicture: {
                Picture& picture = pictures_.emplace_back();
                picture.sequence = sequence;
                picture.header = mpeg2::ReadPicture(unit);
                periods_.push_back(period);
                inPicture = true;
                break;
            }
            default:
                break;
        }
    }
}

void Mpeg2Clip::Plan() {
    std::vector<PictureTimes> frames;
    std::vector<size_t> frameOf;
    std::vector<std::optional<size_t>> forward, backward;  // frames that each frame refers to
    std::optional<size_t> older, newer;
    const Picture* firstField = nullptr;
    for (Picture& picture : pictures_) {
        const bool isField = picture.header.structure != mpeg2::Structure::Frame;
        picture.isSecondField = isField && firstField != nullptr;
        firstField = isField && !picture.isSecondField ? &picture : nullptr;
        if (!picture.isSecondField) {
            const size_t frame = frames.size();
            const size_t index = frameOf.size();
            frames.push_back(
                {periods_[index], static_cast<int32_t>(picture.header.temporalReference), frame});
            const bool isBetween = picture.header.type == mpeg2::PictureType::Bidirectional;
            forward.push_back(isBetween ? older : newer);
            backward.push_back(isBetween ? newer : std::nullopt);
            for (const auto& reference : {forward.back(), backward.back()}) {
                if (reference) frames[*reference].lastUse = frame;
            }
            if (!isBetween) {
                older = newer;
                newer = frame;
            }
        }
        frameOf.push_back(frames.size() - 1);
    }

    const std::vector<PlannedPicture> places = PlanSurfaces(frames);
    for (size_t i = 0; i < pictures_.size(); ++i) {
        Picture& picture = pictures_[i];
        static_cast<PlannedPicture&>(picture) = places[frameOf[i]];
        if (picture.header.type == mpeg2::PictureType::Intra) continue;
        if (const auto frame = forward[frameOf[i]]) picture.forward = places[*frame].surface;
        if (const auto frame = backward[frameOf[i]]) picture.backward = places[*frame].surface;
    }
}

}  // namespace sim
