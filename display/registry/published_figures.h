// Figures that the display shows in the host's registry. Those from before the host's driver was there are told once it is.
#pragma once
#include <vector>

#include "common/types.h"

class PublishedFigures {
 public:
  // Names outlive this.
  void set(const char* name, u32 value) { set({name, value, false}); }
  void set_boolean(const char* name, bool value) { set({name, value, true}); }
  void remove(const char* name);
  void flush();                                    // the driver is there, or awake again
  bool (*holds_changes)() = [] { return false; };  // the host sleeps, and is not to be woken up

 private:
  struct Figure {
    const char* name;
    u32 value;
    bool is_boolean;
  };
  void set(const Figure& figure);
  void forget(const char* name);

  std::vector<Figure> waiting_;
};
