#include "neural/engine/programs/building/relocation.h"

#include "neural/engine/hardware/task_descriptors.h"
#include "neural/framework/reports/trace_buffer.h"

DescriptorHeader& header_of(TaskDescriptorBytes descriptor) {
  return *reinterpret_cast<DescriptorHeader*>(descriptor.data());
}

u32* find_register(TaskDescriptorBytes descriptor, u32 index) {
  qtx_TD_HEADER_t header;
  if (!read_header(descriptor.data(), descriptor.size(), header)) return nullptr;
  u32* const words = reinterpret_cast<u32*>(descriptor.data());
  u32* found = nullptr;
  for_each_register_position([=](u64 at) { return words[at / sizeof(u32)]; }, descriptor.size(), header,
                             [&](u32 each, u64 at) {
                               if (each == index) found = words + at / sizeof(u32);
                             });
  return found;
}

u32* transfer_address_register(TaskDescriptorBytes descriptor, u32 control) {
  constexpr u32 kEnabled = 1;
  const u32* const word = find_register(descriptor, control);
  return word && *word & kEnabled ? find_register(descriptor, control + 1) : nullptr;
}

void link_to_next(TaskDescriptorBytes descriptor, u32 offset, u32 size) {
  DescriptorHeader& header = header_of(descriptor);
  header.next = offset;
  header.chain.next_size = size / sizeof(u32) - 1;
}

void trace_relocation(const char* transfer, const char* unit, u32 from, u32 to) {
  if (!CTraceBuffer::instance) return;
  CTraceBuffer::instance->addItem(0, "QTX %s Enabled with base %s 0x%x", transfer, unit, from);
  CTraceBuffer::instance->addItem(0, "QTX %s Enabled with new base %s 0x%x", transfer, unit, to);
}

void trace_descriptor(TaskDescriptorBytes descriptor) {
  if (CTraceBuffer::instance)
    CTraceBuffer::instance->addItem(0, "new Td @%p with size %zu", static_cast<void*>(descriptor.data()),
                                    descriptor.size());
}
