#include "simulator/player/mpeg4_clip.h"

#include <stdexcept>

#include "simulator/bitstream/nal_units.h"

namespace sim {

Mpeg4Clip::Mpeg4Clip(ByteView stream) {
    std::optional<mpeg4::Layer> layer;
    std::vector<PictureTimes> times;
    std::vector<std::pair<std::optional<size_t>, std::optional<size_t>>> references;
    std::optional<size_t> older, newer;  // the last two pictures that others may refer to
    uint32_t seconds = 0, lastSeconds = 0;
    for (const ByteView unit : SplitMpegUnits(stream)) {
        const auto code = std::to_integer<uint8_t>(unit[0]);
        if (code == mpeg4::kLayer) layer = mpeg4::ReadLayer(unit);
        if (code != mpeg4::kPicture) continue;
        if (!layer) throw std::runtime_error("a layer with tools that no clip should have");
        Picture& picture = pictures_.emplace_back();
        picture.layer = *layer;
        picture.header = mpeg4::ReadPicture(unit, *layer);
        picture.data = unit;
        const size_t index = times.size();
        const bool isBetween = picture.header.type == mpeg4::PictureType::Bidirectional;
        if (!isBetween) {
            lastSeconds = seconds;
            seconds += picture.header.seconds;
        }
        const uint32_t second = isBetween ? lastSeconds + picture.header.seconds : seconds;
        const auto time = static_cast<int32_t>(second * layer->timeResolution + picture.header.ticks);
        times.push_back({0, time, index});
        references.emplace_back(isBetween ? older : newer, isBetween ? newer : std::nullopt);
        if (picture.header.type == mpeg4::PictureType::Intra) references.back() = {};
        for (const auto& reference : {references.back().first, references.back().second}) {
            if (reference) times[*reference].lastUse = index;
        }
        if (isBetween) {
            picture.distance = static_cast<uint32_t>(time - times[*older].orderCount);
            picture.referenceDistance =
                static_cast<uint32_t>(times[*newer].orderCount - times[*older].orderCount);
        } else {
            older = newer;
            newer = index;
        }
    }

    const std::vector<PlannedPicture> places = PlanSurfaces(times);
    for (size_t i = 0; i < pictures_.size(); ++i) {
        static_cast<PlannedPicture&>(pictures_[i]) = places[i];
        const auto& [forward, backward] = references[i];
        if (forward) pictures_[i].forward = places[*forward].surface;
        if (backward) pictures_[i].backward = places[*backward].surface;
    }
}

}  // namespace sim
