// Name and build time of the sound exposure service; includes a terminating zero.
#pragma once
#include <string_view>

extern const std::string_view exposure_banner;
