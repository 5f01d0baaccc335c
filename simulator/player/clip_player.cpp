/*
 * Plays a clip with two positions: `next_` runs through the pictures in decoding order, and
 * `shown_` through the output order behind it. Surfaces are created when a picture first needs
 * them and are reused by later pictures with the same surface index.
 */
#include "simulator/player/clip_player.h"

#include <algorithm>

namespace sim {
namespace {

/// The width or height for which the decoder is created.
uint32_t SizeOf(const Clip& clip, uint32_t Clip::Picture::*side) {
    // The clip needs at least one picture. Width and height are looked up separately: 640x360 and
    // 360x640 give a decoder of 640x640.
    return clip.stream.mayGrow ? std::ranges::max(clip.pictures, {}, side).*side : clip.pictures[0].*side;
}

}  // namespace

ClipPlayer::ClipPlayer(std::unique_ptr<VideoPath> path, const Clip& clip)
    : clip_(clip),
      decoder_(std::move(path), clip.stream, SizeOf(clip, &Clip::Picture::width),
               SizeOf(clip, &Clip::Picture::height)) {}

ClipPlayer::~ClipPlayer() {
    // Runs while `decoder_` still exists, since its device must destroy the surfaces. Entries
    // without a resource were never used.
    for (const Target& target : targets_) {
        if (target.surface.resource != 0) decoder_.Device().DestroySurface(target.surface);
    }
}

std::vector<Frame> ClipPlayer::Play() {
    std::vector<Frame> frames;
    while (HasNext() && DecodeNext() == 0) {
        // Pictures are read after each call, before a later one can overwrite their surface.
        for (Frame& frame : Show()) frames.push_back(std::move(frame));
    }
    return frames;
}

SurfaceHandle ClipPlayer::NextTarget() {
    const Clip::Picture& picture = Next();
    if (picture.surface >= targets_.size()) targets_.resize(picture.surface + 1);
    Target& target = targets_[picture.surface];
    // New entries have size 0, so this also creates the first surface.
    if (target.width != picture.width || target.height != picture.height) {
        if (target.surface.resource != 0) decoder_.Device().DestroySurface(target.surface);
        target = {decoder_.Device().CreateSurface({.width = picture.width,
                                                   .height = picture.height,
                                                   .format = clip_.stream.format,
                                                   .use = Use::DecodeTarget}),
                  picture.width, picture.height};
    }
    return target.surface;
}

uint32_t ClipPlayer::DecodeNext() {
    // Must come before `next_` advances, because it looks at the next picture.
    const SurfaceHandle target = NextTarget();
    return decoder_.Decode(target, clip_.pictures[next_++].buffers);
}

uint32_t ClipPlayer::DecodeNext(std::span<const PictureBuffers> calls) {
    const SurfaceHandle target = NextTarget();
    ++next_;
    return decoder_.Decode(target, calls);
}

std::vector<Frame> ClipPlayer::Show() {
    std::vector<Frame> frames;
    // Stops at the first picture that isn't decoded yet: with the order 0, 2, 1 and two pictures
    // decoded, just 0 is returned, and 2 and 1 follow after the third.
    for (; shown_ < clip_.order.size() && clip_.order[shown_] < next_; ++shown_) {
        frames.push_back(Read(clip_.pictures[clip_.order[shown_]]));
    }
    return frames;
}

Frame ClipPlayer::Read(const Clip::Picture& picture) {
    const SurfaceView view = decoder_.Device().View(targets_[picture.surface].surface);
    return ReadFrame(view, picture.shownWidth, picture.shownHeight, picture.shownLeft, picture.shownTop);
}

// The surfaces are kept and used again.
void ClipPlayer::Rewind() { next_ = shown_ = 0; }

}  // namespace sim
