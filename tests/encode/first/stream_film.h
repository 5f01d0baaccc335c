#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/host/journal.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"
#include "support/strict_h264.h"

namespace mmd::encode_test {

/// An application that encodes pictures and collects the stream.
template <typename Device>
class StreamFilm {
public:
    StreamFilm(Device& device,
               sim::VideoEncoder::Properties properties = {.width = kWidth, .height = kHeight})
        : encoder(device, properties), device_(device), properties_(properties) {
        surface_ = device.CreateSurface({.width = properties.width, .height = properties.height});
    }

    /// Encodes the next picture, and fetches outputs. Returns the encoder's status.
    uint32_t Add(const sim::VideoEncoder::Request& request = {}) {
        if (endsSurfaces) {
            surface_ = device_.CreateSurface(
                {.width = properties_.width, .height = properties_.height, .isProtected = marksSurfaces});
        }
        sim::Frame frame = DrawPicture(number_++, properties_.width, properties_.height);
        sim::DrawFrame(device_.View(surface_), frame);
        uint32_t frameId = 0;
        uint32_t status = 0;
        {
            const sim::HostScope application;  // its own allocations don't fail
            const FailingHeap heap(failingAllocation);
            status = encoder.Encode(surface_, request, &frameId);
            if (heap.HasFailed()) failingAllocation = 0;
        }
        if (status == 0) given_[frameId] = std::move(frame);
        if (endsSurfaces) device_.DestroySurface(surface_);
        if (collects) Collect();
        return status;
    }
    /// Fetches the outputs that are ready, and splits them into streams that begin with an IDR picture.
    void Collect() {
        for (sim::VideoEncoder::Output& output : encoder.Take()) {
            if (output.status == record_fields::kLost && mayLose) given_.erase(output.frameId);
            // An output comes again if the library couldn't be told that it was fetched.
            if (output.status != record_fields::kReady ||
                std::ranges::find(coded_, output.frameId) != coded_.end())
                continue;
            // Decoders restart with an IDR picture.
            if (output.type == record_fields::kIdrPicture || streams_.empty()) streams_.emplace_back();
            streams_.back().insert(streams_.back().end(), output.data.begin(), output.data.end());
            types.push_back(output.type);
            coded_.push_back(output.frameId);
            shown_.push_back({streams_.size(), OrderOf(output.data), output.frameId});
        }
    }
    /// Whether a decoder shows all accepted pictures in their order.
    testing::AssertionResult ShowsAll() {
        if (const testing::AssertionResult result = Finish(); !result) return result;
        auto expected = given_.begin();
        size_t shown = 0;
        for (const sim::ByteList& stream : streams_) {
            for (const sim::Frame& frame : sim::DecodeH264(stream)) {
                if (expected == given_.end()) return testing::AssertionFailure() << "too many pictures";
                if (frame != expected->second) {
                    const auto same =
                        std::ranges::find(given_, frame, &std::pair<const uint32_t, sim::Frame>::second);
                    const auto place = std::distance(given_.begin(), same);
                    return testing::AssertionFailure() << "decoded picture " << shown << " equals input "
                                                       << place << " of " << given_.size();
                }
                ++expected;
                ++shown;
            }
        }
        if (expected == given_.end()) return testing::AssertionSuccess();
        return testing::AssertionFailure()
               << "only " << shown << " of " << given_.size() << " pictures decoded";
    }

    /// Whether decoders get each accepted picture right, and its picture order count is right. For streams
    /// whose pattern changes, as not every decoder then outputs pictures at the right time.
    testing::AssertionResult HasAll() {
        if (const testing::AssertionResult result = Finish(); !result) return result;
        size_t place = 0;
        for (const sim::ByteList& stream : streams_) {
            for (const sim::Frame& frame : sim::DecodeH264AsCoded(stream)) {
                if (place == coded_.size()) return testing::AssertionFailure() << "too many pictures";
                if (frame != PartOf(given_[coded_[place]], frame.width, frame.height)) {
                    return testing::AssertionFailure() << "picture " << coded_[place] << ", coded as number "
                                                       << place << ", differs from the input";
                }
                ++place;
            }
        }
        if (place != coded_.size())
            return testing::AssertionFailure() << "only " << place << " pictures decoded";
        std::ranges::sort(shown_);
        const auto late = std::ranges::adjacent_find(shown_, std::greater(), &Shown::frameId);
        if (late == shown_.end()) return testing::AssertionSuccess();
        return testing::AssertionFailure()
               << "picture " << late->frameId << " has a wrong picture order count";
    }

    /// Reads all headers. Violations of the standard are in `faults`.
    strict::h264::Stream Read() const {
        sim::ByteList all;
        for (const sim::ByteList& stream : streams_) all.insert(all.end(), stream.begin(), stream.end());
        return strict::h264::Read(all);
    }

    /// Decodes the stream without its non-reference pictures, and returns the number of shown pictures; 0 if
    /// one of them equals no later input. With `step`, decoders get no more than each `step`th picture.
    size_t ShowWithoutUnneeded(size_t step = 1) const {
        size_t shown = 0;
        auto expected = given_.begin();
        for (const sim::ByteList& stream : streams_) {
            sim::ByteList kept;
            size_t slice = 0;
            for (const sim::ByteView unit : sim::SplitUnits(stream)) {
                const bool isUnneeded = (unit[0] & std::byte{0x60}) == std::byte{0};  // nal_ref_idc is 0
                if (sim::h264::UnitHeader(unit[0]).IsSlice() && (slice++ % step != 0 || isUnneeded)) continue;
                kept.insert(kept.end(), {std::byte{0}, std::byte{0}, std::byte{1}});  // start code
                kept.insert(kept.end(), unit.begin(), unit.end());
            }
            for (const sim::Frame& frame : sim::DecodeH264(kept)) {
                while (expected != given_.end() && frame != expected->second) ++expected;
                if (expected == given_.end()) return 0;
                ++shown;
            }
        }
        return shown;
    }

    sim::VideoEncoder encoder;
    std::vector<uint32_t> types;  // in coding order; each is a `record_fields::OutputType`
    bool collects = true;         // fetches finished outputs after each picture
    bool mayLose = false;         // pictures may be reported as lost
    bool endsSurfaces = false;    // each picture has its own surface, destroyed after `Encode`
    bool marksSurfaces = false;   // surfaces created from now on are protected
    // In each picture, this allocation of the library fails (1: the first), until one has failed. 0: none.
    size_t failingAllocation = 0;

private:
    /// The part of the frame that the stream declares as visible, from the first pixel on.
    static sim::Frame PartOf(const sim::Frame& frame, uint32_t width, uint32_t height) {
        if (frame.width == width && frame.height == height) return frame;
        sim::Frame part{width, height, {}};
        for (size_t plane = 0; plane < 3; ++plane) {
            const uint32_t half = plane > 0 ? 2 : 1;
            for (uint32_t y = 0; y < height / half; ++y) {
                const auto row = frame.planes[plane].begin() + size_t{y} * (frame.width / half);
                part.planes[plane].insert(part.planes[plane].end(), row, row + width / half);
            }
        }
        return part;
    }

    /// A picture by its position in output order.
    struct Shown {
        size_t stream;
        uint32_t order, frameId;

        auto operator<=>(const Shown&) const = default;
    };

    /// Has the encoder code all pictures, fetches them, and checks their number and headers.
    testing::AssertionResult Finish() {
        Collect();  // makes space for the pictures that the encoder still holds
        // With temporal layers, no picture waits for later ones.
        if (properties_.layers == 0 && encoder.Finish() != 0)
            return testing::AssertionFailure() << "the last pictures can't be coded";
        // Pictures may wait for space, or for an engine that stopped.
        for (int idle = 0; idle < 3; ++idle) {
            const size_t before = coded_.size();
            Collect();
            if (coded_.size() != before) idle = -1;
        }
        if (coded_.size() != given_.size()) {
            return testing::AssertionFailure()
                   << coded_.size() << " of " << given_.size() << " pictures were output";
        }
        const strict::Faults faults = Read().faults;
        if (!faults.empty()) return testing::AssertionFailure() << faults[0];
        return testing::AssertionSuccess();
    }
    /// The picture order count in a coded picture's slice header.
    uint32_t OrderOf(sim::ByteView picture) {
        for (const sim::ByteView unit : sim::SplitUnits(picture)) {
            if (!sim::h264::UnitHeader(unit[0]).IsSlice()) {
                sets_.Take(unit);
                continue;
            }
            const auto header =
                sim::h264::ReadSliceHeader(unit, *sets_.FindSequence(0), *sets_.FindPicture(0));
            return header ? header->orderCountLsb : 0;
        }
        return 0;
    }

    Device& device_;
    const sim::VideoEncoder::Properties properties_;
    sim::SurfaceHandle surface_;
    uint32_t number_ = 0;                   // of the next input picture
    std::map<uint32_t, sim::Frame> given_;  // accepted pictures by their id
    std::vector<uint32_t> coded_;           // ids of the outputs, in coding order
    std::vector<Shown> shown_;
    sim::h264::ParameterSets sets_;  // the last SPS and PPS
    std::vector<sim::ByteList> streams_;
};

/// Settings with CABAC. `idrPeriod` is in pictures (0: only the first picture is an IDR picture), `bFrames`
/// the number of B frames between two other frames.
inline sim::ApplicationRecord PictureSettings(uint32_t idrPeriod, uint32_t bFrames) {
    using namespace record_fields;
    return sim::ApplicationRecord(
        kPictureSettingsBytes,
        {{kFlags, kHasBFrames}, {kCabac, 1}, {kIdrPeriod, idrPeriod}, {kBFrames, bFrames}});
}

}  // namespace mmd::encode_test
