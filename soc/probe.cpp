#include "soc/probe.h"

namespace soc {

std::vector<u64> FirmwareProbe::values(u64 offset) const {
  std::vector<u64> values;
  for (const Word& word : words)
    if (word.offset == offset) values.push_back(word.value);
  return values;
}

u64 FirmwareProbe::read(u64 offset, int width) { return on_read ? on_read(offset, width) : 0; }

void FirmwareProbe::write(u64 offset, int width, u64 value) {
  words.push_back({core_.now(), offset, width, value, core_.busy()});
}

}  // namespace soc
