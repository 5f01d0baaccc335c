#include "compute/sharing.h"

#include "compute/compute_bed.h"
#include "compute/copy_fill.h"

namespace mmd::sharing_test {
namespace {

TEST(Sharing, ShowsSurfacesOfTheHostsApplications) {
    constexpr uint64_t kResource = 0x1234;
    ComputeBed bed;
    const auto share = [&](VideoSurface* surface) {
        return ZupCreateMemFromD3D11Resource(&bed.context, surface, kResource);
    };
    EXPECT_EQ(share(nullptr).status, ZupStatus::InvalidD3d11Resource);
    const OwnedSurface video = bed.Make(64, 32, SurfaceFormat::P010);
    EXPECT_EQ(ZupCreateMemFromD3D11Resource(&bed.context, video.get(), 0).status,
              ZupStatus::InvalidD3d11Resource);
    EXPECT_EQ(ZupCreateMemFromD3D11Resource(nullptr, video.get(), 1).status, ZupStatus::InvalidContext);
    const auto p010 = share(video.get()).object;
    ASSERT_TRUE(p010 && p010->Planes().size() == 2);
    EXPECT_EQ(p010->format, (ZupImageFormat{ZupChannelOrder::P010, ZupChannelType::UnormInt16}));
    EXPECT_EQ(p010->Planes()[1].format.order, ZupChannelOrder::RG);
    EXPECT_EQ(p010->Planes()[1].desc.width, 32u);

    const OwnedSurface screen = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    {
        const auto image = share(screen.get()).object;
        ASSERT_TRUE(image && image->IsShared());
        constexpr std::array<float, 4> kRed{1, 0, 0, 1};
        constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
        ASSERT_EQ(ZupEnqueueFillImage(*image, &bed.queue, kRed.data(), kOrigin.data(), kAll.data(), {}),
                  ZupStatus::Success);
    }
    const std::vector<std::byte> pixels = bed.Read(*screen);
    EXPECT_EQ(pixels[0], std::byte{0}) << "blue comes first";
    EXPECT_EQ(pixels[2], std::byte{255});
    EXPECT_EQ(screen->Blobs().Blob(0)[1], std::byte{1});
    const OwnedSurface other = bed.Make(64, 32, SurfaceFormat::UYVY);
    EXPECT_EQ(share(other.get()).status, ZupStatus::OutOfResources);
}

}  // namespace
}  // namespace mmd::sharing_test
