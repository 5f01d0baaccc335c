#pragma once

#include <array>
#include <memory>
#include <vector>

#include "bench/quality/screening.h"
#include "simulator/player/frame.h"

namespace quality {

/// An ordinary player that shows a film in a window of RGB. It goes through the entries of its front end,
/// takes the first processor that the library offers, and hands over the neighbours that this asks for.
class Application {
public:
    enum class FrontEnd : uint8_t { Direct3D9, Direct3D11 };

    static std::unique_ptr<Application> Open(FrontEnd frontEnd, const sim::Chip& chip,
                                             const Settings& settings, Screening::Size film,
                                             Screening::Size window, bool hasFields,
                                             uint32_t format = sim::kNv12);
    virtual ~Application() = default;

    /// Hands over the film's next picture. Answers the luma of what is shown then: a frame, or one for each
    /// field.
    std::vector<sim::Frame> Show(const sim::Frame& picture);

protected:
    static constexpr size_t kPictures = 8;

    Application(Screening::Size window, bool hasFields, uint32_t format)
        : window_(window), hasFields_(hasFields), format_(format) {}

    virtual sim::SurfaceView View(size_t surface) = 0;  ///< of a picture, or the window behind them
    /// Throws when the library refuses.
    virtual void Blit(int64_t picture, bool isSecondField) = 0;

    const Screening::Size window_;
    const bool hasFields_;
    const uint32_t format_;  ///< of the film

private:
    int64_t count_ = 0;  ///< of pictures
};

/// A film as applications get it.
struct PlayedFilm {
    std::vector<sim::Frame> pictures{};
    std::vector<sim::Frame> truths{};  ///< what should be seen: a frame for each picture, or for each field
    bool hasFields = false;
};

struct Seen {
    sim::Frame shown;
    const sim::Frame* truth;  ///< of the film
};
/// What is shown from this picture of the film on. Some applications are late, but always as much.
std::vector<Seen> Play(Application& application, const PlayedFilm& film, size_t first);

}  // namespace quality
