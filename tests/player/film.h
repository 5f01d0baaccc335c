#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"

/// The name of a clip, and a GPU that decodes it.
struct ClipOfCodec {
    const char* name;
    sim::Chip chip = sim::kChip130;
};
/// For tests of what all codecs have in common.
inline constexpr ClipOfCodec kVideoOfEachCodec[] = {{"h264_main.h264"},
                                                    {"hevc_main.hevc"},
                                                    {"jpeg_420.mjpeg"},
                                                    {"mpeg2_main.m2v"},
                                                    {"mpeg4_main.m4v"},
                                                    {"vc1_blocks.vc1"},
                                                    {"vp9_main.vp9", sim::kChip143},
                                                    {"av1_main.av1", sim::kChip146}};

/// Clips that recover from lost data: pictures after a key frame refer to none before it.
inline constexpr ClipOfCodec kVideosWithKeyFrames[] = {{"h264_main.h264"},
                                                       {"h264_entries.h264"},
                                                       {"hevc_main.hevc"},
                                                       {"mpeg2_main.m2v"},
                                                       {"mpeg4_main.m4v"},
                                                       {"vp9_resilient.vp9", sim::kChip143},
                                                       {"av1_main.av1", sim::kChip146}};

/// A clip, and its correct frames, as the encoder or a software decoder has reconstructed them.
struct TestVideo {
    /// Returns one of the build's clips, read once for all tests.
    static const TestVideo& Get(const std::string& name);

    /// Whether `frame` is the one at index `place` in output order. Allows small differences for older
    /// codecs, whose decoders may round differently and carry the errors on into later pictures.
    bool Matches(const sim::Frame& frame, size_t place) const;

    sim::Clip clip;
    std::vector<sim::Frame> frames;  ///< in output order
    int mayDiffer = 0;               ///< greatest difference of a sample
};

/// The largest difference between two samples at the same place.
int GetLargestDifference(const sim::Frame& one, const sim::Frame& other);

/// Plays a clip picture by picture. Fails if a frame isn't the correct one, or if the decoder doesn't report
/// each picture once as intact.
class CheckedPlayback {
public:
    CheckedPlayback(std::unique_ptr<sim::VideoPath> path, const TestVideo& video);
    template <typename Device>
    CheckedPlayback(Device& device, const TestVideo& video)
        : CheckedPlayback(sim::MakeVideoPath(device), video) {}

    /// Decodes the next picture, and checks the pictures that can be shown. Returns false at the end of the
    /// clip and after a fatal error.
    bool Next();
    /// Decodes the next picture from these buffers instead of the clip's own.
    bool Next(std::span<const sim::PictureBuffers> calls);

    sim::ClipPlayer player;

private:
    const TestVideo& video_;
    size_t shown_ = 0;
};

/// Plays the whole clip as `CheckedPlayback` does.
void ExpectCorrectPlayback(std::unique_ptr<sim::VideoPath> path, const TestVideo& video);
/// The same on a device of either host, Direct3D 9 or 11.
template <typename Device>
void ExpectCorrectPlayback(Device& device, const TestVideo& video) {
    ExpectCorrectPlayback(sim::MakeVideoPath(device), video);
}

/// Changes the record at the beginning of one of a picture's buffers.
template <typename Record>
void Change(sim::PictureBuffers& buffers, sim::BufferKind kind, auto change) {
    sim::ByteList& data = std::ranges::find(buffers, kind, &sim::PictureBuffer::kind)->data;
    Record record;
    std::memcpy(&record, data.data(), sizeof(record));
    change(record);
    std::memcpy(data.data(), &record, sizeof(record));
}
