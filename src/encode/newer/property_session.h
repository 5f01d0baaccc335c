#pragma once

#include <utility>

#include "encode/framework/interface_handler.h"
#include "encode/newer/settings/session_properties.h"
#include "services/status.h"

namespace mmd {

class VideoSurface;

/// Work for an engine that applications describe by properties.
class PropertySession {
public:
    explicit PropertySession(const SessionProperties::Description& description) : properties_(description) {}
    PropertySession(const PropertySession&) = delete;
    PropertySession& operator=(const PropertySession&) = delete;
    virtual ~PropertySession() = default;

    SessionProperties& Properties() { return properties_; }
    const SessionProperties& Properties() const { return properties_; }
    /// Sets a property to a surface, or to none.
    ClientStatus SetSurface(uint32_t property, VideoSurface* surface);

    /// From now on there can be work, and most properties are fixed.
    virtual Status Start() = 0;
    virtual void Stop() = 0;
    bool IsRunning() const { return properties_.IsRunning(); }

protected:
    /// The surface that a property holds; null also when it has ended.
    VideoSurface* SurfaceOf(uint8_t property) const;
    /// The same for the engine: null as well when the host doesn't tell where the surface lies by now.
    VideoSurface* FindSurface(uint8_t property) const;
    /// Has `write` write a part of the configuration if the engine lacks it.
    template <std::invocable<const PropertyReader&> Write>
    void WriteIfDue(uint32_t part, Write write) {
        properties_.WriteIfDue(part, std::move(write));
    }

private:
    SessionProperties properties_;
};

}  // namespace mmd
