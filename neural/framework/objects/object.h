// The parts of the firmware that live as long as it does, in one tree that the host can look at: each has a name, and a
// level that decides which of its messages are told.
#pragma once
#include "common/types.h"

using Outputter = int (*)(const char* format, ...);  // as printf

class CObject {
 public:
  static constexpr int kErrors = 10, kWarnings = 20;  // levels from which on they are told

  CObject(const char* name, CObject* parent);  // names of more than 31 characters are cut
  virtual ~CObject();
  CObject(const CObject&) = delete;

  static CObject* GetByName(const char* name);  // the newest first, each with all that is below it
  virtual void Info(Outputter out) const;

  const char* name() const { return name_; }
  int debug_level = kWarnings;

  // The next one in the order of GetByName; null behind the last one, or behind the last one below that object.
  CObject* next(const CObject* below = nullptr) const;

 private:
  char name_[32] = {};
  CObject* const parent_;
  CObject* sibling_;  // the next older one
  CObject* child_ = nullptr;
  u32 children_ = 0;
};
