// The test selects what the image tests/neural/platform does.
#pragma once

enum class Scenario {
  sleeps,      // logs before and after the sleep
  shuts_down,  // after a second
  has_token,   // takes the token that the host and the firmware share, and releases it twice
  ticks,       // three timer ticks, 100 microseconds apart
  crashes,     // in a task
  crashes_in_interrupt,
  panics,  // early during the start
};
