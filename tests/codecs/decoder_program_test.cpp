#include "simulator/gpu/engines/decoder_program.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "simulator/player/clip_file.h"

namespace mmd::decoder_program_test {
namespace {

/// As long as this object lives, the process can't open any more files.
class FilesRunOut {
public:
    FilesRunOut() {
        getrlimit(RLIMIT_NOFILE, &usual_);
        const rlimit none{.rlim_cur = 0, .rlim_max = usual_.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
    }
    FilesRunOut(const FilesRunOut&) = delete;
    FilesRunOut& operator=(const FilesRunOut&) = delete;
    ~FilesRunOut() { setrlimit(RLIMIT_NOFILE, &usual_); }

private:
    rlimit usual_{};
};

// The simulated GPU decodes with a software decoder, which runs in a process of its own.

/// The simulated GPU can't handle exceptions, so `Decode` must return errors.
TEST(SoftwareDecoderProcess, ReportsAnErrorWhenItCannotStart) {
    const sim::ByteList film = sim::LoadClip("h264_baseline.h264");
    sim::DecoderProgram running, late;  // the process of `late` can't start before files can be opened again
    const auto decode = [&](sim::DecoderProgram& decoder) {
        return decoder.Decode({.kind = sim::DecoderRequest::H264Film}, film).size();
    };
    const size_t pictures = decode(running);
    ASSERT_NE(pictures, 0u);
    {
        const FilesRunOut files;
        EXPECT_EQ(decode(late), 0u);
        EXPECT_NE(late.Trouble(), "");
        EXPECT_EQ(decode(running), pictures) << "a running process must keep decoding";
    }
    EXPECT_EQ(decode(late), pictures);
}

/// A packet may contain several frames (a superframe), and then ends with a list of their sizes. Only the
/// first frame must be decoded.
TEST(SoftwareDecoderProcess, DecodesOnlyTheFirstFrameOfAVp9Superframe) {
    const sim::ByteList small = sim::LoadClip("vp9_segments.vp9"), large = sim::LoadClip("vp9_main.vp9");
    constexpr std::byte kTwoLongLengths{0xD9};  // marks a list of two sizes of four bytes
    sim::ByteList packet, list{kTwoLongLengths};
    for (const sim::ByteView frame : {sim::SplitPackets(small)[0], sim::SplitPackets(large)[0]}) {
        packet.insert(packet.end(), frame.begin(), frame.end());
        for (int i = 0; i < 4; ++i) list.push_back(static_cast<std::byte>(frame.size() >> 8 * i));
    }
    list.push_back(kTwoLongLengths);
    packet.insert(packet.end(), list.begin(), list.end());
    sim::DecoderProgram decoder;
    const auto pictures = decoder.Decode({.kind = sim::DecoderRequest::Vp9Picture}, packet);
    ASSERT_EQ(pictures.size(), 1u);
    EXPECT_EQ(std::pair(pictures[0].width, pictures[0].height), std::pair(320u, 180u));
}

}  // namespace
}  // namespace mmd::decoder_program_test
