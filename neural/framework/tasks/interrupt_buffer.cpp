#include "neural/framework/tasks/interrupt_buffer.h"

void CInterruptBuffer::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  Depth(%zu) NodeBuf(0x%08x) wr(%u) rd(%u) rdCnt(%u) wrCnt(%u) errCode(0x%x) \n", std::size_t{nodes_},
      static_cast<u32>(reinterpret_cast<u64>(events_.get())), static_cast<u32>(write_),
      static_cast<u32>(read_), taken_, written_, error_);
}
