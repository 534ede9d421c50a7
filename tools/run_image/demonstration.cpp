#include "tools/run_image/demonstration.h"

#include <algorithm>
#include <map>
#include <stdexcept>

namespace {
std::map<std::string_view, std::vector<Scene>>& demonstrations() {
  static std::map<std::string_view, std::vector<Scene>> demonstrations;
  return demonstrations;
}
}  // namespace

Demonstration::Demonstration(const std::vector<std::string_view>& images, const std::vector<Scene>& scenes) {
  for (const std::string_view image : images) demonstrations()[image] = scenes;
}

std::vector<Scene> Demonstration::find(std::string_view image, std::string_view only) {
  const auto& scenes = demonstrations()[image];
  if (only.empty()) return scenes;
  const auto found = std::ranges::find(scenes, only, &Scene::name);
  if (found != scenes.end()) return {*found};
  std::string names;
  for (const Scene& scene : scenes) names += " " + std::string(scene.name);
  throw std::invalid_argument(
      std::string(image) + " has no scene " + std::string(only) +
      (names.empty() ? ", since it has no demonstration" : ". Its scenes are:" + names));
}
