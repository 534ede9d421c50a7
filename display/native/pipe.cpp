#include "display/native/pipe.h"

#include <algorithm>

NativePipe::NativePipe() { stream.init({window.base, window.size, 1}); }
NativePipe::~NativePipe() = default;

bool NativePipe::read_node_u32_array(const char* name, std::span<u32> values) {
  const auto found = node.find(name);
  if (found == node.end()) return false;
  std::ranges::copy_n(found->second.begin(), std::min(values.size(), found->second.size()), values.begin());
  return true;
}

std::vector<u8> NativePipe::read_host_product_property(const char* name) { return product[name]; }
std::vector<u8> NativePipe::read_host_display_property(const char* name) { return provider[name]; }

void NativePipe::publish(const char* name, u32 value) { published[name] = value; }
void NativePipe::publish_u64(const char* name, u64 value) { published[name] = static_cast<u32>(value); }

u64 NativePipe::read_frequency(const char* name) { return frequencies[name]; }
