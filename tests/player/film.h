#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"

/// A clip for tests of what all codecs have in common, and a GPU that decodes it.
struct FilmOfCodec {
    const char* name;
    sim::Chip chip = sim::kChip130;  ///< a GPU that decodes it
};
inline constexpr FilmOfCodec kFilmOfEachCodec[] = {{"h264_main.h264"},
                                                   {"hevc_main.hevc"},
                                                   {"jpeg_420.mjpeg"},
                                                   {"mpeg2_main.m2v"},
                                                   {"mpeg4_main.m4v"},
                                                   {"vc1_blocks.vc1"},
                                                   {"vp9_main.vp9", sim::kChip143},
                                                   {"av1_main.av1", sim::kChip146}};

/// Clips that recover from lost data: pictures after a key picture refer to none before it.
inline constexpr FilmOfCodec kFilmsWithKeyPictures[] = {{"h264_main.h264"},
                                                        {"h264_entries.h264"},
                                                        {"hevc_main.hevc"},
                                                        {"mpeg2_main.m2v"},
                                                        {"mpeg4_main.m4v"},
                                                        {"vp9_resilient.vp9", sim::kChip143},
                                                        {"av1_main.av1", sim::kChip146}};

/// A clip, and its correct pictures, as the encoder or another decoder has reconstructed them.
struct Film {
    /// Returns one of the build's clips, read once for all tests.
    static const Film& Get(const std::string& name);

    /// Whether `frame` is the picture at index `place` in output order. Allows small differences for older
    /// codecs, whose decoders may round differently and carry the errors on into later pictures.
    bool Shows(const sim::Frame& frame, size_t place) const;

    sim::Clip clip;
    std::vector<sim::Frame> frames;  ///< in output order
    int mayDiffer = 0;               ///< greatest difference of a sample
};

int GetLargestDifference(const sim::Frame& one, const sim::Frame& other);

/// Plays a clip, and expects each picture to be correct and reported once.
class Screening {
public:
    Screening(std::unique_ptr<sim::VideoPath> path, const Film& film);
    template <typename Device>
    Screening(Device& device, const Film& film) : Screening(sim::MakeVideoPath(device), film) {}

    /// Decodes the next picture, and checks the pictures that can be shown. Returns false at the end of the
    /// clip and after a fatal error.
    bool Next();
    /// Decodes the next picture from these buffers instead of the clip's own.
    bool Next(std::span<const sim::PictureBuffers> calls);

    sim::ClipPlayer player;

private:
    const Film& film_;
    size_t shown_ = 0;
};

void ExpectFilm(std::unique_ptr<sim::VideoPath> path, const Film& film);
/// Plays the whole clip on a device of either host.
template <typename Device>
void ExpectFilm(Device& device, const Film& film) {
    ExpectFilm(sim::MakeVideoPath(device), film);
}

/// Changes a parameter record in one of a picture's buffers.
template <typename Record>
void Change(sim::PictureBuffers& buffers, sim::BufferKind kind, auto change) {
    sim::ByteList& data = std::ranges::find(buffers, kind, &sim::PictureBuffer::kind)->data;
    Record record;
    std::memcpy(&record, data.data(), sizeof(record));
    change(record);
    std::memcpy(data.data(), &record, sizeof(record));
}
