#pragma once

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

namespace mmd {

/// A host and an application at work, where everything that they made can be destroyed at any time. Each kind
/// of object that a host can make has a scene of its own.
class Scene {
public:
    virtual ~Scene() = default;

    /// The next step of the work, whatever is left of the objects. Checks what the library answers.
    virtual void Step() = 0;

    void Destroy(size_t object) {
        objects_[object].destroy();
        objects_[object].isGone = true;
    }
    size_t Count() const { return objects_.size(); }
    const std::string& NameOf(size_t object) const { return objects_[object].name; }

protected:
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

/// Destroys the objects of a scene in every order, after none to `steps` steps of its work, which goes on in
/// between.
template <typename MakeScene>
void DestroyInEveryOrder(MakeScene make, int steps) {
    std::vector<size_t> order(make()->Count());
    std::iota(order.begin(), order.end(), 0);
    do {
        for (int before = 0; before <= steps; ++before) {
            const std::unique_ptr<Scene> scene = make();
            std::string story = "after " + std::to_string(before) + " steps";
            for (int i = 0; i < before; ++i) scene->Step();
            for (const size_t object : order) {
                story += ", without " + scene->NameOf(object);
                SCOPED_TRACE(story);
                scene->Destroy(object);
                scene->Step();
                if (testing::Test::HasFailure()) return;
            }
        }
    } while (std::ranges::next_permutation(order).found);
}

}  // namespace mmd
