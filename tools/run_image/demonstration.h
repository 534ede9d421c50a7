// What an image can do, shown by the runner once the image is up, scene by scene. A file in this folder that defines one
// needs no mention anywhere else. A scene takes the machine that its image has:
//
//   void show_taps(host::HubMachine& machine) { ... std::cout << ... }  // throws if the image does not do as it should
//   const Demonstration hub({"hubfw"}, {scene<show_taps>("taps"), ...});
//
// `--only taps` shows one alone, so each scene brings about what it needs.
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
inline void play_scene(void (*scene)(), host::Machine&) { scene(); }  // it has machines of its own

template <auto show>
constexpr Scene scene(std::string_view name) {
  return {name, [](host::Machine& machine) { play_scene(show, machine); }};
}

class Demonstration {
 public:
  Demonstration(const std::vector<std::string_view>& images, const std::vector<Scene>& scenes);

  // All of an image, or the one with that name. None: there is nothing to show. Throws if there is no such scene.
  static std::vector<Scene> find(std::string_view image, std::string_view only = {});
};
