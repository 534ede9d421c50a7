// Figures that the display shows in the host's registry. A driver hears of all of them when it comes, and of changes then.
#pragma once
#include <vector>

#include "common/types.h"

class PublishedFigures {
 public:
  // Names outlive this.
  void set(const char* name, u32 value) { set({name, value, false}); }
  void set_boolean(const char* name, bool value) { set({name, value, true}); }
  void remove(const char* name);
  void tell_all();                                 // the driver is there, or another one
  void flush();                                    // it is awake again
  bool (*holds_changes)() = [] { return false; };  // the host sleeps, and is not to be woken up

 private:
  struct Figure {
    const char* name;
    u32 value;
    bool is_boolean;
    bool is_told = false;
  };
  void set(Figure figure);
  void forget(const char* name);
  bool can_tell() const;

  std::vector<Figure> figures_;  // the last change is the last one
};
