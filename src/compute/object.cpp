#include "compute/object.h"

#include <array>
#include <mutex>

#include "platform/sync.h"
#include "services/trace.h"

namespace mmd::compute {

/// All objects that exist, to tell whether an application's handle is one: a hash table by address. Objects
/// with the same hash form a chain, linked by `Object::next_`.
class Object::Table {
public:
    void Add(Object& object) {
        const std::scoped_lock lock(lock_);
        Object*& first = ChainOf(&object);
        object.next_ = std::exchange(first, &object);
    }
    void Remove(const Object& object) {
        const std::scoped_lock lock(lock_);
        Object** place = &ChainOf(&object);
        while (*place != &object) place = &(*place)->next_;
        *place = object.next_;
    }
    /// The object at this address, or null.
    Object* Find(const void* address) {
        const std::scoped_lock lock(lock_);
        Object* object = ChainOf(address);
        while (object && object != address) object = object->next_;
        return object;
    }
    /// The next object made from `device`, after `last` (null: the first): first in the chain of `last`, then
    /// in the chains after it. `last` is still there, as the caller holds it. Objects about to be deleted are
    /// left out.
    Ref<Object> NextOf(const Object& device, const Object* last) {
        const std::scoped_lock lock(lock_);
        for (size_t chain = last ? IndexOf(last) : 0; chain < kChains; ++chain) {
            Object* object = last ? last->next_ : chains_[chain];
            for (; object; object = object->next_)
                if (&object->Root() == &device && object->RetainIfUsed()) return Ref<Object>::Adopt(object);
            last = nullptr;  // the next chain is visited from its beginning
        }
        return {};
    }

private:
    static constexpr size_t kChains = 1024, kUsualSize = 64;  // bytes of a usual object

    static size_t IndexOf(const void* address) {
        return reinterpret_cast<uintptr_t>(address) / kUsualSize % kChains;
    }
    Object*& ChainOf(const void* address) { return chains_[IndexOf(address)]; }

    platform::Mutex lock_;
    std::array<Object*, kChains> chains_{};
};

constinit Object::Table Object::table;

Object::Object(Object* parent) : parent_(parent) {
    if (parent) parent->Retain();
    table.Add(*this);
}

/// Release deletes objects without uses, and releases their parents itself. If there are uses, a derived
/// class's constructor has thrown, so the parent is released here.
Object::~Object() {
    table.Remove(*this);
    if (refCount_ == 0) return;
    TraceFailure(TraceCategory::Compute);
    if (parent_) parent_->Release();
}

const Object& Object::Root() const { return parent_ ? parent_->Root() : *this; }

Object* Object::Find(const void* address) { return table.Find(address); }

Ref<Object> Object::NextOf(const Object& device, const Object* last) { return table.NextOf(device, last); }

bool Object::TakeFromApplication() {
    uint32_t lent = applicationUses_;
    while (lent != 0 && !applicationUses_.compare_exchange_weak(lent, lent - 1)) {
    }
    return lent != 0;
}

void Object::Retain() {
    for (Object* object = this; object; object = object->parent_) ++object->refCount_;
}

bool Object::RetainIfUsed() {
    uint32_t uses = refCount_;
    while (uses != 0 && !refCount_.compare_exchange_weak(uses, uses + 1)) {
    }
    if (uses != 0 && parent_) parent_->Retain();
    return uses != 0;
}

void Object::Release() {
    for (Object* object = this; object;) {
        Object* const parent = object->parent_;
        if (--object->refCount_ == 0) delete object;
        object = parent;
    }
}

}  // namespace mmd::compute
