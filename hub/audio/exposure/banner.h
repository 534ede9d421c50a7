// What the sound-exposure service says of itself, with a zero behind it.
#pragma once
#include <string_view>

extern const std::string_view exposure_banner;
