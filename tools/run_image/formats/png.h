#pragma once
#include <filesystem>

#include "soc/display/pipe.h"

void write_png(const std::filesystem::path& file, const soc::Picture& picture);
