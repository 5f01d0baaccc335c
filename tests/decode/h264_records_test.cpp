#include "decode/codecs/h264_records.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

#include "decode/record_bytes.h"

namespace mmd::h264_records_test {
namespace {

using Bytes = std::vector<uint8_t>;

// Offsets in the application's picture parameters, in bytes.
constexpr size_t kRefFrameList = 16, kProfileAndLevel = 175, kFrameNumList = 176, kOptions = 227;
constexpr size_t kRefFrames = 16;  ///< entries of `kRefFrameList`, of one byte each
constexpr uint8_t kNoPicture = 0xFF;

template <typename Record>
Record FromBytes(const Bytes& bytes) {
    Record record;
    EXPECT_EQ(bytes.size(), sizeof record);
    std::memcpy(&record, bytes.data(), sizeof record);
    return record;
}

/// Converts the application's picture parameters to the engine's record.
Bytes Describe(const Bytes& host) {
    H264PictureRecord record;
    FillPictureRecord(FromBytes<HostH264Parameters>(host), record);
    const auto octets = OctetsOf(record);
    return {octets.begin(), octets.end()};
}

/// Each syntax element changes a single byte of the record.
TEST(H264GpuPictureParameters, ContainTheSyntaxElementsFromTheApplication) {
    // Syntax element, then byte and value in the application's parameters, then byte and value in the record.
    constexpr RecordCase kCases[] = {
        {"residual_colour_transform_flag", 6, 0x04, 8, 0x10},
        {"chroma_format_idc", 6, 0x30, 16, 3},
        {"constrained_intra_pred_flag", 6, 0x80, 12, 0x04},
        {"MbaffFrameFlag", 6, 0x02, 8, 0x02},
        {"MbaffFrameFlag of a field", 6, 0x03, 8, 0},
        {"weighted_pred_flag", 7, 0x01, 12, 0x40},
        {"weighted_bipred_idc", 7, 0x06, 12, 0x30},
        {"frame_mbs_only_flag", 7, 0x10, 8, 0x04},
        {"transform_8x8_mode_flag", 7, 0x20, 12, 0x01},
        {"flags that only software decoders need", 6, 0x48, 8, 0},
        {"flags that only software decoders need", 7, 0xC8, 8, 0},
        {"bit_depth_luma_minus8", 8, 2, 17, 2},
        {"bit_depth_chroma_minus8", 9, 3, 18, 3},
        {"num_ref_frames", 5, 4, 22, 4},
        {"CurrPic", 4, 0x85, 464, 5},
        {"CurrFieldOrderCnt", 38, 7, 334, 7},
        {"FieldOrderCntList", 167, 8, 463, 8},
        {"pic_init_qs_minus26", 168, 0xFE, 25, 0xFE},
        {"chroma_qp_index_offset", 169, 0xFD, 26, 0xFD},
        {"second_chroma_qp_index_offset", 170, 0xFC, 27, 0xFC},
        {"pic_init_qp_minus26", 172, 0xFB, 24, 0xFB},
        {"num_ref_idx_l0_active_minus1", 173, 9, 30, 9},
        {"num_ref_idx_l1_active_minus1", 174, 10, 31, 10},
        {"a profile without the flag for it", 175, 0xFF, 0, 0},
        {"FrameNumList", 207, 11, 325, 11},
        {"UsedForReferenceFlags", 211, 12, 1123, 12},
        {"NonExistingFrameFlags", 213, 13, 1117, 13},
        {"frame_num", 215, 14, 261, 14},
        {"log2_max_frame_num_minus4", 216, 12, 19, 12},
        {"pic_order_cnt_type", 217, 2, 20, 2},
        {"log2_max_pic_order_cnt_lsb_minus4", 218, 11, 21, 11},
        {"delta_pic_order_always_zero_flag", 219, 1, 8, 0x08},
        {"direct_8x8_inference_flag", 220, 1, 8, 0x01},
        {"entropy_coding_mode_flag", 221, 1, 13, 0x01},
        {"pic_order_present_flag", 222, 1, 12, 0x80},
        {"num_slice_groups_minus1", 223, 7, 28, 7},
        {"slice_group_map_type", 224, 6, 29, 6},
        {"deblocking_filter_control_present_flag", 225, 1, 12, 0x08},
        {"redundant_pic_cnt_present_flag", 226, 1, 12, 0x02},
        {"options without the flag for them", 227, 0x7F, 8, 0},
        {"options", 227, 0x83, 8, 0xE0},
        {"slice_group_change_rate_minus1", 229, 15, 33, 15},
    };
    Bytes empty(sizeof(HostH264Parameters));
    std::fill_n(&empty[kRefFrameList], kRefFrames, kNoPicture);
    const Bytes before = Describe(empty);
    for (const RecordCase& test : kCases) {
        Bytes host = empty, expected = before;
        host[test.hostByte] = test.hostValue;
        expected[test.byte] = test.value;
        EXPECT_EQ(Describe(host), expected) << test.name;
    }
}

/// Entries of the list have the index of a picture, and bit 7 for long-term references. In the engine's list
/// of frame numbers, bit 31 says the same. It is also set for missing pictures, whose entries are 0xFF.
TEST(H264GpuPictureParameters, ListReferencePicturesAndTheirFrameNumbers) {
    constexpr size_t kCount = 468, kList = 472, kFrameNumbers = 264;  // offsets in the record
    Bytes host(sizeof(HostH264Parameters));
    std::fill_n(&host[kRefFrameList], kRefFrames, kNoPicture);
    host[kRefFrameList] = 0x83;      // entry 0: the long-term reference 3
    host[kRefFrameList + 2] = 0x7F;  // entry 2: the short-term reference 127
    host[kFrameNumList] = 0x21;      // frame_num of entry 0
    const Bytes record = Describe(host);
    EXPECT_EQ(record[kCount], 2);
    EXPECT_TRUE(std::equal(&host[kRefFrameList], &host[kRefFrameList] + kRefFrames, &record[kList]));
    // The frame numbers of entries 0 to 2, of four bytes each: long-term, missing, and short-term.
    EXPECT_EQ(Bytes(&record[kFrameNumbers], &record[kFrameNumbers + 12]),
              (Bytes{0x21, 0, 0, 0x80, 0, 0, 0, 0x80, 0, 0, 0, 0}));
}

TEST(H264GpuPictureParameters, ContainTheProfileThatTheApplicationChooses) {
    Bytes host(sizeof(HostH264Parameters));
    host[kOptions] = 0x80;  // there is an explicit profile
    // the application's number for a profile in two bits, and the engine's
    for (const auto& [index, code] : {std::pair{0, 0}, {1, 1}, {2, 2}, {3, 4}}) {
        host[kProfileAndLevel] = static_cast<uint8_t>(index << 6 | 41);  // with level 4.1
        EXPECT_EQ(Describe(host)[0], code);
    }
}

/// The standard's default scaling lists, in the order in which streams code them.
HostH264Matrices DefaultLists() {
    HostH264Matrices lists;
    lists.lists4x4.fill({6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42});
    for (auto& list : lists.lists8x8) std::iota(list.begin(), list.end(), uint8_t{6});
    return lists;
}

/// The engine needs the lists row by row. Applications pass them in the zigzag order of the stream, or
/// already sorted into rows without saying so. Factors usually rise along the zigzag scan, so lists that
/// never fall are taken to be in zigzag order.
TEST(H264ScalingLists, AreConvertedFromZigzagToRasterOrder) {
    const HostH264Matrices lists = DefaultLists();
    constexpr bool kIsZigzag = true;  // the application says so
    const HostH264Matrices sorted = SortScalingLists(lists, !kIsZigzag);
    const std::array<uint8_t, 16> rows{6, 13, 20, 28, 13, 20, 28, 32, 20, 28, 32, 37, 28, 32, 37, 42};
    for (const auto& list : sorted.lists4x4) EXPECT_EQ(list, rows);
    // Some places of an 8x8 block. Its factors are 6 plus the index in the zigzag scan.
    EXPECT_EQ(sorted.lists8x8[1][8], 6 + 2);
    EXPECT_EQ(sorted.lists8x8[1][7], 6 + 28);
    EXPECT_EQ(sorted.lists8x8[1][62], 6 + 62);
    EXPECT_EQ(OctetsOf(SortScalingLists(sorted, !kIsZigzag)), OctetsOf(sorted))
        << "their factors fall, so they are taken for rows";

    // Make one factor fall. The first two 4x4 lists and both 8x8 lists decide how all lists are taken.
    struct Case {
        const char* name;
        uint8_t& factor;      ///< gets the value 5, which is below all others
        bool isTakenForRows;  ///< whether the lists then stay as they are
    };
    HostH264Matrices changed = lists;
    const Case cases[] = {{"the first 4x4 list", changed.lists4x4[0][15], true},
                          {"the second 4x4 list", changed.lists4x4[1][1], true},
                          {"a later 4x4 list", changed.lists4x4[2][1], false},
                          {"the first 8x8 list", changed.lists8x8[0][63], true},
                          {"the second 8x8 list", changed.lists8x8[1][63], true}};
    for (const Case& test : cases) {
        changed = lists;
        test.factor = 5;
        EXPECT_EQ(OctetsOf(SortScalingLists(changed, !kIsZigzag)) == OctetsOf(changed), test.isTakenForRows)
            << test.name;
        EXPECT_NE(OctetsOf(SortScalingLists(changed, kIsZigzag)), OctetsOf(changed)) << test.name;
    }
}

/// Offsets in the picture parameters, in bytes: of the description of views, and of the current view in it.
constexpr size_t kViews = 230, kCurrentView = 2375;

/// The description of views, filled with values that differ, except for the number of views and the current
/// one.
Bytes ViewsOf(uint8_t viewsMinus1, uint16_t current) {
    Bytes host(sizeof(HostH264Views));
    for (size_t i = 0; i < host.size(); ++i) host[i] = static_cast<uint8_t>(i * 7 + i / 256);
    host[0] = viewsMinus1;
    host[kCurrentView - kViews] = static_cast<uint8_t>(current);
    host[kCurrentView + 1 - kViews] = static_cast<uint8_t>(current >> 8);
    return host;
}

/// The engine's description has the number of views, the ID of the first one, the index of the current one
/// (twice), and its four lists of references in other views.
TEST(H264StereoViews, PassInterViewReferencesOfTheCurrentViewToTheGpu) {
    const Bytes host = ViewsOf(1, 1);
    const auto described = DescribeViews(FromBytes<HostH264Views>(host));
    ASSERT_TRUE(described);
    // the value at an offset in the picture parameters
    const auto at = [&](size_t byte) { return host[byte - kViews]; };
    std::array<uint8_t, 140> expected{};
    expected[0] = 2;        // views
    expected[4] = at(231);  // view_id of the first view, in two bytes
    expected[5] = at(232);
    expected[8] = expected[10] = 1;  // the current view
    // Each of the engine's lists has a count of two bytes, and 15 references. The application's four lists
    // begin at these offsets.
    size_t list = 12;
    for (const size_t start : {263, 791, 1319, 1847}) {
        // a count of one byte for each of 16 views, then the references of each view
        constexpr size_t kView = 1, kReferences = 16, kBytesOfView = 32;
        expected[list] = at(start + kView);
        // Of a view's references, the engine gets as many as there are views: two, of two bytes each.
        for (size_t i = 0; i < 4; ++i) {
            expected[list + 2 + i] = at(start + kReferences + kBytesOfView * kView + i);
        }
        list += 32;
    }
    EXPECT_EQ(OctetsOf(*described), expected);
}

TEST(H264StereoViews, AreRefusedIfTheCurrentViewDoesNotExist) {
    const auto describe = [](uint8_t viewsMinus1, uint16_t current) {
        return DescribeViews(FromBytes<HostH264Views>(ViewsOf(viewsMinus1, current)));
    };
    EXPECT_FALSE(describe(1, 2)) << "the third of two views";
    EXPECT_FALSE(describe(255, 16)) << "the parameters have lists for only 16 views";
    EXPECT_FALSE(describe(1, 0x100)) << "the index has two bytes";
    const auto all = describe(255, 15);
    ASSERT_TRUE(all);
    EXPECT_EQ(all->viewCount, 256U);
    EXPECT_NE(all->references[3].views[14], 0) << "the last reference of the last list is missing";
}

/// Applications should give the height of the frame, but some give that of a field. If the stream may have
/// fields, the function guesses by the stream's size so far.
TEST(H264FrameSize, IsCorrectWhenTheApplicationGivesTheHeightOfAField) {
    struct Case {
        uint32_t mbsWide, mbsHigh;  ///< the size that the application gives, in macroblocks
        bool frameMbsOnly;          ///< the stream has no fields
        H264FrameSize current;      ///< the stream's size so far
        H264FrameSize expected;
        uint64_t mostRows = 1088;  ///< for which the target has memory
    };
    const Case cases[] = {
        // without fields, the given size is right
        {120, 68, true, {1920, 1080}, {1920, 1088}},
        {120, 34, true, {1920, 1088}, {1920, 544}},
        // half the stream's height is that of a field
        {120, 34, false, {1920, 1088}, {1920, 1088}},
        // in another size than before, a picture at least twice as wide as high is a field
        {120, 34, false, {1920, 1080}, {1920, 1088}},
        {45, 18, false, {1920, 1088}, {720, 576}},
        // these are frames
        {120, 68, false, {1920, 1080}, {1920, 1088}},
        {120, 51, false, {1920, 816}, {1920, 816}},
        {45, 36, false, {1920, 1088}, {720, 576}},
        // the target has too little memory for twice the rows, so these are frames, too
        {120, 52, false, {1920, 816}, {1920, 832}},
        {45, 18, false, {720, 576}, {720, 288}, 288},
    };
    for (const Case& test : cases) {
        HostH264Parameters host;
        host.widthInMbsMinus1 = static_cast<uint16_t>(test.mbsWide - 1);
        host.heightInMbsMinus1 = static_cast<uint16_t>(test.mbsHigh - 1);
        host.flags.frameMbsOnly = test.frameMbsOnly;
        const H264FrameSize size = GetFrameSize(host, test.current, test.mostRows);
        EXPECT_EQ(size, test.expected) << size.width << " x " << size.height;
    }
}

}  // namespace
}  // namespace mmd::h264_records_test
