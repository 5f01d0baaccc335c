#include "simulator/player/mpeg4_clip.h"

#include <stdexcept>
#include <utility>

#include "simulator/bitstream/nal_units.h"

namespace sim {

/// Output times of the last two reference pictures, in ticks, and the second from which the next times count.
struct Mpeg4Clip::Clock {
    int64_t older = 0, newer = 0;
    int64_t second = 0, lastSecond = 0;

    int64_t TimeOf(const mpeg4::Picture& picture, const mpeg4::Layer& layer) {
        int64_t start = lastSecond;
        if (picture.type != mpeg4::PictureType::Bidirectional) {
            lastSecond = second;
            start = second;
            second += picture.seconds;
        }
        return (start + picture.seconds) * layer.timeResolution + picture.ticks;
    }
};

Mpeg4Clip::Mpeg4Clip(ByteView stream) {
    std::optional<mpeg4::Layer> layer;
    Clock clock;
    for (const ByteView unit : SplitMpegUnits(stream)) {
        const auto code = std::to_integer<uint8_t>(unit[0]);
        if (code >= mpeg4::kLayer && code <= mpeg4::kLastLayer) {
            if (auto next = mpeg4::ReadLayer(unit)) layer = std::move(next);
        }
        if (code == mpeg4::kGroup) clock.second = clock.lastSecond = mpeg4::ReadGroup(unit);
        if (code == mpeg4::kPicture && layer) Take(unit, *layer, clock);
    }
    if (pictures_.empty()) throw std::runtime_error("no MPEG-4 picture that could be read");

    const std::vector<PlannedPicture> places = frames_.Plan();
    for (size_t i = 0; i < pictures_.size(); ++i) {
        static_cast<PlannedPicture&>(pictures_[i]) = places[i];
        const auto& [forward, backward] = references_[i];
        if (forward) pictures_[i].forward = places[*forward].surface;
        if (backward) pictures_[i].backward = places[*backward].surface;
    }
}

void Mpeg4Clip::Take(ByteView unit, const mpeg4::Layer& layer, Clock& clock) {
    using enum mpeg4::PictureType;
    Picture picture{{}, layer, mpeg4::ReadPicture(unit, layer), unit, {}, {}};
    const bool isBetween = picture.header.type == Bidirectional;
    const int64_t time = clock.TimeOf(picture.header, layer);
    if (!picture.header.coded) {
        // A picture that isn't coded repeats the last one, unless it has the same time: then it only follows
        // a B picture that was stored together with its reference.
        if (!isBetween && time > clock.newer) frames_.Repeat();
        return;
    }
    if (picture.header.type == Sprite) return;  // sprites aren't supported
    MpegFrames::References references = frames_.ReferencesOf(isBetween);
    if (picture.header.type == Intra) references = {};
    if (isBetween) {
        // Without both references, the picture is left out.
        if (!references.forward || time <= clock.older || time >= clock.newer) return;
        picture.distance = static_cast<uint32_t>(time - clock.older);
        picture.referenceDistance = static_cast<uint32_t>(clock.newer - clock.older);
    } else {
        if (picture.header.type == Predicted && !references.forward) return;
        clock.older = clock.newer;
        clock.newer = time;
    }
    frames_.Add(isBetween);
    references_.push_back(references);
    pictures_.push_back(picture);
}

}  // namespace sim
