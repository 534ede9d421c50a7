// Unit tests catch this exception where the firmware would stop the image: EXPECT_THROW(..., Stopped).
#pragma once
#include <stdexcept>

struct Stopped : std::runtime_error {
  using runtime_error::runtime_error;  // the stop message, or the condition that was violated
};
