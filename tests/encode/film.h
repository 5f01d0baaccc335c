#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "module/adapter_hw_record.h"
#include "platform/clock.h"
#include "simulator/host/testbed.h"
#include "simulator/player/frame.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

// Tools for the tests of all encoders: pictures, and applications that encode them.

namespace mmd::encode_test {

inline constexpr uint32_t kWidth = 320, kHeight = 240;

/// The name of an encoder interface, for messages of tests.
inline const char* NameOf(sim::PropertyEncoder::Interface interface) {
    using enum sim::PropertyEncoder::Interface;
    switch (interface) {
        case Hevc: return "HEVC";
        case H264: return "H.264";
        case DecodeEngineHevc: return "HEVC, decode engine's own interface";
        case Analysis: return "analysis";
    }
    return "unknown";
}

/// Draws a picture in which each block's colour follows one bit of the number, so that successive pictures
/// have much in common.
inline sim::Frame DrawPicture(uint32_t number, uint32_t width = kWidth, uint32_t height = kHeight,
                              bool hasTenBits = false) {
    sim::Frame frame{width, height, {}};
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t columns = plane == 0 ? width : width / 2, rows = plane == 0 ? height : height / 2;
        const uint32_t block = plane == 0 ? 32 : 16;
        std::vector<uint16_t>& samples = frame.planes[plane];
        samples.resize(size_t{columns} * rows);
        for (uint32_t y = 0; y < rows; ++y) {
            if (y % block != 0) {  // the same as the row above, within a row of blocks
                const auto above = samples.begin() + size_t{y - 1} * columns;
                std::copy_n(above, columns, above + columns);
                continue;
            }
            for (uint32_t x = 0; x < columns; ++x) {
                // The block's colour is one of two, as this bit of the number says.
                const uint32_t bit = (x / block + 3 * (y / block)) % 8;
                const size_t sample = 60 + 20 * plane + (number >> bit & 1) * 90;
                samples[size_t{y} * columns + x] =
                    static_cast<uint16_t>(hasTenBits ? 4 * sample + bit : sample);
            }
        }
    }
    return frame;
}

/// Draws an RGB picture with two colours side by side.
inline void DrawTwoColors(const sim::SurfaceView& surface) {
    const auto width = static_cast<int32_t>(kWidth), height = static_cast<int32_t>(kHeight);
    constexpr uint32_t kLeft = 0xFFC83C1E, kRight = 0xFF1E3CC8;  // alpha, red, green, blue
    sim::Fill(surface, {0, 0, width / 2, height}, kLeft);
    sim::Fill(surface, {width / 2, 0, width, height}, kRight);
}

/// Whether the decoder shows only the picture of `DrawTwoColors`, converted to BT.601 in studio range, which
/// is the default of small videos.
inline testing::AssertionResult ShowsTwoColors(const std::vector<sim::Frame>& shown,
                                               bool hasTenBits = false) {
    constexpr int kColors[3][2] = {{101, 74}, {94, 194}, {192, 105}};  // Y, Cb and Cr of left and right
    if (shown.size() != 1) return testing::AssertionFailure() << shown.size() << " pictures instead of one";
    for (size_t plane = 0; plane < 3; ++plane) {
        const std::vector<uint16_t>& samples = shown[0].planes[plane];
        const size_t columns = plane == 0 ? kWidth : kWidth / 2;
        for (size_t i = 0; i < samples.size(); ++i) {
            const int scale = hasTenBits ? 4 : 1,
                      wanted = scale * kColors[plane][i % columns / (columns / 2)];
            if (std::abs(samples[i] - wanted) > 2 * scale) {
                return testing::AssertionFailure()
                       << samples[i] << " instead of " << wanted << " at " << i % columns << ", "
                       << i / columns << " of plane " << plane;
            }
        }
    }
    return testing::AssertionSuccess();
}

/// An application that encodes pictures through an interface with properties, and collects the stream.
class PropertyFilm {
public:
    struct Codec {
        sim::PropertyEncoder::Interface interface;
        uint32_t width, height, input;  // property ids
        std::vector<sim::Frame> (*decode)(sim::ByteView stream);
    };
    struct Options {
        int32_t mode = 0;  ///< number of the engine instance; 0: any
        const sim::PropertyEncoder::Callback* callback = nullptr;
        bool hasTenBits = false;
        uint32_t slices = 1;  ///< array size of the pictures' resource; the last slice is encoded
        bool isForUnderlay = false;
    };

    /// Opens a session on a device of either host.
    template <typename Device>
    PropertyFilm(Device& device, const Codec& codec) : PropertyFilm(device, codec, Options{}) {}
    template <typename Device>
    PropertyFilm(Device& device, const Codec& codec, const Options& options)
        : encoder(device, codec.interface, options.mode, options.callback),
          codec_(codec),
          hasTenBits_(options.hasTenBits),
          surface_(CreateSurface(device, options)),
          view_([this, &device] { return device.View(surface_); }) {
        if (!encoder) return;
        EXPECT_EQ(encoder.Set(codec.width, kWidth), 0u);
        EXPECT_EQ(encoder.Set(codec.height, kHeight), 0u);
    }

    /// Encodes the next picture, and fetches what is ready. Returns the encoder's status.
    uint32_t Add() {
        const sim::Frame frame = DrawPicture(number_++, kWidth, kHeight, hasTenBits_);
        sim::DrawFrame(view_(), frame);
        encoder.SetSurface(codec_.input, surface_);
        const uint32_t status = encoder.Encode();
        if (status == 0) given_.push_back(frame);
        if (collects) Collect();
        return status;
    }
    /// Fetches the outputs that are ready.
    void Collect() { encoder.Collect(stream); }
    /// Skips the next picture.
    void Skip() { ++number_; }
    std::vector<sim::Frame> Decode(sim::ByteView other) const { return codec_.decode(other); }
    /// `ShowsAll` won't expect the last accepted picture in the stream.
    void ForgetLast() { given_.pop_back(); }
    /// Whether a decoder shows all accepted pictures in their order.
    testing::AssertionResult ShowsAll() {
        Collect();
        const std::vector<sim::Frame> shown = codec_.decode(stream);
        for (size_t i = 0; i < std::min(shown.size(), given_.size()); ++i) {
            if (shown[i] != given_[i]) {
                return testing::AssertionFailure() << "picture " << i << " differs from the input";
            }
        }
        if (shown.size() == given_.size()) return testing::AssertionSuccess();
        return testing::AssertionFailure() << shown.size() << " instead of " << given_.size() << " pictures";
    }

    sim::PropertyEncoder encoder;
    sim::ByteList stream;
    bool collects = true;  ///< fetches outputs after each picture

private:
    template <typename Device>
    static sim::SurfaceHandle CreateSurface(Device& device, const Options& options) {
        sim::SurfaceHandle surface =
            device.CreateSurface({.width = kWidth,
                                  .height = kHeight,
                                  .format = options.hasTenBits ? sim::kP010 : sim::kNv12,
                                  .count = options.slices,
                                  .isForUnderlay = options.isForUnderlay});
        surface.subresource = options.slices - 1;
        return surface;
    }

    const Codec codec_;
    const bool hasTenBits_;
    const sim::SurfaceHandle surface_;
    const std::function<sim::SurfaceView()> view_;
    uint32_t number_ = 0;
    std::vector<sim::Frame> given_;
};

/// Replaces the GPU's encode engine by a new one, which the test may stop.
template <typename Engine>
Engine& ReplaceEngine(sim::Testbed& bed) {
    auto owned = std::make_unique<Engine>();
    Engine& engine = *owned;
    bed.gpu.SetEngine(sim::Engine::Packets, std::move(owned));
    return engine;
}

/// Displays have an encode engine of their own, or share that of other pictures. From now on, the host has
/// only the shared one.
inline void UseOldDisplayEngine(HostAdapterRecordB& record) {
    constexpr uint8_t kDisplayEngine = 9;  // a type of engines
    constexpr size_t kInstances = 0x318C;  // offset of the number of engines of each type, eight bytes apart
    const auto engines = ListedEngines(record);
    const auto place = std::ranges::find(engines, kDisplayEngine) - engines.begin();
    record.Put(kInstances + 8 * static_cast<size_t>(place), 0u);
}

/// Waits until a thread of the library has counted to `wanted`, for a minute at most.
template <typename T>
void AwaitCount(const std::atomic<T>& count, std::type_identity_t<T> wanted) {
    platform::WaitUntil([&] { return count >= wanted; }, std::chrono::minutes(1));
}

/// Random choices for a session, the same for each seed.
class Dice {
public:
    explicit Dice(uint32_t seed) : random_(seed) {}

    /// A number from 0 up to `to`.
    uint32_t Up(uint32_t to) { return std::uniform_int_distribution<uint32_t>(0, to)(random_); }
    /// Whether something happens that has this probability.
    bool Chance(uint32_t percent) { return Up(99) < percent; }

private:
    std::mt19937 random_;
};

/// The range of seeds for random sessions: `usual` many, or as MMD_RANDOM_SESSIONS says (4000, or 3000-4000).
inline std::pair<uint32_t, uint32_t> RandomSeeds(uint32_t usual) {
    const char* const wanted = std::getenv("MMD_RANDOM_SESSIONS");
    if (!wanted) return {0, usual};
    unsigned first = 0, end = 0;
    if (std::sscanf(wanted, "%u-%u", &first, &end) == 2) return {first, end};
    return {0, first};
}

/// Whether the bands of an intra refresh cycle, {mode, first column, columns}, are adjacent and cover the
/// picture. `overlap` is the number of columns that each band adds for the loop filter.
inline testing::AssertionResult CoverOnce(std::span<const std::array<uint32_t, 3>> bands, uint32_t columns,
                                          uint32_t overlap) {
    uint32_t next = 0;
    for (const auto& [mode, first, count] : bands) {
        if (first != next)
            return testing::AssertionFailure()
                   << "a band begins with column " << first << " instead of " << next;
        next = first + count - overlap;
    }
    if (next + overlap == columns || next == columns) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "the last band ends with column " << next << " of " << columns;
}

/// Encodes while the host refuses `callback` once, after `after` calls. Expects that all pictures that the
/// encoder accepts are output and decode correctly.
template <typename Film>
void EncodeThroughRefusal(Film& film, sim::FaultPlan& faults, sim::Callback callback, int after,
                          int pictures) {
    ASSERT_EQ(film.Add(), 0u);
    faults.Fail(callback, /*times=*/1, after);
    for (int i = 0; i < pictures; ++i) film.Add();
    while (faults.TakeFailure(callback)) {
    }
    EXPECT_TRUE(film.ShowsAll());
}

}  // namespace mmd::encode_test
