// The engine's task manager: eight queues with two slots for networks each. The queue's number is the priority of its
// networks. During an abort, networks may temporarily get another priority, so that the engine completes them.
#pragma once
#include "neural/engine/hardware/request.h"
#include "neural/engine/hardware/task_descriptors.h"

// kMaxQueuedTasks: maximum number of task descriptors in a queue.
constexpr u32 kTaskQueueCount = 8, kQueueSlotCount = 2, kMaxQueuedTasks = 0xFFFF;

class CVrbTMDrvY59 : public CDeviceDriver {
 public:
  static inline CVrbTMDrvY59* pInstance = nullptr;

  explicit CVrbTMDrvY59(Registers engine);
  ~CVrbTMDrvY59() override { pInstance = nullptr; }
  int Reset() override;

  // Returns whether the first descriptor's address and size meet the requirements of the engine, which fetches it
  // directly.
  static bool can_enqueue(const sQtxEngineRequest& request);
  void enqueueTM(const sQtxEngineRequest& request, u32 queue, u32 slot, u32 network) const;
  void ClearNID(u32 queue, u32 slot, u32 network) const;  // call this when the network has ended

  u32 getTQCount(u32 queue) const;  // number of waiting task descriptors
  bool WaitedOut(u32 queue, u32 tries) const;
  void FlushQueue(u32 queue) const;  // returns when the queue is empty
  void RaiseQueuePriorityForFlush(u32 queue) const;
  bool isQueueFlushing(u32 queue) const;
  void RestoreQueuePriorityFromFlush(u32 queue) const;

  // While the queues are disabled, only networks that have already begun continue. `AbortTQ` removes both networks of a
  // queue; the engine must be idle.
  void DisableTQs() const;
  void EnableTQs() const;
  bool is_idle() const;
  bool waitTMIdle(u32 milliseconds) const;
  void AbortTQ(u32 queue) const;
  void GetLastCommittedTDInfo(u32* network, u32* task) const;

  // Parse and generate task descriptors in this generation's longer format.
  bool ParseTD(const void* text, u64 size, QTXRegs_t& image, qtx_TD_HEADER_t& header, bool) const;
  bool GenerateTD(void* text, u64& size, const QTXRegs_t& image, const qtx_TD_HEADER_t& header, bool) const;
  void PrintTD(const qtx_TD_HEADER_t&, bool) const {}
  u32 GetMaxTDSize() const { return 4096; }
  [[noreturn]] void StopTqEnable(u32 queue, u32, u32) const;
};
