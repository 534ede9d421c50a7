#include "host/image/loader.h"

#include <sstream>
#include <stdexcept>

namespace host {

void load(const Image& image, soc::Core& core, u64 address) {
  const auto memory = core.memory(address, image.memory_size());
  if (memory.empty()) {
    std::ostringstream text;
    text << "the chip has no memory for the image's " << image.memory_size() << " bytes at 0x" << std::hex
         << address;
    throw std::runtime_error(text.str());
  }
  image.copy_to(memory);
  const auto& text = image.segment("__TEXT");
  for (const auto& segment : image.segments())
    for (const auto& section : segment.sections) {
      const u64 offset = section.address - text.address;
      if (section.is_zero_fill && offset + section.size <= memory.size())
        core.prepare_for_zero_fill(memory.subspan(offset, section.size));
    }
  for (const auto& section : text.sections)
    if (section.is_code)
      core.replace_unsupported_instructions(memory.subspan(section.address - text.address, section.size));
}

}  // namespace host
