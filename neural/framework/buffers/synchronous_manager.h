// A manager of lent buffers that can also exchange several of them with the host at once: it gets a message with them when
// the last one has been released.
#pragma once
#include "common/list.h"
#include "neural/framework/buffers/dynamic_manager.h"

struct BufferExchange : Link<BufferExchange> {
  u32 pin;
  u32 outstanding;  // buffers that are still used
  BufferMessage message;
};

class CBufferPoolDynamicManagerSynch : public CBufferPoolDynamicManager {
 public:
  CBufferPoolDynamicManagerSynch(const char* name, CObject* parent, int priority, Channel& from_host,
                                 Channel& to_host, CSharedMemory& host, u32 most_pools,
                                 bool describes_missing);
  ~CBufferPoolDynamicManagerSynch() override { End(); }

  bool Return(CBuffer& buffer, bool may_recycle = true) override;
  void Async(std::span<CBuffer* const> buffers, u32 value) override;
  void GiveAccessToHost(u32 pin, std::span<CBuffer* const> buffers, std::span<const u8> payload) override;
  void Info(Outputter out) const override;

 private:
  void ProcessH2T(u64 address, u64 length, u64 argument) override;
  bool Match(CBuffer& buffer);  // whether an exchange waits for it, and gives it back to the host
  BufferExchange* find(u64 address);
  void complete(BufferExchange& exchange);

  const std::unique_ptr<BufferExchange[]> exchanges_;
  List<BufferExchange, BufferExchange> free_, pending_;
  mutable _zqm_mutex exchanging_;  // for them
};
