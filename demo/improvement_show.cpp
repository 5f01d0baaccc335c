/*
 * Shows what settings of the library do to a film that was damaged to suit them. Each table entry
 * joins a function that degrades the film with the settings that correct it, a detail to show and
 * a chip. The film is a still scene, and Play runs it through a player twice, on a new computer
 * each time: with the correction off, then on, until the window changes. Two modes that
 * demonstrate the processing follow, on a noisy film with noise reduction.
 */
#include "improvement_show.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <iterator>
#include <numbers>
#include <span>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "bench/quality/damage.h"
#include "bench/quality/scenes.h"
#include "computer.h"
#include "picture_file.h"
#include "player.h"

namespace {

using quality::Scene;

// Used for the damage and for the setting in the table, so that both have the same size.
constexpr int kTurn = 30;  ///< rotation of the hue, in degrees

/// A section of the page: how a film is degraded, and the settings that correct it.
struct Improvement {
    const char* file;
    const char* title;
    const char* sentence;
    // Must not be empty, and the main switch has to come first: Play sets this one to 0 for the
    // picture without the improvement, and leaves the others out.
    Computer::Settings settings;
    // Gets a copy of the film, so the damage doesn't add up from picture to picture.
    std::function<sim::Frame(sim::Frame film, uint32_t picture)> spoil;
    mmd::HostRect part = Player::kUsual.Whole();  ///< detail that the page shows
    sim::Chip chip = sim::kChip120;
};

// Details of the landscape: a face in front of a fence, its hair, the top of a roof, and the sky.
constexpr mmd::HostRect kFace{330, 130, 630, 299}, kHair{420, 150, 520, 206}, kRoof{95, 60, 151, 91},
    kSky{30, 0, 230, 112};

/// Ways to degrade a film; `picture` is the number of the picture. This one changes nothing.
sim::Frame Keep(sim::Frame film, uint32_t) { return film; }
// This is the only damage that depends on the number of the picture; the others treat all pictures
// alike.
sim::Frame AddNoise(sim::Frame film, uint32_t picture) {
    return quality::AddNoise(std::move(film), 8, picture);
}
sim::Frame Soften(sim::Frame film, uint32_t) { return quality::Soften(std::move(film), 0.7f); }
sim::Frame MakeBlocks(sim::Frame film, uint32_t) { return quality::CodeCoarsely(std::move(film), 5); }
sim::Frame MakeRings(sim::Frame film, uint32_t) {
    // Only luma is taken from the coded copy, so the colours stay undamaged.
    film.planes[0] = quality::CodeCoarsely(film, 3).planes[0];
    return film;
}
sim::Frame MakeSteps(sim::Frame film, uint32_t) { return quality::DropLevels(std::move(film), 32); }

/// Shifts chroma by a sample to the right, as old tapes have it.
sim::Frame ShiftColors(sim::Frame film, uint32_t) {
    // Copying backwards is needed because source and target overlap. The plane is moved as a
    // single run: the first sample of a row comes from the end of the row above, and the very
    // first one stays.
    constexpr size_t kShift = 1;
    for (size_t plane = 1; plane < 3; ++plane)
        std::ranges::copy_backward(std::span(film.planes[plane]).first(film.planes[plane].size() - kShift),
                                   film.planes[plane].end());
    return film;
}
sim::Frame TurnColors(sim::Frame film, uint32_t) {
    constexpr float kAngle = -kTurn * std::numbers::pi_v<float> / 180;
    for (size_t i = 0; i < film.planes[1].size(); ++i) {
        uint16_t &u = film.planes[1][i], &v = film.planes[2][i];
        // Both values are read before either is written, as each result needs the two old ones.
        // Chroma is turned around its neutral point, 128, and the extra half rounds when the
        // fraction is cut off. With u = 168 and v = 128, the result is 163 and 108.
        const float x = static_cast<float>(u) - 128, y = static_cast<float>(v) - 128;
        u = static_cast<uint16_t>(128.5f + x * std::cos(kAngle) - y * std::sin(kAngle));
        v = static_cast<uint16_t>(128.5f + x * std::sin(kAngle) + y * std::cos(kAngle));
    }
    return film;
}
sim::Frame TintGreen(sim::Frame film, uint32_t) {
    // Less of the red difference moves all colours towards green, and grey as well.
    for (uint16_t& value : film.planes[2]) value = static_cast<uint16_t>(value - 10);
    return film;
}

// Maps black, 16, to kBlack and scales the rest. Dim<66, 55> turns 16 to 235 into 66 to 186, a
// dull picture; Dim<16, 40> turns it into 16 to 103, a dark one. They are template parameters
// because the table's function type only passes the film and a number.
template <int kBlack, int kPercent>
sim::Frame Dim(sim::Frame film, uint32_t) {
    for (uint16_t& value : film.planes[0])
        value = static_cast<uint16_t>(kBlack + (value - 16) * kPercent / 100);
    for (size_t plane = 1; plane < 3; ++plane)
        for (uint16_t& value : film.planes[plane])
            value = static_cast<uint16_t>(128 + (value - 128) * kPercent / 100);
    return film;
}

// Entries with Keep have nothing to repair: their settings alter an undamaged film. Entries that
// name no detail show the whole window.
const Improvement kImprovements[] = {
    {"noise",
     "Noise reduction",
     "For video that was shot in low light. Fine texture stays.",
     {{"Denoise_ENABLE_DEF", "1"}},
     AddNoise,
     kFace},
    {"sharpness",
     "Super-resolution",
     "Sharpens soft video: hair, leaves and eyes get their details.",
     {{"SuperResolution_ENABLE_DEF", "1"}, {"SRDEStrength_DEF", "1"}},
     Soften,
     kFace},
    {"blocks",
     "Deblocking",
     "Smooths the edges of the blocks that strong compression leaves.",
     {{"Deblocking_ENABLE_DEF", "1"}},
     MakeBlocks,
     kFace},
    {"ringing",
     "Mosquito noise reduction",
     "Removes what compression leaves beside edges, here in the sky around the roof.",
     {{"MosquitoNoiseRemoval_ENABLE_DEF", "1"}, {"MosquitoNoiseRemoval_DEF", "100"}},
     MakeRings,
     kRoof},
    {"contours",
     "Debanding",
     "Smooths the steps in the sky of a video with few shades.",
     {{"FalseContour_ENABLE_DEF", "1"}, {"FalseContourStrength_DEF", "100"}},
     MakeSteps,
     kSky},
    {"colour_edges",
     "Chroma correction",
     "On old tapes, colours are shifted against their objects, as on the right of this hair.",
     {{"ChromaCorrector_ENABLE_DEF", "1"},
      {"ChromaCorrector_NA", "0"},
      {"ChromaCorrectorStrenghth_DEF", "100"}},
     ShiftColors,
     kHair},
    {"contrast",
     "Dynamic contrast",
     "Follows the picture: dark parts get darker, bright ones brighter.",
     {{"DynamicContrast_ENABLE_DEF", "1"}},
     Dim<66, 55>,
     Player::kUsual.Whole(),
     sim::kChip130},
    {"gamma",
     "Gamma correction",
     "Brightens dark video. Black stays black.",
     {{"StaticGamma_ENABLE_DEF", "1"}, {"StaticGamma_DEF", "150"}},
     Dim<16, 40>},
    {"vivid",
     "Colour vibrance",
     "Makes colours stronger. Grey stays grey.",
     {{"CmMode_ColorVibrance", "1"}, {"ColorVibrance_DEF", "100"}},
     Keep},
    {"hue",
     "Hue correction",
     "Of all colours, or of each on its own in the control panel.",
     {{"ColorStretch_ENABLE_DEF", "1"}, {"ColorStretchAngle_DEF", std::to_string(kTurn)}},
     TurnColors},
    {"skin",
     "Skin tone correction",
     "For faces in greenish light. Only skin changes.",
     {{"CmMode_FleshtoneEnhance", "1"}, {"Fleshtone_DEF", "100"}},
     TintGreen,
     kFace,
     sim::kChip110},
    {"whites",
     "Blue stretch",
     "Gives white a touch of blue, as on the fence and the shirt, so that it looks cleaner.",
     {{"BlueStretch_DEF", "1"}},
     Keep,
     kFace},
};

/// Plays the degraded film, and returns what the player's window shows. If `before` is null, the improvement
/// is off; else it is on, and the film plays until the window differs from `before`.
Picture Play(const Improvement& improvement, const sim::Frame& film, const Picture* before) {
    constexpr uint32_t kPictures = 8;  // then they repeat; the library has analysed the film by then
    const auto& [setting, value] = improvement.settings.front();
    Computer computer(improvement.chip, before ? improvement.settings : Computer::Settings{{setting, "0"}});
    Player player(computer.OpenDx9());
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(Computer::IsDescribed() ? 1 : 20);
    // Has no end of its own: it is left by returning a picture or by the exception below.
    for (uint32_t picture = 0;; ++picture) {
        player.Show(improvement.spoil(film, picture % kPictures));
        // Looks at the window only after pictures 8, 16 and so on, when the damage with number 0
        // has just been shown again. Both runs are thus compared on the same input, and a
        // different noise pattern can't pass for an effect of the setting.
        if (picture == 0 || picture % kPictures != 0) continue;
        Picture shown = TakePicture(player.Window());
        // Without a picture to compare with, the first look is enough. With one, an equal window
        // means that the film has to go on.
        if (!before || shown != *before) return shown;
        // A thread of the library may still be calculating the colour correction.
        if (std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        else if (Computer::IsDescribed())
            return shown;  // the user's settings may prevent the improvement
        else
            throw std::runtime_error(setting + " = " + value + " does nothing");
    }
}

}  // namespace

void ShowImprovements(Page& page, std::span<const quality::Photograph> landscape) {
    const sim::Frame film = Scene(landscape, 0, quality::Motion::Still).At(0);
    for (const Improvement& improvement : kImprovements) {
        // The order matters: the second call waits for a window that differs from the result of
        // the first.
        const Picture before = Play(improvement, film, nullptr), after = Play(improvement, film, &before);
        page.Add({improvement.file, improvement.title, improvement.sentence, WordsOf(improvement.settings)},
                 {{"before", Cut(before, improvement.part)},
                  {after == before ? "after: your own settings prevent it" : "after",
                   Cut(after, improvement.part)}});
    }
    // Noise reduction is on in both of these sections, so that the mode given by `setting` has
    // some processing to show. The window is taken once after ten pictures, without waiting for a
    // change.
    const auto show = [&](const Page::Entry& entry, const char* setting) {
        Computer computer(sim::kChip120, {{"Denoise_ENABLE_DEF", "1"}, {setting, "1"}});
        Player player(computer.OpenDx9());
        for (uint32_t picture = 0; picture < 10; ++picture) player.Show(AddNoise(film, picture));
        page.Add(entry, {{"", TakePicture(player.Window())}});
    };
    show({"comparison", "Demonstration mode", "Only the right half, with the logo, has its noise reduced.",
          "DemoMode_DEF = 1"},
         "DemoMode_DEF");
    show({"explanation", "Visualiser", "Shows in the picture how it was processed.", "EnableVisualizer = 1"},
         "EnableVisualizer");
}
