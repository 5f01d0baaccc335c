#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <type_traits>
#include <vector>

#include "addressing/tile_mode_addressing.h"
#include "frontend/d3d11/dxx_device.h"
#include "gpu/video_surface.h"
#include "mmd/adapter_fields.h"
#include "mmd/mjpeg_records.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/process.h"
#include "player/film.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/player/plain_decode.h"
#include "support/main_film.h"
#include "support/small_applications.h"
#include "videoproc/blit/video_process.h"

namespace mmd::layouts_test {
namespace {

// A setting makes the library store decode targets in the decode engine's own tiling ("1"), or with separate
// fields ("2"), instead of linearly.

/// The buffers of a picture in a Motion JPEG clip.
constexpr size_t kParameters = 0, kImage = 1;

/// Returns a field of `word`, by its first bit and its number of bits.
uint32_t Bits(uint32_t word, uint32_t first, uint32_t count) { return word >> first & ((1u << count) - 1); }

/// Computes addresses in tiled surfaces of a device's GPU.
class Tiles {
public:
    explicit Tiles(GpuDevice& device) {
        const AdapterInfo& info = InfoOf(device);
        constexpr uint32_t kMemoryBanks = 0x9D8, kAddressConfig = 0x263E;  // registers
        const uint32_t banks = device.ReadRegister(kMemoryBanks);
        const SurfaceAddressingCreateInput input{
            .engine = 10,  // the generation of the graphics engine
            .familyId = info.GetFamilyId(),
            .revision = info.GetRevisionId(),
            .client = {
                .allocate =
                    [](const AddressingMemRequest& request) { return ::operator new(request.byteCount); },
                .release = [](const AddressingMemRequest& request) { ::operator delete(request.memory); }},
            .configWord = device.ReadRegister(kAddressConfig),
            .bankCode = banks & 3,
            .rankCode = banks >> 2 & 1,
            .tileModeRegs = info.Hardware().TileModes().data(),
            .tileModeRegCount = static_cast<uint32_t>(info.Hardware().TileModes().size()),
            .macroModeRegs = info.Hardware().MacroTileModes().data(),
            .macroModeRegCount = static_cast<uint32_t>(info.Hardware().MacroTileModes().size())};
        EXPECT_EQ(CreateSurfaceAddressing(input, output_), AddressingStatus::Success);
    }

    /// Offset of a byte in a tiled plane whose elements have `bits` bits each.
    uint64_t AddressOf(const TileInfo& codes, TileType type, uint32_t bits, uint32_t pitch, uint32_t x,
                       uint32_t y) {
        // Computing a surface's tiling takes long, so keep the result for the next byte.
        const Key key{codes.banks,
                      codes.bankWidth,
                      codes.bankHeight,
                      codes.macroAspect,
                      codes.tileSplitBytes,
                      codes.pipeConfig,
                      static_cast<uint32_t>(type),
                      bits,
                      pitch};
        if (last_ && std::memcmp(&last_->first, &key, sizeof(key)) == 0)
            return AddressOf(last_->second, bits, x, y);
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
        last_ = &*surface;
        return AddressOf(last_->second, bits, x, y);
    }

    /// The offset of a byte in a plane that a message describes to the decode engine. `tiling` has several
    /// fields.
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

    static uint64_t AddressOf(const TiledSurface& surface, uint32_t bits, uint32_t x, uint32_t y) {
        return surface.AddressOf({.x = x * 8 / bits, .y = y}) / 8 + x % (bits / 8);
    }

    SurfaceAddressingCreateOutput output_;
    std::map<Key, TiledSurface> surfaces_;
    const std::pair<const Key, TiledSurface>* last_ = nullptr;
};

/// Address and tiling of a plane, from its descriptor for shaders.
struct PlaneInTiles {
    explicit PlaneInTiles(const HwSurface& plane)
        : address(plane.GetGpuAddress()),
          layoutWordA(plane.layoutWordA),
          bytesPerElement(plane.bytesPerElement),
          pitch(plane.pitch),
          format(plane.format) {}

    uint64_t address;
    uint32_t layoutWordA;  ///< the shape of the tiles, as shaders get it
    uint32_t bytesPerElement;
    uint32_t pitch;  ///< in elements
    HwFormat format;
};

/// The offset of a byte in a plane that a descriptor describes to the GPU's shaders.
uint64_t AddressIn(Tiles& tiles, const PlaneInTiles& plane, uint32_t x, uint32_t y) {
    const uint32_t word = plane.layoutWordA;
    const TileInfo codes{.banks = Bits(word, 0, 3),
                         .bankWidth = Bits(word, 3, 3),
                         .bankHeight = Bits(word, 6, 3),
                         .macroAspect = Bits(word, 9, 3),
                         .tileSplitBytes = Bits(word, 12, 4),
                         .pipeConfig = Bits(word, 20, 5)};
    const bool hasDwords = plane.format == HwFormat::TiledLuma || plane.format == HwFormat::TiledChroma;
    const uint32_t bits = hasDwords ? 32 : 8 * plane.bytesPerElement;
    return tiles.AddressOf(codes, TileType(Bits(word, 25, 3)), bits, plane.pitch * plane.bytesPerElement, x,
                           y);
}

/// Reads a tiled picture from the surface's memory. The result has the size of `like`.
sim::Frame ReadPicture(Tiles& tiles, VideoSurface& surface, std::span<const std::byte> memory,
                       const sim::Frame& like) {
    const bool isStacked = surface.GetFormat() == SurfaceFormat::NV12Stacked;
    // Reads byte x of line y in plane `index`. If the fields are stored separately, each has every second
    // line.
    const auto read = [&](size_t index, uint32_t x, uint32_t y) {
        const PlaneRole role = !isStacked ? PlaneRole::Frame
                               : y % 2    ? PlaneRole::BottomField
                                          : PlaneRole::TopField;
        const HwSurface& plane = *surface.GetPlane(role)->GetPlaneResource(index);
        const uint64_t at = AddressIn(tiles, PlaneInTiles(plane), x, isStacked ? y / 2 : y);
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

/// Opens a device of either host.
template <typename Device>
Device& Open(sim::Testbed& bed) {
    if constexpr (std::is_same_v<Device, sim::Dx11Device>)
        return bed.OpenDx11();
    else
        return bed.OpenDx9();
}

/// A device whose decode targets are tiled, with a simulated GPU that can access them. `tiling` is the
/// setting "1" or "2". Diagnostics write decoded pictures to the folder `logs`, if there is one.
template <typename Device>
struct TiledDeviceOf {
    TiledDeviceOf(const sim::Chip& chip, const char* tiling, const std::string& logs = {})
        : bed({.chip = chip,
               .settings = {{"HWWim_OverrideTiling", tiling},
                            {"WimDebugLogLevels", logs.empty() ? "0" : "000001"},  // files of pictures
                            {"LoggerDirectoryPath", logs}}}) {
        // These entries of the host's table keep macro tiles whole for elements of each size. Without them
        // the oldest GPUs split macro tiles.
        constexpr uint32_t kMacroThin = 4 << 2;  // tile mode
        constexpr uint32_t kWhole = 5 << 11;     // size above which tiles are split: 2 KiB
        for (const size_t entry : {10, 11, 12})
            mmd::adapter_b::kTileModes[entry].Put(bed.recordB, kMacroThin | kWhole);
        device = &Open<Device>(bed);
        tiles.emplace(*device->Library());
        auto engine = std::make_unique<sim::DecodeEngine>();
        engine->SetTileAddress(std::ref(*tiles));
        bed.gpu.SetEngine(sim::Engine::Decode, std::move(engine));
        // Shaders access the first byte of a plane first. Its address shows which plane they use.
        bed.gpu.GetMemory().SetTiles([this, plane = std::optional<PlaneInTiles>()](
                                         uint64_t address, uint32_t x, uint32_t y, uint32_t) mutable {
            if (x == 0 && y == 0) plane = FindPlane(address);
            return plane ? AddressIn(*tiles, *plane, x, y) : UINT64_MAX;
        });
    }

    VideoSurface& SurfaceOf(sim::SurfaceHandle handle) {
        if constexpr (std::is_same_v<Device, sim::Dx11Device>)
            return *Find<VideoSurface>(*device->PlaceOf(handle.resource));
        else
            return *Find<VideoSurface>(device->Facts(handle).library);
    }
    /// Gives the surface the layout that decoders give their targets, also if none decodes into it.
    void LayOut(sim::SurfaceHandle target, SurfaceFormat format) {
        const std::scoped_lock lock(tiledLock_);
        if (std::ranges::find(tiled, target) != tiled.end()) return;
        VideoSurface& surface = SurfaceOf(target);
        surface.DestroyPlanes();
        surface.SetFormat(format);
        ASSERT_EQ(surface.SetupAllocation(), Status::Ok);
        tiled.push_back(target);
        for (const PlaneInTiles& plane : PlanesOf(surface)) laidOut_.push_back(plane);
    }
    static std::vector<PlaneInTiles> PlanesOf(VideoSurface& surface) {
        std::vector<PlaneInTiles> planes;
        for (const PlaneRole role : {PlaneRole::Frame, PlaneRole::TopField, PlaneRole::BottomField})
            for (size_t i = 0; i < SurfaceView::kPlanes; ++i) {
                const SurfaceView* const view = surface.GetPlane(role);
                if (const HwSurface* const plane = view ? view->GetPlaneResource(i) : nullptr)
                    planes.emplace_back(*plane);
            }
        return planes;
    }
    std::optional<PlaneInTiles> FindPlane(uint64_t address) {
        const std::scoped_lock lock(tiledLock_);
        const auto findIn = [address](const std::vector<PlaneInTiles>& planes) {
            const auto found = std::ranges::find(planes, address, &PlaneInTiles::address);
            return found == planes.end() ? std::nullopt : std::optional(*found);
        };
        // The library may be rewriting the same descriptors, so copies come first.
        if (const auto plane = findIn(laidOut_)) return plane;
        for (const sim::SurfaceHandle handle : tiled)
            if (const auto plane = findIn(PlanesOf(SurfaceOf(handle)))) return plane;
        return {};
    }

    sim::Testbed bed;
    Device* device = nullptr;
    std::optional<Tiles> tiles;
    std::vector<sim::SurfaceHandle> tiled;  ///< tiled surfaces that the GPU's programs may use

private:
    std::mutex tiledLock_;  ///< delayed engines run on a thread of their own
    std::vector<PlaneInTiles> laidOut_;
};

using TiledDevice = TiledDeviceOf<sim::Dx9Device>;

/// A GPU, the setting for tiling, and the format that decode targets get by it.
struct Layout {
    sim::Chip chip;
    const char* setting;
    SurfaceFormat format;
};
constexpr Layout kLayouts[] = {
    {sim::kChip110, "1", SurfaceFormat::NV12Tiled}, {sim::kChip110, "2", SurfaceFormat::NV12Stacked},
    {sim::kChip130, "1", SurfaceFormat::NV12Tiled}, {sim::kChip130, "2", SurfaceFormat::NV12Stacked},
    {sim::kChip135, "1", SurfaceFormat::NV12Tiled}, {sim::kChip135, "2", SurfaceFormat::NV12Stacked}};

/// Decodes the clip's first pictures in each layout. Calls `check` with the device, a target, its expected
/// picture, and the picture's index.
template <typename Check>
void InEachLayout(int pictures, const Check& check) {
    const TestVideo& video = TestVideo::Get("h264_main.h264");
    for (const auto& [chip, setting, format] : kLayouts) {
        SCOPED_TRACE(std::to_string(chip.family) + " with " + setting);
        TiledDevice tiled(chip, setting);
        sim::ClipPlayer player(*tiled.device, video.clip);
        for (int i = 0; i < pictures; ++i) {
            const sim::Frame& expected = video.frames.at(player.Next().shown);
            const sim::SurfaceHandle target = player.NextTarget();
            ASSERT_EQ(player.DecodeNext(), 0u);
            ASSERT_EQ(tiled.SurfaceOf(target).GetFormat(), format);
            SCOPED_TRACE(i);
            check(tiled, target, expected, i);
            if (testing::Test::HasFatalFailure()) return;
        }
    }
}

TEST(TiledDecodeTargets, ContainTheDecodedPictures) {
    InEachLayout(4, [](TiledDevice& tiled, sim::SurfaceHandle target, const sim::Frame& expected, int) {
        ASSERT_TRUE(ReadPicture(*tiled.tiles, tiled.SurfaceOf(target), tiled.device->View(target).bytes,
                                expected) == expected);
    });
}

/// An application's lock of a decode target. `view` is the linear picture that the application gets.
struct Lock {
    Lock(TiledDevice& device, sim::SurfaceHandle surface, uint32_t flags = 0)
        : entries(device.bed.Entries()),
          library(device.device->Library()),
          ticket(device.device->Facts(surface).library),
          layout(device.device->Facts(surface).layout) {
        HostLockArguments lock{.flags = flags};
        EXPECT_EQ(entries.LockSurface(library, ticket, &lock), 0u);
        EXPECT_EQ(lock.pitch, layout.Pitch());
        if (lock.data)
            view = {layout, {static_cast<std::byte*>(lock.data), size_t{layout.Pitch()} * layout.Rows()}};
    }
    ~Lock() { EXPECT_EQ(entries.UnlockSurface(library, ticket, this), 0u); }

    const MmdllEntryTable& entries;
    GpuDevice* const library;
    const Ticket ticket;
    const sim::SurfaceLayout layout;
    sim::SurfaceView view;
};

/// The host can't read tiled surfaces, so the library converts them. Changes by the application are written
/// back.
TEST(TiledDecodeTargets, AreLinearForApplicationsThatLockThem) {
    InEachLayout(3, [](TiledDevice& tiled, sim::SurfaceHandle target, const sim::Frame& expected, int i) {
        tiled.tiled = {target};
        {
            const Lock lock(tiled, target, HostLockArguments::kReadOnly);
            ASSERT_FALSE(lock.view.bytes.empty());
            EXPECT_TRUE(sim::ReadFrame(lock.view, expected.width, expected.height) == expected);
        }
        if (i < 2) return;              // the next pictures refer to this one, so it mustn't change
        sim::Frame changed = expected;  // with other values in a part of row 77
        {
            const Lock lock(tiled, target);
            for (uint32_t x = 0; x < 100; ++x) {
                lock.view.Row(0, 77)[x] = std::byte(x);
                changed.planes[0][size_t{77} * changed.width + x] = static_cast<uint16_t>(x);
            }
        }
        EXPECT_TRUE(ReadPicture(*tiled.tiles, tiled.SurfaceOf(target), tiled.device->View(target).bytes,
                                expected) == changed);
    });
}

/// The host leaves copies and fills of tiled surfaces to the library.
TEST(TiledDecodeTargets, CanBeCopiedAndFilled) {
    const TestVideo& video = TestVideo::Get("h264_main.h264");
    const sim::Frame& picture = video.frames.at(video.clip.pictures[0].shown);
    for (const auto& [chip, setting, format] : kLayouts) {
        SCOPED_TRACE(std::to_string(chip.family) + " with " + setting);
        TiledDevice tiled(chip, setting);
        tiled.bed.gpu.Delay({sim::Engine::Decode});  // graphics has to wait for the picture
        sim::Dx9Device& device = *tiled.device;
        const MmdllEntryTable& entries = tiled.bed.Entries();
        sim::ClipPlayer player(device, video.clip);
        const sim::SurfaceHandle target = player.NextTarget();
        ASSERT_EQ(player.DecodeNext(), 0u);
        tiled.tiled = {target};
        const sim::SurfaceLayout& layout = device.Facts(target).layout;
        const sim::SurfaceHandle plain =
            device.CreateSurface({.width = layout.width, .height = layout.height});
        const HostRect whole{0, 0, static_cast<int32_t>(layout.width), static_cast<int32_t>(layout.height)};
        const auto copy = [&](sim::SurfaceHandle to, sim::SurfaceHandle from) {
            const HostBltRequest request{.sourceRect = whole,
                                         .source = device.Facts(from).library,
                                         .destinationRect = whole,
                                         .destination = device.Facts(to).library};
            HostRequestResult result{.result = 99};  // the library must replace this value
            EXPECT_EQ(entries.BltSurface(device.Library(), &request, &result), 0u);
            return result.result;
        };
        const auto read = [&] {
            return ReadPicture(*tiled.tiles, tiled.SurfaceOf(target), device.View(target).bytes, picture);
        };
        // Copy the target to a linear surface.
        EXPECT_EQ(copy(plain, target), 0u);
        EXPECT_TRUE(sim::ReadFrame(device.View(plain), picture.width, picture.height) == picture);

        // Fill a part of the target with one colour: Y 0x51, Cb 0xF0 and Cr 0x5A.
        constexpr HostRect kPart{64, 32, 128, 96};
        const HostFillRequest fill{.rect = &kPart,
                                   .resource = target.resource,
                                   .subresource = target.subresource,
                                   .color = 0x51F05A};
        HostRequestResult result{.result = 99};
        EXPECT_EQ(entries.ColorFillSurface(device.Library(), &fill, &result), 0u);
        EXPECT_EQ(result.result, 0u);
        sim::Frame filled = picture;
        for (size_t plane = 0; plane < 3; ++plane) {
            const int32_t size = plane == 0 ? 1 : 2;
            for (int32_t y = kPart.top / size; y < kPart.bottom / size; ++y)
                for (int32_t x = kPart.left / size; x < kPart.right / size; ++x)
                    filled.planes[plane][static_cast<size_t>(y) * picture.width / static_cast<size_t>(size) +
                                         static_cast<size_t>(x)] =
                        static_cast<uint16_t>(fill.color >> (16 - 8 * plane) & 0xFF);
        }
        EXPECT_TRUE(read() == filled);
        // Copy the linear surface back.
        EXPECT_EQ(copy(target, plain), 0u);
        EXPECT_TRUE(read() == picture);

        // Copies between surfaces of different chroma siting resample chroma, and must leave luma as it is.
        tiled.SurfaceOf(plain).SetChromaSiting(ChromaSiting::Left);
        tiled.SurfaceOf(target).SetChromaSiting(ChromaSiting::Middle);
        const SurfaceRect all = WholeRect(tiled.SurfaceOf(plain));
        BlitParams params{.target = all};
        AddSamples(params, {{.surface = &tiled.SurfaceOf(plain), .source = all, .destination = all}});
        EXPECT_EQ(VideoProcess(*device.Library()).Blit(tiled.SurfaceOf(target), params), Status::Ok);
        EXPECT_TRUE(read().planes[0] == picture.planes[0]);
    }
}

/// Plays videos and photographs with linear and with tiled targets, while one of the GPU's engines is late.
/// Fails if what the display shows differs.
template <typename Device>
void ExpectSamePicturesWhenAnEngineIsLate() {
    using Engines = std::set<sim::Engine>;
    constexpr size_t kPictures = 3;
    for (const sim::Clip* const video : {&MainClip(), &JpegClip420()}) {
        for (const auto& [chip, setting, format] : kLayouts) {
            // On Direct3D 11, family 135 has tiles of single bytes, which the simulated host's tables lack.
            if (std::is_same_v<Device, sim::Dx11Device> && chip.family != 130) continue;
            SCOPED_TRACE(std::to_string(chip.family) + " with " + setting);
            sim::Testbed plain({.chip = chip});
            Device& device = Open<Device>(plain);
            if (!sim::IsOffered(device, video->stream)) continue;
            // Checksums of what is shown with linear targets, and an engine that isn't late.
            const std::vector<uint64_t> expected = PlayAndHash(device, *video, kPictures);
            EXPECT_FALSE(expected.empty());
            for (const Engines& late :
                 {Engines{sim::Engine::Graphics}, {sim::Engine::Decode, sim::Engine::Jpeg}}) {
                TiledDeviceOf<Device> tiled(chip, setting);
                tiled.bed.gpu.Delay(late, std::chrono::milliseconds{1});
                const auto layOut = [&, target = format](sim::SurfaceHandle surface) {
                    tiled.LayOut(surface, target);
                };
                EXPECT_EQ(PlayAndHash(*tiled.device, *video, kPictures, layOut), expected) << late.size();
            }
        }
    }
}

TEST(TiledDecodeTargets, AreShownOnlyAfterDecodingHasFinished) {
    ExpectSamePicturesWhenAnEngineIsLate<sim::Dx9Device>();
    ExpectSamePicturesWhenAnEngineIsLate<sim::Dx11Device>();
}

TEST(TiledDecodeTargets, AreSavedAsLinearPicturesByDiagnostics) {
    namespace fs = std::filesystem;
    const TestVideo& video = TestVideo::Get("h264_main.h264");
    const sim::Frame& picture = video.frames.at(video.clip.pictures[0].shown);
    const std::string folder =
        testing::TempDir() + "layouts_test_" + std::to_string(platform::CurrentProcess().id) + "/";
    for (const auto& [chip, setting, format] : kLayouts) {
        SCOPED_TRACE(std::to_string(chip.family) + " with " + setting);
        fs::create_directories(folder);
        {
            TiledDevice tiled(chip, setting, folder);
            sim::ClipPlayer player(*tiled.device, video.clip);
            tiled.tiled = {player.NextTarget()};
            ASSERT_EQ(player.DecodeNext(), 0u);
        }
        // Diagnostics have written one file, which begins with linear luma.
        std::vector<fs::path> files;
        for (const auto& file : fs::directory_iterator(folder)) files.push_back(file.path());
        ASSERT_EQ(files.size(), 1u);
        std::ifstream file(files[0], std::ios::binary);
        const std::string bytes{std::istreambuf_iterator<char>(file), {}};
        const std::vector<uint16_t>& luma = picture.planes[0];
        ASSERT_GT(bytes.size(), luma.size());
        EXPECT_TRUE(std::equal(luma.begin(), luma.end(), bytes.begin(), [](uint16_t sample, char byte) {
            return sample == static_cast<uint8_t>(byte);
        }));
        fs::remove_all(folder);
    }
}

/// Cameras may send the two fields of a frame as separate images, whose lines the library has to weave into
/// the tiled target.
TEST(TiledDecodeTargets, ContainBothFieldsOfSeparateJpegImages) {
    for (const char* const name : {"jpeg_420.mjpeg", "jpeg_422.mjpeg"}) {
        const sim::Clip video = sim::OpenClip(name);
        const std::array images{&video.pictures.front(), &video.pictures.back()};
        const uint32_t width = images[0]->width, height = images[0]->height;
        const std::array fields{sim::DecodeJpeg(images[0]->buffers[kImage].data),
                                sim::DecodeJpeg(images[1]->buffers[kImage].data)};
        for (const auto& [chip, setting, format] : kLayouts) {
            SCOPED_TRACE(std::string(name) + " on " + std::to_string(chip.family) + " with " + setting);
            TiledDevice tiled(chip, setting);
            sim::Dx9Device& device = *tiled.device;
            if (!sim::IsOffered(device, video.stream)) continue;
            sim::VideoDecoder decoder(device, video.stream, width, 2 * height);
            const sim::SurfaceHandle target =
                device.CreateSurface({.width = width, .height = 2 * height, .use = sim::Use::DecodeTarget});
            tiled.LayOut(target, format);
            VideoSurface& surface = tiled.SurfaceOf(target);
            for (const size_t field : {0, 1}) {
                sim::PictureBuffers buffers = images[field]->buffers;
                buffers[kParameters].data[offsetof(HostMjpegParameters, structure)] = std::byte(
                    field == 0 ? HostMjpegParameters::kTopField : HostMjpegParameters::kBottomField);
                ASSERT_EQ(decoder.Decode(target, buffers), 0u);
            }
            // Read the target. Its even lines must be those of the first image, and its odd lines those of
            // the second.
            sim::Frame like{.width = width, .height = 2 * height, .planes = {}};
            like.planes[0].resize(size_t{width} * 2 * height);
            like.planes[1].resize(size_t{(width + 1) / 2} * height);
            like.planes[2] = like.planes[1];
            const sim::Frame frame = ReadPicture(*tiled.tiles, surface, device.View(target).bytes, like);
            for (uint32_t y = 0; y < 2 * height; ++y) {
                const auto line = [&](const sim::Frame& from, uint32_t row) {
                    return std::span(from.planes[0]).subspan(size_t{row} * width, width);
                };
                ASSERT_TRUE(std::ranges::equal(line(frame, y), line(fields[y % 2], y / 2))) << y;
            }
        }
    }
}

}  // namespace
}  // namespace mmd::layouts_test
