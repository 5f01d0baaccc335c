#include <cstring>
#include <gtest/gtest.h>
#include <optional>
#include <vector>

#include "decode/codecs/codec_profiles.h"
#include "gpu/surface_format.h"
#include "mmd/extension_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"

namespace mmd::caps_queries_test {
namespace {

using Query = HostCapsQuery;

constexpr uint32_t kFailed = 0x80004005;
constexpr uint32_t kInvalidArgument = 0x80070057;

constexpr uint32_t kInvalidCall = 0x8876086C;

/// Queries an adapter's capabilities with `GetCaps`, as the Direct3D 9 host does.
class AdapterCapsQueries : public testing::Test {
protected:
    void Open(const sim::Chip& chip, std::vector<std::pair<std::string, std::string>> settings = {}) {
        bed_.emplace(sim::HostDescription{.chip = chip, .settings = std::move(settings)});
        adapter_ = bed_->OpenAdapter();
        ASSERT_TRUE(adapter_);
    }
    /// Sends a query about `info`, whose type depends on the query, and returns the host's status code.
    uint32_t Ask(Query query, const void* info, void* data) {
        const HostCapsRequest request{.type = query, .info = info, .data = data};
        return bed_->Entries().GetCaps(adapter_, &request);
    }
    /// Queries the number of items, then the list. The library must write nothing after the last item.
    template <typename Item>
    std::vector<Item> List(Query countQuery, Query listQuery, const void* info) {
        uint32_t count = 0;
        EXPECT_EQ(Ask(countQuery, info, &count), 0u);
        constexpr std::byte kUntouched{0xA5};
        std::vector<std::byte> bytes((count + 1) * sizeof(Item), kUntouched);
        EXPECT_EQ(Ask(listQuery, info, bytes.data()), 0u);
        for (size_t i = count * sizeof(Item); i < bytes.size(); ++i) EXPECT_EQ(bytes[i], kUntouched);
        std::vector<Item> items(count);
        std::memcpy(items.data(), bytes.data(), count * sizeof(Item));
        return items;
    }
    std::vector<Guid> Profiles() { return List<Guid>(Query::DecodeGuidCount, Query::DecodeGuids, nullptr); }

    std::optional<sim::Testbed> bed_;
    AdapterCore* adapter_ = nullptr;
};

TEST_F(AdapterCapsQueries, ListDecodeProfilesByGpuAndSettings) {
    namespace p = profile;
    struct Case {
        sim::Chip chip;
        std::vector<std::pair<std::string, std::string>> settings;
        std::vector<Guid> profiles;  ///< all of the adapter's, in this order
    };
    // On the first GPU, settings add a profile for MPEG-2 in standard definition and remove that for H.264 at
    // level 5.1. On the second one, they remove HEVC without ten bits, H.264 with several views, and compute
    // kernels.
    const Case cases[] = {
        {sim::kChip110,
         {{"VForceMPEG2SDOnly", "1"}, {"HWWim_H264Level51Support", "0"}},
         {p::kMpeg2, p::kMpeg2Idct, p::kMpeg2StandardDefinition, p::kH264, p::kH264Vendor, p::kH264View,
          p::kVc1, p::kVc1Vendor, p::kMpeg4Vendor, p::kH264StereoProgressive, p::kH264Stereo, p::kMpeg4,
          p::kPrivate8, private_device::kEncoders, private_device::kEncoderLibraries,
          private_device::kCompute, p::kPrivate14}},
        {sim::ChipFor(142, 145),
         {{"VForceWimH265", "0"}, {"VForceWimH264MSMVC", "0"}, {"VForceZup", "0"}},
         {p::kMpeg2,
          p::kMpeg2And1,
          p::kH264,
          p::kH264Vendor,
          p::kH264Level51,
          p::kH264View,
          p::kHevcVendor1,
          p::kHevcVendor2,
          p::kHevcVendor3,
          p::kVc1,
          p::kVc1Vendor,
          p::kHevcMain10,
          p::kHevcMain10Vendor1,
          p::kHevcMain10Vendor2,
          p::kHevcMain10Vendor3,
          p::kMotionJpeg,
          p::kVp9,
          p::kVp9Profile2,
          private_device::kEncoders,
          private_device::kEncoderLibraries,
          p::kPrivate14}},
    };
    for (const Case& test : cases) {
        Open(test.chip, test.settings);
        EXPECT_EQ(Profiles(), test.profiles) << test.chip.family;
    }
}

TEST_F(AdapterCapsQueries, ListFormatsBuffersAndConfigurationsOfEachDecodeProfile) {
    struct Case {
        Guid profile;
        std::vector<uint32_t> formats;
        size_t buffers;                  ///< number of buffers that an application fills for a picture
        std::vector<uint32_t> rawModes;  ///< `bitstreamRaw` of each configuration
    };
    constexpr uint32_t kNv12 = Fourcc("NV12");
    constexpr Guid kNotEncrypted = "1b81bed0-a0c7-11d3-b984-00c04f2e73c5"_guid;
    // In `rawModes`, 1 is a bitstream with the codec's own description of slices, 2 one with a short
    // description, and 0 stands for macroblocks that the application has parsed.
    const Case cases[] = {
        {profile::kH264, {kNv12}, 4, {2, 2}},
        {profile::kH264View, {kNv12}, 5, {2}},
        {profile::kHevcMain10, {kNv12, Fourcc("P010")}, 4, {1}},
        {profile::kMotionJpeg, {kNv12, Fourcc("YUY2")}, 2, {1}},
        {profile::kMpeg2Idct, {kNv12}, 3, {0, 0}},
    };
    Open(sim::kChip143);
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << test.profile.data1);
        const HostDecoderDescription decoder{&test.profile, 720, 480};
        EXPECT_EQ(List<uint32_t>(Query::DecodeFormatCount, Query::DecodeFormats, &test.profile),
                  test.formats);
        EXPECT_EQ(List<HostDecodeBufferInfo>(Query::DecodeBufferCount, Query::DecodeBuffers, &decoder).size(),
                  test.buffers);
        const auto configs = List<HostDecodeConfig>(Query::DecodeConfigCount, Query::DecodeConfigs, &decoder);
        ASSERT_EQ(configs.size(), test.rawModes.size());
        for (size_t i = 0; i < configs.size(); ++i) {
            EXPECT_EQ(configs[i].bitstreamRaw, test.rawModes[i]);
            EXPECT_EQ(configs[i].encryption[2], kNotEncrypted) << "the last of three, which are all the same";
        }
    }

    // A stream with two views needs more decode targets.
    const HostDecoderDescription views{&profile::kH264View, 720, 480};
    const auto config = List<HostDecodeConfig>(Query::DecodeConfigCount, Query::DecodeConfigs, &views)[0];
    EXPECT_EQ(config.groupedCoefficients, 2u) << "this field has the number of views";
    EXPECT_EQ(config.minTargets, 16u);

    // Applications that parse MPEG-2 themselves hand over up to 1,536 bytes of coefficients for each of the
    // 45 x 30 macroblocks, and for one more.
    const HostDecoderDescription mpeg2{&profile::kMpeg2Idct, 720, 480};
    const auto residuals =
        List<HostDecodeBufferInfo>(Query::DecodeBufferCount, Query::DecodeBuffers, &mpeg2)[2];
    EXPECT_EQ(residuals.width * residuals.height, 1014u * 2048)
        << "the least number of rows of 2,048 bytes that holds 1,351 * 1,536 bytes";
    constexpr uint32_t kSystemMemory = 1;
    EXPECT_EQ(residuals.pool, kSystemMemory);
}

/// The record may end after the profile, so the size behind it may be missing or arbitrary.
TEST_F(AdapterCapsQueries, CountDecodeBuffersWithoutAPictureSize) {
    Open(sim::kChip143);
    const Guid* const onlyProfile = &profile::kMpeg2Idct;  // a record that ends after its first field
    const HostDecoderDescription huge{onlyProfile, 0xFFFFFFFF, 0xFFFFFFFF};
    for (const void* info : {static_cast<const void*>(&onlyProfile), static_cast<const void*>(&huge)}) {
        uint32_t count = 0;
        EXPECT_EQ(Ask(Query::DecodeBufferCount, info, &count), 0u);
        EXPECT_EQ(count, 3u) << "parameters, macroblocks and coefficients";
    }
}

TEST_F(AdapterCapsQueries, FailForUnknownProfilesAndMissingArguments) {
    // Profile, width and height of decoders that don't exist, or can't be made.
    const Guid unknown{};
    const HostDecoderDescription withoutProfile{nullptr, 64, 64};
    const HostDecoderDescription ofUnknownProfile{&unknown, 64, 64};
    const HostDecoderDescription withoutDecoder{&profile::kPrivate8, 64, 64};  // listed, but can't decode
    const HostDecoderDescription tooLarge{&profile::kHevc, 8192, 4353};
    const HostDecoderDescription withoutBuffers{&private_device::kShaderTests, 64, 64};
    const HostDecoderDescription hugeMacroblocks{&profile::kMpeg2Idct, 0xFFFFFFFF, 0xFFFFFFFF};
    constexpr Query kNoQuery{13};
    std::array<std::byte, 1024> data{};
    struct Case {
        Query query;
        const void* info;  ///< what it is about: a profile or a decoder
        void* data;        ///< memory for the answer
        uint32_t result;   ///< expected
    };
    const Case cases[] = {
        {Query::DecodeGuidCount, nullptr, nullptr, kInvalidArgument},  // nothing to write to
        {Query::DecodeFormatCount, nullptr, &data, kInvalidArgument},  // no profile
        {Query::DecodeFormats, &unknown, &data, kInvalidArgument},
        {Query::DecodeBuffers, &withoutProfile, &data, kInvalidArgument},
        {Query::DecodeBufferCount, &ofUnknownProfile, &data, kInvalidArgument},
        {Query::DecodeConfigCount, &withoutDecoder, &data, kInvalidArgument},
        {Query::DecodeConfigCount, &tooLarge, &data, kInvalidArgument},
        {Query::DecodeConfigs, &tooLarge, &data, kFailed},
        {Query::DecodeBufferCount, &withoutBuffers, &data, kFailed},
        {Query::DecodeConfigs, &withoutBuffers, &data, kFailed},
        {Query::DecodeBuffers, &hugeMacroblocks, &data, kFailed},  // sizes that don't fit into 32 bits
        {kNoQuery, nullptr, &data, kInvalidArgument},
        {Query::ExtensionGuids, nullptr, nullptr, 0},  // the list is empty, so there is nothing to write
    };
    Open(sim::kChip143);
    for (const Case& test : cases) {
        EXPECT_EQ(Ask(test.query, test.info, test.data), test.result)
            << "query " << static_cast<uint32_t>(test.query);
    }
    // There are no extensions, as hosts find private devices among the video processors.
    uint32_t extensions = 7;
    EXPECT_EQ(Ask(Query::ExtensionGuidCount, nullptr, &extensions), 0u);
    EXPECT_EQ(extensions, 0u);
    EXPECT_EQ(bed_->Entries().GetCaps(adapter_, nullptr), kFailed);
    EXPECT_EQ(bed_->Entries().GetCaps(nullptr, nullptr), kInvalidCall) << "without an adapter";
}

TEST_F(AdapterCapsQueries, ReturnOutOfMemoryIfAnAllocationFails) {
    constexpr uint32_t kOutOfMemory = 0x8007000E;
    Open(sim::kChip143);
    const HostVideoDescription video{.format = Fourcc("NV12")};
    uint32_t count = 0;
    const FailingHeap heap(/*nth=*/1);
    EXPECT_EQ(Ask(Query::ProcessorGuidCount, &video, &count), kOutOfMemory);
}

TEST_F(AdapterCapsQueries, ReportOverlayLimitsOnlyIfTheDisplayHasAnOverlay) {
    for (const bool hasOverlay : {true, false}) {
        bed_.emplace(sim::HostDescription{.overlay = hasOverlay});
        adapter_ = bed_->OpenAdapter();
        // The host has filled the record. With an overlay, the library adds its own bits and limits to that,
        // without one it removes all but the scale.
        constexpr uint32_t kHostsCaps = 0x100, kHostsAndLibrarysCaps = 0x11F;
        constexpr uint32_t kHostsStretch = 5, kLargestStretch = 512'000;  // scale in thousandths
        HostOverlayCaps overlay{
            .caps = kHostsCaps, .maxVisibleOverlays = 9, .maxOverlayStretch = kHostsStretch};
        EXPECT_EQ(Ask(Query::Overlay, nullptr, &overlay), 0u);
        EXPECT_EQ(overlay.caps, hasOverlay ? kHostsAndLibrarysCaps : 0u);
        EXPECT_EQ(overlay.maxVisibleOverlays, hasOverlay ? 1u : 0u);
        EXPECT_EQ(overlay.maxOverlayStretch, hasOverlay ? kLargestStretch : kHostsStretch);
        // Without an overlay, the library doesn't need the record.
        EXPECT_EQ(Ask(Query::Overlay, nullptr, nullptr), hasOverlay ? kInvalidArgument : 0u);
    }
}

/// When the computer goes on battery between the queries for the count and the list, the number of processors
/// changes. A list that got longer is cut off, and one that got shorter repeats its last item.
TEST_F(AdapterCapsQueries, FillProcessorListsToTheAnnouncedLength) {
    Open(sim::kChip130);
    const HostVideoDescription video{.width = 720, .height = 480, .format = sim::kNv12};
    const auto all = List<Guid>(Query::ProcessorGuidCount, Query::ProcessorGuids, &video);
    ASSERT_GT(all.size(), 2u);
    // Queries the list for a host that has been told of `counted` processors.
    const auto listFor = [&](size_t counted) {
        std::vector<Guid> listed(all.size() + 3);
        const HostCapsRequest request{.type = Query::ProcessorGuids,
                                      .info = &video,
                                      .data = listed.data(),
                                      .dataSize = static_cast<uint32_t>(counted * sizeof(Guid))};
        EXPECT_EQ(bed_->Entries().GetCaps(adapter_, &request), 0u);
        return listed;
    };
    // What lies behind the announced items must stay empty.
    std::vector<Guid> wanted(all.size() + 3);
    std::copy_n(all.begin(), 2, wanted.begin());
    EXPECT_EQ(listFor(2), wanted) << "fewer processors were announced";
    std::ranges::copy(all, wanted.begin());
    std::fill_n(wanted.begin() + static_cast<ptrdiff_t>(all.size()), 2, all.back());
    EXPECT_EQ(listFor(all.size() + 2), wanted) << "more processors were announced";
}

}  // namespace
}  // namespace mmd::caps_queries_test
