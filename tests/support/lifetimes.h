#pragma once

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <numeric>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace mmd {

/// A host and an application at work, whose objects can be destroyed at any time. Tests derive a scene for
/// each kind of object that a host can create.
class Scene {
public:
    virtual ~Scene() = default;

    /// Does the next step of the work with the objects that are left, and checks what the library returns.
    virtual void Step() = 0;

    /// Destroys an object, by its index.
    void Destroy(size_t object) {
        objects_[object].destroy();
        objects_[object].isGone = true;
    }
    size_t Count() const { return objects_.size(); }
    const std::string& NameOf(size_t object) const { return objects_[object].name; }

protected:
    /// Adds an object that the host can destroy with `destroy`.
    void Add(std::string name, std::function<void()> destroy) {
        objects_.push_back({std::move(name), std::move(destroy)});
    }
    bool IsGone(const std::string& name) const {
        return std::ranges::find(objects_, name, &Object::name)->isGone;
    }

private:
    struct Object {
        std::string name;
        std::function<void()> destroy;
        bool isGone = false;
    };
    std::vector<Object> objects_;
};

/// Destroys the objects of a scene in this order, after `stepsBefore` steps of its work, with a step after
/// each.
inline void DestroyInOrder(Scene& scene, const std::vector<size_t>& order, int stepsBefore) {
    std::string progress = "after " + std::to_string(stepsBefore) + " steps";
    for (int i = 0; i < stepsBefore; ++i) scene.Step();
    for (const size_t object : order) {
        progress += ", without " + scene.NameOf(object);
        SCOPED_TRACE(progress);
        scene.Destroy(object);
        scene.Step();
        if (testing::Test::HasFailure()) return;
    }
}

/// Tries every order of destruction, after each number of steps from 0 to `steps`.
template <typename MakeScene>
void DestroyInEveryOrder(MakeScene make, int steps) {
    std::vector<size_t> order(make()->Count());
    std::iota(order.begin(), order.end(), 0);
    do {
        for (int before = 0; before <= steps; ++before) {
            DestroyInOrder(*make(), order, before);
            if (testing::Test::HasFailure()) return;
        }
    } while (std::ranges::next_permutation(order).found);
}

/// Tries some random orders, for scenes with too many objects for every order.
template <typename MakeScene>
void DestroyInRandomOrders(MakeScene make, int steps, uint32_t orders) {
    std::vector<size_t> order(make()->Count());
    std::iota(order.begin(), order.end(), 0);
    for (uint32_t seed = 0; seed < orders && !testing::Test::HasFailure(); ++seed) {
        std::ranges::shuffle(order, std::mt19937(seed));
        DestroyInOrder(*make(), order, static_cast<int>(seed % (steps + 1)));
    }
}

}  // namespace mmd
