#pragma once
#include <string_view>

namespace host {
inline std::string_view image_path(std::string_view name) { return name; }
}  // namespace host
