// Measures how long operations of this image take. The image runs on the simulated chip, and the simulator on the PC
// measures the time, see chip/probe.h.
#pragma once
#include "chip/probe.h"
#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"

class Stopwatch {
 public:
  static constexpr u32 kRoundCount = 1000;

  // Starts and stops rounds. Both functions compile to a single store, so that any thread can call them.
  struct Controls {
    const u64 start_register, stop_register;
    void start() const { write_register32(start_register, 0); }
    void stop() const { write_register32(stop_register, 0); }
  };
  Controls controls() const {
    return {window_ + chip::kStopwatchStartRegister, window_ + chip::kStopwatchStopRegister};
  }

  // Sends the name of the next measurement, or a heading.
  void name(const char* text) const {
    for (bool is_over = false; !is_over;) {
      u64 characters = 0;
      for (u32 i = 0; i < sizeof characters && !is_over; ++i) {
        characters |= u64{static_cast<u8>(*text)} << 8 * i;
        is_over = *text++ == 0;
      }
      write_register64(window_ + chip::kStopwatchLabelRegister, characters);
    }
  }

  template <typename Operation, typename Undo = void (*)()>
  void measure(
      const char* text, Operation operation, Undo undo = [] {}) const {
    name(text);
    const Controls watch = controls();
    for (u32 i = 0; i < kRoundCount; ++i) {
      watch.start();
      operation();
      watch.stop();
      undo();
    }
  }

  // Measures the time from the start of an operation until another thread stops the stopwatch.
  template <typename Operation>
  void measure_until_stopped(const char* text, Operation operation) const {
    name(text);
    const Controls watch = controls();
    for (u32 i = 0; i < kRoundCount; ++i) {
      watch.start();
      operation();
    }
  }

 private:
  const u64 window_ = _ksq_vm_map_device_memory(chip::kProbeAddress, chip::kProbeRegistersSize);
};
