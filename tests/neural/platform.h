// What the image tests/neural/platform does.
#pragma once

enum class Scenario {
  sleeps,      // and says so before and after
  shuts_down,  // after a second
  has_token,   // takes it once and gives it twice
  ticks,       // three times, every 100 microseconds
  crashes,     // in a task
  crashes_in_interrupt,
  panics,  // early
};
