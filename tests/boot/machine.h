// A chip that runs one of the images here. Its memory holds garbage at first, which would make valid
// translation tables.
#pragma once
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "host/image/loader.h"
#include "soc/chip.h"
#include "tests/boot/words.h"

constexpr u64 kMegabyte = 1 << 20;
constexpr u64 kUntouchedStack = 0x4B43'4154'5351'534B;  // "KSQSTACK"
constexpr u64 kGuardValue = 0x1122'3344'5566'7788;

struct Machine {
  explicit Machine(const std::string& name, u64 address = soc::map::kRam, u64 scenario = 0,
                   u32 core_type = soc::map::kCoreType)
      : image("tests/boot/" + name),
        load_address(address),
        chip({.ram = address & -2 * kMegabyte, .core_type = core_type}) {
    std::memset(chip.ram.data(), 0xA7, 16 * kMegabyte);
    image.patches().set('STKG', kGuardValue);
    chip.probe.on_read = [=](u64, int) { return scenario; };
    chip.core.inspector.name_of = [this](u64 at) { return image.symbols.function_at(at); };
  }

  void load() { host::load(image, chip.core, load_address); }
  void run() {
    chip.probe.words.clear();
    chip.start(load_address);
  }
  bool run_until(Word what, soc::Time limit = 10 * soc::kMillisecond) {
    return chip.core.run_for(limit, [&] { return !reported(what).empty(); });
  }

  std::vector<u64> reported(Word what) const {
    std::vector<u64> values;
    for (const auto& word : chip.probe.words)
      if (word.offset == what) values.push_back(word.value);
    return values;
  }

  // What lies at a symbol of the image, or behind it, as long as the data segment lies where it was linked to.
  template <typename Value = u64>
  Value& at(const char* symbol, u64 offset = 0) {
    const u64 place = image.symbols.address(symbol).value() - image.segment("__TEXT").address + load_address;
    return *reinterpret_cast<Value*>(chip.core.memory(place + offset, sizeof(Value)).data());
  }

  host::Image image;
  const u64 load_address;
  soc::Chip chip;
};
