#pragma once

namespace mmd {

class TweakParameters;
struct GpuFacts;
struct UserChoices;

/// Replace facts and the user's choices by values that developers have set in their tool ("tweaks").
void Tune(GpuFacts& facts, const TweakParameters& tweaks);
void Tune(UserChoices& choices, const TweakParameters& tweaks);

}  // namespace mmd
