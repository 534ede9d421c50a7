// The firmware's long-lived objects form a tree that the host can inspect. Each has a name, and a debug level that
// selects which of its messages are logged.
#pragma once
#include <utility>

#include "neural/framework/objects/text.h"

using PrintFunction = int (*)(const char* format, ...);  // parameters like printf

class CDebugBase {
 public:
  // An object's errors and warnings are logged from these debug levels on.
  static constexpr int kErrorLevel = 10, kWarningLevel = 20;

  CDebugBase() = default;
  CDebugBase(const CDebugBase&) = delete;
  virtual ~CDebugBase() = default;

  // Returns the previous level.
  virtual int DebugLevelSet(int level) { return std::exchange(debug_level_, level); }
  // Handles a debug request with four arguments; does nothing by default.
  virtual u64 SpecialFn(u64, u64, u64, u64) { return 0; }
  int debug_level() const { return debug_level_; }

 private:
  int debug_level_ = 0;
};

class CObject;

// A node in the tree of objects. The newest child comes first.
class CObjectTree : public CDebugBase {
 public:
  // Sets the tree's lock, which must be recursive. Before this call, there must be only one thread.
  using Lock = void (*)(void* handle);
  static void Initialize(Lock get, Lock give, void* handle);
  static CObjectTree* Base();  // the root, parent of all objects without a parent

  constexpr CObjectTree() = default;
  CObjectTree(CObject* object, CObjectTree* parent);
  // Deletes the remaining children, which were created with operator new. Children that are members of this object have
  // been destroyed before, and have then left the tree.
  ~CObjectTree() override;

  CObject* object() const { return object_; }  // null for the root
  CObjectTree* parent() const { return parent_; }
  u64 child_count() const { return children_; }
  CObjectTree* Child(int n) const;
  // Returns the first node below this one for which `compare` returns 0. Parents are visited before their children.
  CObjectTree* Match(int (*compare)(CObject*, void*), void* user);

  // Calls `visitor` for all nodes below this one, parents before their children, until it returns true.
  template <typename Visitor>
  CObjectTree* find(Visitor visitor) const {
    const Guard guard;
    for (CObjectTree* node = next(this); node; node = node->next(this))
      if (visitor(*node->object_)) return node;
    return nullptr;
  }

 private:
  struct Guard {
    Guard();
    ~Guard();
  };
  CObjectTree* next(const CObjectTree* below) const;  // null after the last node
  void remove(const CObjectTree* child);

  CObject* const object_ = nullptr;
  CObjectTree* const parent_ = nullptr;
  CObjectTree *first_ = nullptr, *sibling_ = nullptr;  // the newest child, and the next older sibling
  u64 children_ = 0;
};

class CObject : public CDebugBase {
 public:
  static PrintFunction infoOutputterDefault;  // used if no outputter is given

  CObject(const char* name, CObject* parent);  // names are cut to 31 characters

  // Prints a description. Overriding functions call that of their base class first.
  virtual void Info(PrintFunction out) const;
  void InfoRecursive(PrintFunction out) const;  // includes all objects below this one
  // Sets the debug level of this object and all objects below it; returns this object's previous level.
  int DbgRecursiveSet(int level);

  const char* name() const { return name_; }
  FormattedText<32> NameAppend(const char* suffix) const;
  FormattedText<32> NameAppend(const char* suffix, int number) const;
  int ChildTot() const { return static_cast<int>(node_.child_count()); }
  CObject* Child(int n) const;

  static CObject* GetByName(const char* name);
  static bool IsObject(const void* address);  // the address may be invalid
  // Prints a horizontal line with an optional title.
  static int StringDelimiter(PrintFunction out, const char* title);

 private:
  char name_[32] = {};
  CObjectTree node_;
};

class CRoot : public CObject {
 public:
  static CRoot* Instance();

 private:
  CRoot() : CObject("ROOT", nullptr) {}
};
