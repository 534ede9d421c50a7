// What a unit test catches where the firmware would stop: EXPECT_THROW(..., Stopped).
#pragma once
#include <stdexcept>

struct Stopped : std::runtime_error {
  using runtime_error::runtime_error;  // the message of the stop, or the condition that did not hold
};
