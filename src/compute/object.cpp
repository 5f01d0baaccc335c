#include "compute/object.h"

namespace mmd {

ZupObject::ZupObject(ZupObject* parent) : parent_(parent) {
    if (parent) parent->Retain();
}

void ZupObject::Retain() {
    for (ZupObject* object = this; object; object = object->parent_) ++object->refCount_;
}

void ZupObject::Release() {
    for (ZupObject* object = this; object;) {
        ZupObject* const parent = object->parent_;
        if (--object->refCount_ == 0) delete object;
        object = parent;
    }
}

}  // namespace mmd
