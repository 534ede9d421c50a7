#include "neural/framework/objects/object.h"

#include <cstring>

namespace {
constinit CObjectTree base;
CObjectTree::Lock lock = nullptr, unlock = nullptr;
void* lock_handle = nullptr;

int print_nothing(const char*, ...) { return 0; }
PrintFunction output_or_default(PrintFunction out) {
  if (!out) out = CObject::infoOutputterDefault;
  return out ? out : print_nothing;
}
}  // namespace

CObjectTree::Guard::Guard() {
  if (lock) lock(lock_handle);
}
CObjectTree::Guard::~Guard() {
  if (unlock) unlock(lock_handle);
}

void CObjectTree::Initialize(Lock get, Lock give, void* handle) {
  lock = get;
  unlock = give;
  lock_handle = handle;
}

CObjectTree* CObjectTree::Base() { return &base; }

CObjectTree::CObjectTree(CObject* object, CObjectTree* parent) : object_(object), parent_(parent) {
  const Guard guard;
  sibling_ = std::exchange(parent->first_, this);
  ++parent->children_;
}

CObjectTree::~CObjectTree() {
  const Guard guard;
  if (parent_) parent_->remove(this);
  while (object_ && first_) delete first_->object_;
}

void CObjectTree::remove(const CObjectTree* child) {
  CObjectTree** link = &first_;
  while (*link != child) link = &(*link)->sibling_;
  *link = child->sibling_;
  --children_;
}

CObjectTree* CObjectTree::next(const CObjectTree* below) const {
  if (first_) return first_;
  for (const CObjectTree* node = this; node != below; node = node->parent_)
    if (node->sibling_) return node->sibling_;
  return nullptr;
}

CObjectTree* CObjectTree::Child(int n) const {
  if (n < 0) return nullptr;
  const Guard guard;
  CObjectTree* child = first_;
  while (child && n-- > 0) child = child->sibling_;
  return child;
}

CObjectTree* CObjectTree::Match(int (*compare)(CObject*, void*), void* user) {
  return find([=](CObject& object) { return compare(&object, user) == 0; });
}

PrintFunction CObject::infoOutputterDefault = nullptr;

CObject::CObject(const char* name, CObject* parent) : node_(this, parent ? &parent->node_ : &base) {
  std::strncpy(name_, name, sizeof name_ - 1);
  CObject::DebugLevelSet(kWarningLevel);
}

void CObject::Info(PrintFunction out) const {
  if (const CObject* const parent = node_.parent()->object())
    out("OBJECT: %s child of %s\n", name_, parent->name_);
  else
    out("OBJECT: %s\n", name_);
  out("  this = %p, children = %d, debug level = %d\n", static_cast<const void*>(this), ChildTot(),
      debug_level());
}

void CObject::InfoRecursive(PrintFunction out) const {
  out = output_or_default(out);
  Info(out);
  node_.find([out](const CObject& object) {
    object.Info(out);
    return false;
  });
}

int CObject::DbgRecursiveSet(int level) {
  node_.find([level](CObject& object) {
    object.DebugLevelSet(level);
    return false;
  });
  return DebugLevelSet(level);
}

FormattedText<32> CObject::NameAppend(const char* suffix) const {
  return FormattedText<32>().add("%s%s", name_, suffix);
}
FormattedText<32> CObject::NameAppend(const char* suffix, int number) const {
  return FormattedText<32>().add("%s%s%02d", name_, suffix, number);
}

CObject* CObject::Child(int n) const {
  const CObjectTree* const child = node_.Child(n);
  return child ? child->object() : nullptr;
}

CObject* CObject::GetByName(const char* name) {
  if (!name) return nullptr;
  const CObjectTree* const node =
      base.find([name](const CObject& object) { return std::strcmp(object.name_, name) == 0; });
  return node ? node->object() : nullptr;
}

bool CObject::IsObject(const void* address) {
  return base.find([address](const CObject& object) { return &object == address; });
}

int CObject::StringDelimiter(PrintFunction out, const char* title) {
  if (!out) return 0;
  constexpr u32 kWidth = 80;
  FormattedText<kWidth> line;
  if (title) line.add("- %s ", title);
  while (line.length() < kWidth - 1) line.add("-");
  return out("\n") + out("%s\n", static_cast<const char*>(line)) + out("\n");
}

CRoot* CRoot::Instance() {
  static CRoot root;
  return &root;
}
