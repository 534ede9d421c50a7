// Figures that the display shows in the host's registry. Those from before the host's driver was there are told once it is.
#pragma once
#include <vector>

#include "common/types.h"

class PublishedFigures {
 public:
  void set(const char* name, u32 value);  // the name outlives this
  void flush();                           // the driver is there

 private:
  struct Figure {
    const char* name;
    u32 value;
  };
  std::vector<Figure> waiting_;
};
