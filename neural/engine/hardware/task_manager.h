// The engine's task manager: eight queues with room for two networks each. A queue's number is the urgency of its
// networks; while one of them is aborted, it has another for a time, so that the engine comes to its end.
#pragma once
#include "neural/engine/hardware/request.h"
#include "neural/engine/hardware/task_descriptors.h"

constexpr u32 kTaskQueues = 8, kQueueSlots = 2, kMostQueued = 0xFFFF;  // task descriptors in a queue

class CVrbTMDrvY59 : public CDeviceDriver {
 public:
  static inline CVrbTMDrvY59* pInstance = nullptr;

  explicit CVrbTMDrvY59(Registers engine);
  ~CVrbTMDrvY59() override { pInstance = nullptr; }
  int Reset() override;

  // The engine fetches the first descriptor itself, and is particular about where that lies.
  static bool can_enqueue(const sQtxEngineRequest& request);
  void enqueueTM(const sQtxEngineRequest& request, u32 queue, u32 slot, u32 network) const;
  void ClearNID(u32 queue, u32 slot, u32 network) const;  // of one that has ended

  u32 getTQCount(u32 queue) const;  // task descriptors that wait
  bool WaitedOut(u32 queue, u32 tries) const;
  void FlushQueue(u32 queue) const;  // waits for its end
  void RaiseQueuePriorityForFlush(u32 queue) const;
  bool isQueueFlushing(u32 queue) const;
  void RestoreQueuePriorityFromFlush(u32 queue) const;

  // Only what has already begun goes on. An abort takes both networks out of a queue; the engine must be idle.
  void DisableTQs() const;
  void EnableTQs() const;
  bool is_idle() const;
  bool waitTMIdle(u32 milliseconds) const;
  void AbortTQ(u32 queue) const;
  void GetLastCommittedTDInfo(u32* network, u32* task) const;

  // Of this generation's longer descriptors.
  bool ParseTD(const void* text, u64 size, QTXRegs_t& image, qtx_TD_HEADER_t& header, bool) const;
  bool GenerateTD(void* text, u64& size, const QTXRegs_t& image, const qtx_TD_HEADER_t& header, bool) const;
  void PrintTD(const qtx_TD_HEADER_t&, bool) const {}
  u32 GetMaxTDSize() const { return 4096; }
  [[noreturn]] void StopTqEnable(u32 queue, u32, u32) const;
};
