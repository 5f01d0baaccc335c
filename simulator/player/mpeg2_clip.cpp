/*
 * Turns a stream into a list of pictures with surfaces and references, in two passes. Read groups
 * the units into pictures, each with its own copy of the headers in force, and Plan then drops
 * those that can't be decoded and assigns surfaces to the rest. The constructor checks for an
 * empty list only after both, so it also throws if Plan dropped everything.
 */
#include "simulator/player/mpeg2_clip.h"

#include <algorithm>
#include <stdexcept>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

/// Whether the field is the second one of the frame that the last picture started.
bool CompletesFrame(const Mpeg2Clip::Picture& next, const Mpeg2Clip::Picture& last) {
    using enum mpeg2::Structure;
    const mpeg2::Structure structure = next.header.structure, before = last.header.structure;
    // The last condition separates frames: of the fields top, bottom, top, the third starts a new
    // frame because the second already completed one.
    return structure != Frame && before != Frame && structure != before && !last.isSecondField;
}

}  // namespace

Mpeg2Clip::Mpeg2Clip(ByteView stream) {
    Read(stream);
    Plan();
    if (pictures_.empty()) throw std::runtime_error("no MPEG-2 picture that could be read");
}

void Mpeg2Clip::Read(ByteView stream) {
    std::optional<mpeg2::Sequence> sequence;
    bool inPicture = false, isClosed = false;
    for (const ByteView unit : SplitMpegUnits(stream)) {
        if (mpeg2::IsSlice(unit)) {
            // DescribePicture reads the byte after the slice code, so shorter slices are dropped.
            if (inPicture && unit.size() > 1) pictures_.back().slices.push_back(unit);
            continue;
        }
        // Slices after any other unit belong to a picture without a header.
        if (inPicture && !pictures_.back().slices.empty()) inPicture = false;
        switch (mpeg2::CodeOf(unit)) {
            case mpeg2::kSequence:
                sequence = mpeg2::ReadSequence(unit);
                inPicture = false;
                break;
            case mpeg2::kGroup:
                isClosed = mpeg2::IsClosedGroup(unit);
                inPicture = false;
                break;
            case mpeg2::kExtension:
                if (inPicture) {
                    mpeg2::ReadExtension(unit, pictures_.back().header);
                    mpeg2::ReadExtension(unit, pictures_.back().sequence.matrices);
                    // Matrices sent with a picture stay in force for the next ones. A sequence
                    // exists here, since `inPicture` is only set with one.
                    sequence->matrices = pictures_.back().sequence.matrices;
                } else if (sequence) {
                    mpeg2::ReadExtension(unit, *sequence);
                }
                break;
            case mpeg2::kPicture:
                inPicture = sequence && sequence->isExtended;  // else it is MPEG-1, which isn't supported
                if (!inPicture) break;
                pictures_.push_back({});
                pictures_.back().sequence = *sequence;
                pictures_.back().header = mpeg2::ReadPicture(unit);
                pictures_.back().inClosedGroup = isClosed;
                break;
            default: break;
        }
    }
}

// `references` has one entry per frame, but `sound` one per picture. `frameOf` connects them, so
// that both fields of a frame find the same entry.
void Mpeg2Clip::Plan() {
    MpegFrames frames;
    std::vector<Picture> sound;
    std::vector<size_t> frameOf;
    std::vector<MpegFrames::References> references;
    for (Picture& picture : pictures_) {
        const mpeg2::PictureType type = picture.header.type;
        if (picture.slices.empty() || !picture.header.IsSound() || !picture.sequence.IsSound()) continue;
        const bool isBetween = type == mpeg2::PictureType::Bidirectional;
        picture.isSecondField = !sound.empty() && CompletesFrame(picture, sound.back());
        if (!picture.isSecondField) {
            const auto sizeOf = [](const Picture& of) {
                return std::pair(of.sequence.width, of.sequence.height);
            };
            // Frames of another size can't serve as references. This has to come before the
            // references are looked up.
            if (!sound.empty() && sizeOf(picture) != sizeOf(sound.back())) frames.Forget();
            MpegFrames::References needed = frames.ReferencesOf(isBetween);
            if (isBetween && picture.inClosedGroup && !needed.forward) needed.forward = needed.backward;
            // Skipping before both calls below keeps `references` and `frames` in step, as they
            // share their indices.
            if (type != mpeg2::PictureType::Intra && !needed.forward) continue;
            references.push_back(needed);
            frames.Add(isBetween);
        }
        // A second field adds no frame, so it gets the index of the first: two fields and then a
        // whole frame give 0, 0, 1.
        frameOf.push_back(references.size() - 1);
        sound.push_back(std::move(picture));
    }
    pictures_ = std::move(sound);

    const std::vector<PlannedPicture> places = frames.Plan();
    for (size_t i = 0; i < pictures_.size(); ++i) {
        Picture& picture = pictures_[i];
        static_cast<PlannedPicture&>(picture) = places[frameOf[i]];
        // Intra pictures also got references above, which must not be passed on. The type is
        // checked per picture, as the fields of a frame can differ in it.
        if (picture.header.type == mpeg2::PictureType::Intra) continue;
        const auto& [forward, backward] = references[frameOf[i]];
        if (forward) picture.forward = places[*forward].surface;
        if (backward) picture.backward = places[*backward].surface;
    }
}

}  // namespace sim
