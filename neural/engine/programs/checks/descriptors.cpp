#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/programs/checks/refusal.h"

bool verifyDescriptorPropSection(const DescriptorTable& descriptors, const MemoryView& text) {
  const u32 count = descriptors.count();
  const u64 needed = DescriptorTable::size_for(count);
  if (descriptors.size() < needed)
    return LOG_AND_REFUSE("TdProp section (%lu) is smaller than actual (%lu)!", descriptors.size(), needed);
  TaskDescriptorProperty previous{};
  for (u32 i = 0; i < count; ++i) {
    const TaskDescriptorProperty here = descriptors[i];
    if (here.offset < u64{previous.offset} + previous.size)
      return LOG_AND_REFUSE("TD[%d] offset 0x%x is overlapped with the previous offset 0x%x len %d!", i,
                            here.offset, previous.offset, previous.size);
    if (u64{here.offset} + here.size > text.size())
      return LOG_AND_REFUSE("TD[%d] exceeds limit (offset, len) (0x%x, %d) section size %lu!", i, here.offset,
                            here.size, text.size());
    const auto header = text.read<qtx_TD_HEADER_t>(here.offset);
    if (here.size < header.size())
      ZQM_LOG("ERR: ", VERIFICATION_PREFIX "TD[%d] len %d is smaller than qtx_TD_HEADER_t (TDE %d)!", i,
              here.size, +header.flags.is_long);
    previous = here;
  }
  return true;
}

namespace {
bool verify_chain(u32 number, const Operation& operation, const DescriptorTable& descriptors,
                  const MemoryView& text) {
  const u32 first = operation.first_descriptor, last = operation.last_descriptor, total = descriptors.count();
  if (first > last || last >= total)
    return LOG_AND_REFUSE("TD index wrong : OP[%d] start:end (%d:%d) TD total %d", number, first, last,
                          total);
  u32 next_size = 0, next = 0;  // size and offset that the previous descriptor announces
  for (u32 i = first; i <= last; ++i) {
    const TaskDescriptorProperty here = descriptors[i];
    const auto header = text.read<DescriptorHeader>(here.offset);
    const u32 task = header.identity.task;
    if (task != here.task || task != i - first)
      return LOG_AND_REFUSE("TD[%d] (headerTID:TdPropTID:index)=(%d:%d:%d)", i, task, here.task, i - first);
    if (i > first && here.size != (next_size + 1) * sizeof(u32))
      return LOG_AND_REFUSE("TD[%d] len(%d) != prev Hdr1.f.NextSize(%d)", i, here.size, next_size);
    if (i > first && here.offset != next)
      return LOG_AND_REFUSE("TD[%d] offset(0x%x) != prev Hdr5.f.NextPointer(0x%x)", i, here.offset, next);
    next_size = header.chain.next_size;
    next = header.next;
  }
  return true;
}
}  // namespace

bool verifyDescriptors(const DescriptorTable& descriptors, const MemoryView& text,
                       const OperationTable& operations) {
  for (u32 i = 0; i < operations.count(); ++i) {
    const Operation operation = operations[i];
    if (operation.type == 0 && !verify_chain(i, operation, descriptors, text)) return false;
  }
  return true;
}
