#include <gtest/gtest.h>

#include "player/film.h"
#include "simulator/player/clip_file.h"

namespace mmd::damage_test {
namespace {

using sim::ByteList;

/// What came soon after its start is gone.
ByteList Cut(const std::string& name, const ByteList& stream) {
    size_t from = stream.size() / 10, size = from;
    if (name.ends_with(".vp9") || name.ends_with(".av1")) {
        const std::vector<sim::ByteView> packets = sim::SplitPackets(stream);
        from = packets[0].size() + sizeof(uint32_t);
        size = packets[1].size() + sizeof(uint32_t);
    }
    ByteList rest = stream;
    const auto start = rest.begin() + static_cast<ptrdiff_t>(from);
    rest.erase(start, start + static_cast<ptrdiff_t>(size));
    return rest;
}

TEST(Damage, EndsWithTheNextKeyPicture) {
    for (const auto& [name, chip] : kFilmsWithKeyPictures) {
        SCOPED_TRACE(name);
        const Film& film = Film::Get(name);
        const sim::Clip clip = sim::OpenClip(name, Cut(name, sim::LoadClip(name)));
        sim::Testbed bed({.chip = chip});
        sim::ClipPlayer player(bed.OpenDx9(), clip);
        std::vector<sim::Frame> frames;
        while (player.HasNext()) {
            player.DecodeNext();
            for (sim::Frame& frame : player.Show()) frames.push_back(std::move(frame));
        }
        ASSERT_GE(frames.size(), 4u);
        for (size_t i = 1; i <= 4; ++i) {
            EXPECT_TRUE(film.Shows(frames[frames.size() - i], film.frames.size() - i)) << i;
        }
    }
}

}  // namespace
}  // namespace mmd::damage_test
