// A manager of lent buffers that can also exchange groups of buffers with the host: the host receives a message with
// the whole group after the last of its buffers has been released.
#pragma once
#include "common/list.h"
#include "neural/framework/buffers/dynamic_manager.h"

struct BufferExchange : Link<BufferExchange> {
  u32 pin;
  u32 in_use;  // a bit for each buffer in the message that is still in use
  BufferMessage message;
};

class CBufferPoolDynamicManagerSynch : public CBufferPoolDynamicManager {
 public:
  CBufferPoolDynamicManagerSynch(const char* name, CObject* parent, int priority, Channel& from_host,
                                 Channel& to_host, CSharedMemory& host, u32 max_pools,
                                 bool describes_missing);
  ~CBufferPoolDynamicManagerSynch() override { End(); }

  bool Return(CBuffer& buffer, bool may_recycle = true) override;
  void Async(std::span<CBuffer* const> buffers, u32 value) override;
  void GiveAccessToHost(u32 pin, std::span<CBuffer* const> buffers, std::span<const u8> payload) override;
  void Info(PrintFunction out) const override;

 private:
  void ProcessH2T(u64 address, u64 length, u64 argument) override;
  // Called when a buffer is released. Sends the messages that only waited for this buffer. Returns whether any message
  // contains the buffer; its memory then returns to the host with that message.
  bool Match(CBuffer& buffer);
  void complete(BufferExchange& exchange);

  const std::unique_ptr<BufferExchange[]> exchanges_;
  List<BufferExchange, BufferExchange> free_, pending_;
  mutable _zqm_mutex exchanging_;  // protects both lists
};
