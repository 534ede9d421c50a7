// Where the build puts the images.
#pragma once
#include <filesystem>
#include <string_view>

namespace host {
inline std::filesystem::path image_path(std::string_view name) {
  return std::filesystem::path(IMAGE_FOLDER) / name;
}
}  // namespace host
