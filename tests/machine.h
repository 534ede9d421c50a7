// A test image on a chip without a host; it communicates with its test only through the probe (tests/probe.h).
#pragma once
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/image/loader.h"
#include "soc/chip.h"

struct ProbedMachine {
  explicit ProbedMachine(const std::string& name, u64 scenario = 0, u64 address = chip::kRamAddress,
                         const soc::ChipOptions& options = {})
      : image(name), address(address), chip(options) {
    chip.probe.on_read = [=](u64, int) { return scenario; };
    chip.core.inspector.name_of = [this](u64 at) { return image.symbols.function_at(at); };
  }

  void load() { host::load(image, chip.core, address); }
  void run() {
    chip.probe.words.clear();
    chip.start(address);
  }
  // Runs the image until it writes to the probe's register at `offset`. Fails if it has not done so within `limit`; the
  // failure's message then shows where the image is.
  testing::AssertionResult run_until(u64 offset, soc::Time limit = 100 * soc::kMillisecond) {
    if (chip.core.run_for(limit, [&] { return !reported(offset).empty(); }))
      return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << "the image has not written to register " << offset << " of the probe\n"
           << chip.core.inspector.describe();
  }
  std::vector<u64> reported(u64 offset) const { return chip.probe.values(offset); }

  // Returns the memory at a symbol of the image, plus an offset. Only valid while the data segment is where it was
  // linked.
  template <typename Value = u64>
  Value& at(const char* symbol, u64 offset = 0) {
    const u64 place = image.symbols.address(symbol).value() - image.segment("__TEXT").address + address;
    return *reinterpret_cast<Value*>(chip.core.memory_seen_by_core(place + offset, sizeof(Value)).data());
  }

  host::Image image;
  const u64 address;
  soc::Chip chip;
};
