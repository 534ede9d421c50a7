#include "neural/framework/objects/object.h"

#include <cstring>

#include "kernel/threads/lock.h"

namespace {
_ksq_lock tree;
CObject* top = nullptr;  // the newest without a parent
}  // namespace

CObject::CObject(const char* name, CObject* parent) : parent_(parent) {
  std::strncpy(name_, name, sizeof name_ - 1);
  const LockGuard guard(tree);
  CObject*& newest = parent ? parent->child_ : top;
  sibling_ = newest;
  newest = this;
  if (parent) ++parent->children_;
}

CObject::~CObject() {
  const LockGuard guard(tree);
  CObject** link = parent_ ? &parent_->child_ : &top;
  while (*link != this) link = &(*link)->sibling_;
  *link = sibling_;
  if (parent_) --parent_->children_;
}

CObject* CObject::next(const CObject* below) const {
  if (child_) return child_;
  for (const CObject* object = this; object && object != below; object = object->parent_)
    if (object->sibling_) return object->sibling_;
  return nullptr;
}

CObject* CObject::GetByName(const char* name) {
  const LockGuard guard(tree);
  CObject* object = top;
  while (object && std::strcmp(object->name_, name) != 0) object = object->next();
  return object;
}

void CObject::Info(Outputter out) const {
  if (parent_)
    out("OBJECT: %s child of %s\n", name_, parent_->name_);
  else
    out("OBJECT: %s\n", name_);
  out("  this = %p, children = %d, debug level = %d\n", static_cast<const void*>(this), children_,
      debug_level);
}
