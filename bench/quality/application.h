#pragma once

#include <array>
#include <memory>
#include <vector>

#include "bench/quality/screening.h"
#include "simulator/player/frame.h"

namespace quality {

/// A typical video player that shows a film in an RGB window. It uses the driver interface of Direct3D 9 or
/// 11, takes the first video processor that the library offers, and passes as many past and future pictures
/// as this one asks for.
class Application {
public:
    enum class FrontEnd : uint8_t { Direct3D9, Direct3D11 };

    static std::unique_ptr<Application> Open(FrontEnd frontEnd, const sim::Chip& chip,
                                             const Settings& settings, Screening::Size film,
                                             Screening::Size window, bool hasFields,
                                             uint32_t format = sim::kNv12);
    virtual ~Application() = default;

    /// Adds the film's next picture. Returns the luma that the window then shows: one frame, or for
    /// interlaced films one per field.
    std::vector<sim::Frame> Show(const sim::Frame& picture);

protected:
    static constexpr size_t kPictures = 8;

    Application(Screening::Size window, bool hasFields, uint32_t format)
        : window_(window), hasFields_(hasFields), format_(format) {}

    virtual sim::SurfaceView View(
        size_t surface) = 0;  ///< `surface`: index of a picture, or `kPictures` for the window
    /// Throws when the library refuses.
    virtual void Blit(int64_t picture, bool isSecondField) = 0;

    const Screening::Size window_;
    const bool hasFields_;
    const uint32_t format_;  ///< of the film

private:
    int64_t count_ = 0;  ///< of pictures
};

/// A film for an application to play, and what it should look like on the screen.
struct PlayedFilm {
    std::vector<sim::Frame> pictures{};
    std::vector<sim::Frame> truths{};  ///< the correct result: one frame per picture, or per field
    bool hasFields = false;
};

/// A frame as it was shown, and as it should be.
struct Seen {
    sim::Frame shown;
    const sim::Frame* truth;  ///< of the film
};
/// Plays the film and returns what is shown from picture `first` on. Allows for applications that show
/// pictures with a constant delay.
std::vector<Seen> Play(Application& application, const PlayedFilm& film, size_t first);

}  // namespace quality
