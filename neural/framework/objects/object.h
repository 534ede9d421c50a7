// The parts of the firmware that live as long as it does, in one tree that the host can look at: each has a name, and a
// level that decides which of its messages are told.
#pragma once
#include <utility>

#include "neural/framework/objects/text.h"

using Outputter = int (*)(const char* format, ...);  // as printf

class CDebugBase {
 public:
  // Errors are told from the first level on, warnings from the second.
  static constexpr int kErrors = 10, kWarnings = 20;

  CDebugBase() = default;
  CDebugBase(const CDebugBase&) = delete;
  virtual ~CDebugBase() = default;

  virtual int DebugLevelSet(int level) { return std::exchange(debug_level_, level); }  // what it was
  virtual u64 SpecialFn(u64, u64, u64, u64) { return 0; }                              // for the debug agent
  int debug_level() const { return debug_level_; }

 private:
  int debug_level_ = 0;
};

class CObject;

// Where an object stands. The newest child comes first.
class CObjectTree : public CDebugBase {
 public:
  // The tree's lock, which its owner must be able to take again. Until then there is only one thread.
  using Lock = void (*)(void* handle);
  static void Initialize(Lock get, Lock give, void* handle);
  static CObjectTree* Base();  // above all that have no parent

  constexpr CObjectTree() = default;
  CObjectTree(CObject* object, CObjectTree* parent);
  // Members leave the tree before their owner does. Who is still below it was made by `new` and goes with it.
  ~CObjectTree() override;

  CObject* object() const { return object_; }  // null: the base
  CObjectTree* parent() const { return parent_; }
  u64 children() const { return children_; }
  CObjectTree* Child(int n) const;
  // The first below this one for which it gives 0, each before those below it.
  CObjectTree* Match(int (*compare)(CObject*, void*), void* user);

  // Calls it for all below this one in that order, until it answers true.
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
  CObjectTree* next(const CObjectTree* below) const;  // null behind the last one
  void remove(const CObjectTree* child);

  CObject* const object_ = nullptr;
  CObjectTree* const parent_ = nullptr;
  CObjectTree *first_ = nullptr, *sibling_ = nullptr;  // the newest child; the next older child of the parent
  u64 children_ = 0;
};

class CObject : public CDebugBase {
 public:
  static Outputter infoOutputterDefault;  // for whoever names none

  CObject(const char* name, CObject* parent);  // names of more than 31 characters are cut

  // What it says of itself. Others begin with what their base says.
  virtual void Info(Outputter out) const;
  void InfoRecursive(Outputter out) const;  // with all that is below it
  int DbgRecursiveSet(int level);           // the same; what its own was

  const char* name() const { return name_; }
  Text<32> NameAppend(const char* suffix) const;
  Text<32> NameAppend(const char* suffix, int number) const;
  int ChildTot() const { return static_cast<int>(node_.children()); }
  CObject* Child(int n) const;

  static CObject* GetByName(const char* name);
  static bool IsObject(const void* address);  // any address
  // A line across the text, with a title if there is one.
  static int StringDelimiter(Outputter out, const char* title);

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
