// What an image can do, shown by the runner once the image is up. A file in this folder that defines one needs no
// mention anywhere else:
//
//   const Demonstration echo("echofw", [](host::Machine& machine) { ... std::cout << ... });
#pragma once
#include <string_view>

#include "host/machine.h"

class Demonstration {
 public:
  using Play = void (*)(host::Machine& machine);  // throws if the image does not do as it should

  Demonstration(std::string_view image, Play play);

  static Play find(std::string_view image);  // null if there is none
};
