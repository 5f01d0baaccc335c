#pragma once

#include <utility>

#include "encode/framework/interface_handler.h"
#include "encode/newer/settings/session_properties.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// A session on an engine that applications control through properties.
class PropertySession {
public:
    explicit PropertySession(const SessionProperties::Description& description) : properties_(description) {}
    PropertySession(const PropertySession&) = delete;
    PropertySession& operator=(const PropertySession&) = delete;
    virtual ~PropertySession() = default;

    SessionProperties& Properties() { return properties_; }
    const SessionProperties& Properties() const { return properties_; }
    /// Sets a property to a surface, or to none if that is null.
    ClientStatus SetSurface(uint32_t property, VideoSurface* surface) {
        const auto ticket = static_cast<uint64_t>(Ref<VideoSurface>(surface).GetTicket());
        return properties_.Set(property, {.type = PropertyType::Handle, .value = ticket});
    }

    /// Starts the session: it accepts pictures, and most properties can't be changed.
    virtual Status Start() = 0;
    virtual void Stop() = 0;
    bool IsRunning() const { return properties_.IsRunning(); }

protected:
    /// The surface that a property holds. Null if there is none, or if the application has destroyed it.
    VideoSurface* SurfaceOf(uint8_t property) const {
        return Find<VideoSurface>(static_cast<Ticket>(properties_.Value64(property)));
    }
    /// That surface, ready for the engine. Null also if the host doesn't say where its memory lies now.
    VideoSurface* FindSurface(uint8_t property) const {
        VideoSurface* const surface = SurfaceOf(property);
        return surface && surface->RefreshAllocation() == Status::Ok ? surface : nullptr;
    }
    /// Writes a part of the engine's configuration if it is due: `SessionProperties::WriteIfDue`.
    template <std::invocable<const PropertyReader&> Write>
    void WriteIfDue(uint32_t part, Write write) {
        properties_.WriteIfDue(part, std::move(write));
    }

private:
    SessionProperties properties_;
};

}  // namespace mmd
