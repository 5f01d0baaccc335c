// What ./run shows: a simulated host that loads the library and puts it to work.

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <stdexcept>
#include <utility>
#include <vector>

#include "adapter_facts.h"
#include "encode_show.h"
#include "enhancement_show.h"
#include "frame_show.h"
#include "instruments.h"
#include "overlay_show.h"
#include "picture_file.h"
#include "restoration_show.h"
#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/macroblock_clip.h"
#include "steady_show.h"
#include "test_bars.h"
#include "window_show.h"

namespace {

namespace fs = std::filesystem;

struct Film {
    const char* title;
    const char* clip;
    const char* folder;
    SampleRange range{};
    bool isParsed = false;  ///< by the application, which sends macroblocks
    bool isNew = false;     ///< needs a newer GPU
};
constexpr Film kFilms[] = {
    {"H.264", "h264_main.h264", "h264"},
    {"HEVC", "hevc_main.hevc", "hevc"},
    {"HEVC, 10 bits", "hevc_main10.hevc", "hevc10", {.bitDepth = 10}},
    {"Motion JPEG", "jpeg_420.mjpeg", "jpeg", {.isPhoto = true}},
    {"MPEG-2", "mpeg2_main.m2v", "mpeg2"},
    {"MPEG-2, parsed", "mpeg2_mixture.m2v", "mpeg2_parsed", {}, true},
    {"MPEG-4", "mpeg4_main.m4v", "mpeg4"},
    {.title = "VP9", .clip = "vp9_main.vp9", .folder = "vp9", .isNew = true},
    {"VP9, 10 bits", "vp9_ten_bits.vp9", "vp9_10", {.bitDepth = 10}, false, true},
    {.title = "AV1", .clip = "av1_main.av1", .folder = "av1", .isNew = true},
    {.title = "AV1, film grain", .clip = "av1_grain.av1", .folder = "av1_grain", .isNew = true},
};

/// What the user of this computer has chosen, for libraries that are loaded from now on.
class Computer {
public:
    Computer(const fs::path& path, const char* description) {
        std::ofstream(path) << description;
        setenv("MMD_MACHINE", path.c_str(), 1);
    }
    Computer(const Computer&) = delete;
    Computer& operator=(const Computer&) = delete;
    ~Computer() { unsetenv("MMD_MACHINE"); }
};

/// A display driver that has loaded the library's file and opened an adapter with it.
class Driver {
public:
    Driver(const char* path, const sim::Chip& chip) : description_{.chip = chip}, library_(path) {
        if (!library_) throw std::runtime_error(library_.Error());
        mmd::MmdllHostRecord callbacks = dx9_.Callbacks();
        dx9_.SetEntries(library_.TakeEntries(callbacks));
        const mmd::HostAdapterRecordA a = sim::MakeAdapterRecordA(description_);
        const mmd::HostAdapterRecordB b = sim::MakeAdapterRecordB(description_);
        const void* records[] = {nullptr, &b};
        adapter_ = dx9_.Entries().OpenAdapter(nullptr, &a, records);
        if (!adapter_) throw std::runtime_error("the library refuses the adapter");
    }
    Driver(const Driver&) = delete;
    Driver& operator=(const Driver&) = delete;
    ~Driver() {
        dx11_.CloseDevices();
        dx9_.CloseDevices();
        dx9_.Entries().CloseAdapter(adapter_);
    }

    sim::Dx9Device& OpenDevice() {
        sim::Dx9Device& device = dx9_.OpenDevice(adapter_);
        if (!device) throw std::runtime_error("the library refuses the device");
        return device;
    }

    sim::Dx11Device& OpenDx11Device() {
        const auto create = library_.Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice");
        const auto a = sim::MakeAdapterRecordA(description_);
        const auto b = sim::MakeAdapterRecordB(description_);
        sim::Dx11Device& device = dx11_.OpenDevice(create, a, b);
        if (!device) throw std::runtime_error("the library refuses the Direct3D 11 device");
        return device;
    }

private:
    const sim::HostDescription description_;
    const sim::LoadedLibrary library_;
    sim::Host host_{description_};
    sim::Dx9Host dx9_{host_};
    sim::Dx11Host dx11_{host_};
    mmd::AdapterCore* adapter_ = nullptr;
};

/// Decodes the film and writes each picture as a file.
template <typename Device>
std::vector<sim::Frame> Play(Device& device, const Film& film, const fs::path& folder) {
    fs::create_directories(folder);
    const sim::Clip clip = film.isParsed ? sim::MakeMacroblockClip(sim::LoadPictures(film.clip))
                                         : sim::OpenClip(film.clip);
    sim::ClipPlayer player(device, clip);
    const std::vector<sim::Frame> frames = player.Play();
    if (frames.size() < clip.order.size()) {
        throw std::runtime_error(std::string("the library could not decode ") + film.clip);
    }
    for (size_t i = 0; i < frames.size(); ++i) {
        char name[32];
        std::snprintf(name, sizeof(name), "%02zu.png", i);
        WritePicture(folder / name, frames[i], film.range);
    }
    std::printf("  %-15s %2zu pictures of %u x %u   %s\n", film.title, frames.size(), frames[0].width,
                frames[0].height, fs::relative(folder).c_str());
    return frames;
}

}  // namespace

int main() try {
    const fs::path pictures = MMD_PICTURES;
    fs::remove_all(pictures);
    fs::create_directories(pictures);

    std::printf(
        "This library is the video half of a display driver: for applications it decodes films,\n"
        "shows them in windows and on displays, makes their pictures better, and encodes them.\n"
        "Here it does so on a simulated computer. The pictures are in %s.\n\n",
        fs::relative(pictures).c_str());
    std::printf("The library opens an adapter of each GPU family:\n");
    PrintAdapterFacts(MMD_LIBRARY);

    std::printf("\nThe simulated GPU draws with the library's packets:\n");
    const fs::path bars = pictures / "test_bars.png";
    DrawTestBars(bars);
    std::printf("  colour bars                          %s\n\n", fs::relative(bars).c_str());

    std::printf("A simulated display driver loads %s and decodes films:\n",
                fs::relative(MMD_LIBRARY).c_str());
    std::vector<sim::Frame> first;
    for (const bool isNew : {false, true}) {
        Driver driver(MMD_LIBRARY, isNew ? sim::ChipFor(143, 40) : sim::kChip130);
        sim::Dx9Device& device = driver.OpenDevice();
        for (const Film& film : kFilms) {
            if (film.isNew != isNew) continue;
            auto frames = Play(device, film, pictures / film.folder);
            if (first.empty()) first = std::move(frames);
        }
    }

    std::printf("\nThe first film through Direct3D 11:\n");
    {
        Driver driver(MMD_LIBRARY, sim::kChip130);
        if (Play(driver.OpenDx11Device(), kFilms[0], pictures / "direct3d11") != first) {
            throw std::runtime_error("it differs from that through Direct3D 9");
        }
    }

    std::printf("\nApplications encode the film, nearly without loss, and the library decodes it again:\n");
    for (const EncodeShow& show : kEncodeShows) {
        Driver driver(MMD_LIBRARY, show.chip);
        const fs::path folder = pictures / show.folder;
        const size_t bytes = show.Run(driver.OpenDevice(), first, folder);
        std::printf("  %-28s %4zu KB   %s\n", show.title, bytes / 1024, fs::relative(folder).c_str());
    }

    std::printf("\nA media player shows it in its window, with a subtitle:\n");
    {
        Driver driver(MMD_LIBRARY, sim::kChip130);
        const fs::path folder = pictures / "window";
        const size_t shown = ShowInWindow(driver.OpenDevice(), sim::OpenClip(kFilms[0].clip), folder);
        std::printf("  %zu pictures, the last one in other colours    %s\n", shown,
                    fs::relative(folder).c_str());
    }

    std::printf("\nA Direct3D 11 application composes frames:\n");
    {
        const fs::path folder = pictures / "frames";
        fs::create_directories(folder);
        const Computer computer(folder / "computer.ini",
                                "[*\\DXVA]\n"
                                "QMXNextVideoSettings_NA = 1\n"
                                "FrameRateConv_ENABLE_DEF = 1\n");
        Driver driver(MMD_LIBRARY, sim::kChip130);
        sim::Dx11Device& device = driver.OpenDx11Device();
        ShowComposition(device, first, folder);
        ShowBrightLight(device, folder);
        ShowSmoothFilm(device, first, folder);
        std::printf("  streams together, bright light on a plain display, twice the frames   %s\n",
                    fs::relative(folder).c_str());
    }

    std::printf("\nAn application shows the first film on an overlay of the display:\n");
    {
        Driver driver(MMD_LIBRARY, sim::kChip130);
        ShowOverlay(driver.OpenDevice(), first, pictures / "overlay");
    }
    std::printf("  shown, next picture, over the edge, hidden   %s\n",
                fs::relative(pictures / "overlay").c_str());

    std::printf("\nPictures of the first film get better, before and after:\n");
    ShowRestoration(first, pictures / "restoration");
    std::printf("  fields, film, noise, detail, ringing, blocks, enlarged   %s\n",
                fs::relative(pictures / "restoration").c_str());

    std::printf("\nOthers get contrast and colour, and lose what compression has done, before and after:\n");
    ShowEnhancement(pictures / "enhancement");
    std::printf("  contrast, gamma, colours, whites, skin, colour edges, blocks, ringing, contours   %s\n",
                fs::relative(pictures / "enhancement").c_str());

    std::printf("\nA film of a shaking camera comes to rest:\n");
    ShowSteadiness(pictures / "steady");
    std::printf("  eight frames over each other         %s\n", fs::relative(pictures / "steady").c_str());

    std::printf("\nA device tells what it does:\n");
    ShowInstruments(pictures / "instruments");
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
