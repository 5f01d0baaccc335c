#include <array>
#include <gtest/gtest.h>
#include <map>

#include "addressing/tile_mode_addressing.h"
#include "gpu/video_surface.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "player/film.h"
#include "simulator/gpu/engines/decode_engine.h"

namespace mmd::layouts_test {
namespace {

uint32_t Bits(uint32_t word, uint32_t first, uint32_t count) { return word >> first & ((1u << count) - 1); }

/// The tiles of a device's GPU.
class Tiles {
public:
    explicit Tiles(MmdDeviceBase& device) {
        const AdapterInfo& info = device.Adapter().Info();
        const uint32_t banks = device.QueryKernelWord(0x9D8);
        const SurfaceAddressingCreateInput input{
            .engine = 10,
            .familyId = info.GetFamilyId(),
            .revision = info.GetRevisionId(),
            .client = {
                .allocate =
                    [](const AddressingMemRequest& request) { return ::operator new(request.byteCount); },
                .release = [](const AddressingMemRequest& request) { ::operator delete(request.memory); }},
            .configWord = device.QueryKernelWord(0x263E),
            .bankCode = banks & 3,
            .rankCode = banks >> 2 & 1,
            .tileModeRegs = info.GetHwArrayA().data(),
            .tileModeRegCount = static_cast<uint32_t>(info.GetHwArrayA().size()),
            .macroModeRegs = info.GetHwArrayB().data(),
            .macroModeRegCount = static_cast<uint32_t>(info.GetHwArrayB().size())};
        EXPECT_EQ(CreateSurfaceAddressing(input, output_), AddressingStatus::Success);
    }

    /// A byte's offset in a plane of elements with `bits` bits each.
    uint64_t AddressOf(const TileInfo& codes, TileType type, uint32_t bits, uint32_t pitch, uint32_t x,
                       uint32_t y) {
        const Key key{codes.banks,
                      codes.bankWidth,
                      codes.bankHeight,
                      codes.macroAspect,
                      codes.tileSplitBytes,
                      codes.pipeConfig,
                      static_cast<uint32_t>(type),
                      bits,
                      pitch};
        auto surface = surfaces_.find(key);
        if (surface == surfaces_.end()) {
            const auto& library = dynamic_cast<const TileModeAddressing&>(*output_.library);
            constexpr uint32_t kEnoughRows = 8192;
            PixelSurface shape{.bpp = bits,
                               .pitch = pitch * 8 / bits,
                               .height = kEnoughRows,
                               .tileMode = TileMode::MacroThin,
                               .tileType = type};
            EXPECT_EQ(library.RegisterFieldsToTileInfo(codes, shape.tileInfo), AddressingStatus::Success);
            surface = surfaces_.emplace(key, library.OpenTiledSurface(shape).value()).first;
        }
        return surface->second.AddressOf({.x = x * 8 / bits, .y = y}) / 8 + x % (bits / 8);
    }

    /// As the engine is told in a message.
    uint64_t operator()(const sim::TiledPlane& plane, uint32_t x, uint32_t y) {
        constexpr uint32_t kDwordTiles = 3;
        const uint32_t word = plane.tiling;
        const TileInfo codes{.banks = Bits(word, 9, 3),
                             .bankWidth = Bits(word, 0, 3),
                             .bankHeight = Bits(word, 3, 3),
                             .macroAspect = Bits(word, 6, 3),
                             .tileSplitBytes = Bits(word, 17, 3),
                             .pipeConfig = Bits(word, 12, 5)};
        const uint32_t bits = plane.mode == kDwordTiles ? 32 : plane.isChroma ? 16 : 8;
        return AddressOf(codes, TileType(Bits(word, 20, 3)), bits, plane.pitch, x, y);
    }

private:
    using Key = std::array<uint32_t, 9>;

    SurfaceAddressingCreateOutput output_;
    std::map<Key, TiledSurface> surfaces_;
};

/// Reads a decoded picture as the GPU's programs do, who know its planes' descriptors.
sim::Frame ReadPicture(Tiles& tiles, VideoSurface& surface, std::span<const std::byte> memory,
                       const sim::Frame& like) {
    const bool isStacked = surface.GetFormat() == SurfaceFormat::NV12Stacked;
    const auto read = [&](size_t index, uint32_t x, uint32_t y) {
        const PlaneRole role = !isStacked ? PlaneRole::Frame
                               : y % 2    ? PlaneRole::BottomField
                                          : PlaneRole::TopField;
        const HwSurface& plane = *surface.GetPlane(role)->GetPlaneResource(index);
        const uint32_t word = plane.layoutWordA;
        const TileInfo codes{.banks = Bits(word, 0, 3),
                             .bankWidth = Bits(word, 3, 3),
                             .bankHeight = Bits(word, 6, 3),
                             .macroAspect = Bits(word, 9, 3),
                             .tileSplitBytes = Bits(word, 12, 4),
                             .pipeConfig = Bits(word, 20, 5)};
        const bool hasDwords = plane.format == HwFormat::TiledLuma || plane.format == HwFormat::TiledChroma;
        const uint32_t bits = hasDwords ? 32 : 8 * plane.bytesPerElement;
        const uint64_t at = tiles.AddressOf(codes, TileType(Bits(word, 25, 3)), bits,
                                            plane.pitch * plane.bytesPerElement, x, isStacked ? y / 2 : y);
        return std::to_integer<uint16_t>(memory[plane.offset + at]);
    };
    sim::Frame frame = like;
    for (uint32_t y = 0; y < like.height; ++y) {
        for (uint32_t x = 0; x < like.width; ++x) frame.planes[0][y * like.width + x] = read(0, x, y);
    }
    const uint32_t width = (like.width + 1) / 2;
    for (uint32_t y = 0; y < (like.height + 1) / 2; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            frame.planes[1][y * width + x] = read(1, 2 * x, y);
            frame.planes[2][y * width + x] = read(1, 2 * x + 1, y);
        }
    }
    return frame;
}

/// The settings have the library lay out decode targets in the engine's own ways.
TEST(Layouts, OfTheEnginesOwnHoldPictures) {
    const Film& film = Film::Get("h264_main.h264");
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip135}) {
        for (const auto& [tiling, format] :
             {std::pair("1", SurfaceFormat::NV12Tiled), {"2", SurfaceFormat::NV12Stacked}}) {
            SCOPED_TRACE(std::to_string(chip.family) + " with " + tiling);
            sim::Testbed bed({.chip = chip, .settings = {{"HWWim_OverrideTiling", tiling}}});
            // Macro tiles for pictures, not split. Without such an entry the smallest parts are taken.
            constexpr size_t kTileModes = 0xC10, kEntry = 10;
            constexpr uint32_t kMacroThin = 4 << 2;
            bed.recordB.Put(kTileModes + kEntry * sizeof(uint32_t), kMacroThin);
            sim::Dx9Device& device = bed.OpenDx9();
            Tiles tiles(*device.Library());
            auto engine = std::make_unique<sim::DecodeEngine>();
            engine->SetTileAddress(std::ref(tiles));
            bed.gpu.SetEngine(sim::Engine::Decode, std::move(engine));

            sim::ClipPlayer player(device, film.clip);
            for (int i = 0; i < 4; ++i) {
                const sim::Frame& expected = film.frames.at(player.Next().shown);
                const sim::SurfaceHandle target = player.NextTarget();
                ASSERT_EQ(player.DecodeNext(), 0u);
                VideoSurface& surface = *Find<VideoSurface>(device.Facts(target).library);
                ASSERT_EQ(surface.GetFormat(), format);
                ASSERT_TRUE(ReadPicture(tiles, surface, device.View(target).bytes, expected) == expected)
                    << i;
            }
        }
    }
}

}  // namespace
}  // namespace mmd::layouts_test
