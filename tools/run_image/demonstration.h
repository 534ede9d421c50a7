// Demonstrations of an image's abilities, which the runner shows scene by scene after the start. A file in this folder
// that defines a Demonstration is found automatically. Each scene takes the machine of its image:
//
//   void show_haptic_taps(host::HubMachine& machine) { ... std::cout << ... }  // throws if the image misbehaves
//   const Demonstration hub({"hubfw"}, {scene<show_haptic_taps>("taps"), ...});
//
// `--only taps` shows a single scene, so scenes must not depend on each other.
#pragma once
#include <string_view>
#include <vector>

#include "host/machine.h"

struct Scene {
  std::string_view name;
  void (*play)(host::Machine& machine);
};

template <typename Machine>
void play_scene(void (*scene)(Machine&), host::Machine& machine) {
  scene(dynamic_cast<Machine&>(machine));
}
inline void play_scene(void (*scene)(), host::Machine&) { scene(); }  // the scene creates its own machines

template <auto show>
constexpr Scene scene(std::string_view name) {
  return {name, [](host::Machine& machine) { play_scene(show, machine); }};
}

class Demonstration {
 public:
  Demonstration(const std::vector<std::string_view>& images, const std::vector<Scene>& scenes);

  // Returns all scenes of an image, or only the one with the given name. Returns none if the image has no
  // demonstration. Throws if there is no scene with that name.
  static std::vector<Scene> find(std::string_view image, std::string_view only = {});
};
