#include "neural/framework/host/channel_manager.h"

#include <cstring>

#include "kernel/core/interrupts.h"
#include "neural/framework/platform/platform_isr_manager.h"
#include "neural/framework/tasks/task_pool.h"

CChannelManager::CChannelManager(const char* name, CObject* parent, u64 channels)
    : CObject(name, parent), count_(channels), entries_(new Entry[channels]) {}

CChannelManager::~CChannelManager() { close(); }

void CChannelManager::close() {
  Stop();
  if (const u32 handler = std::exchange(handler_, 0)) CISRManager::instance->Unregister(handler);
  end();
}

void CChannelManager::Init(u64 index, const ChannelParameters& plan) {
  Entry& entry = entries_[index];
  std::strncpy(entry.name, plan.name, sizeof entry.name - 1);
  entry.direction = plan.direction;
  entry.channel.emplace(*this, index, plan.entries, plan.direction);
}

void CChannelManager::Spawn(int priority, int interrupt) {
  constexpr u64 kStackSize = 384;
  interrupt_ = interrupt;
  spawn(name(), priority, kStackSize, {doorbell_signal_, delayed_ring_signal_});
  if (interrupt_ < 0) return;
  handler_ = CISRManager::instance->Register(static_cast<u32>(interrupt_), Signal, this);
  ZQM_ASSERT(handler_);
}

void CChannelManager::Start() {
  if (interrupt_ >= 0) CISRManager::instance->Unmask(static_cast<u32>(interrupt_));
}
void CChannelManager::Stop() {
  if (interrupt_ >= 0) CISRManager::instance->Mask(static_cast<u32>(interrupt_));
}

int CChannelManager::Signal(void* argument) {
  auto& manager = *static_cast<CChannelManager*>(argument);
  manager.SignalManage();
  bool calls_back = false;
  for (u64 i = 0; i < manager.count_; ++i) {
    const Entry& entry = manager.entries_[i];
    if (entry.channel) entry.channel->notify_listener();
    calls_back |= entry.callback != nullptr;
  }
  if (calls_back) ignore(KSQ_semaphore_signal(manager.doorbell_signal_));
  return 1;
}

void CChannelManager::on_signal(_ksq_semaphore* semaphore) {
  if (semaphore == delayed_ring_signal_) return DoorBellCoalesce();
  for (u64 i = 0; i < count_; ++i) run_callback(entries_[i]);
}

void CChannelManager::run_callback(const Entry& entry) const {
  Callback callback;
  void* argument;
  {
    const UnmeasuredInterruptGuard alone;
    callback = entry.callback;
    argument = entry.argument;
  }
  if (callback && entry.channel->has_message()) callback(argument);
}

Channel* CChannelManager::RegisterByIndex(u64 index, Callback callback, void* argument, void* signal) {
  if (index >= count_) return nullptr;
  Entry& entry = entries_[index];
  {
    const UnmeasuredInterruptGuard alone;
    if (!entry.channel || std::exchange(entry.is_registered, true)) return nullptr;
    entry.callback = callback;
    entry.argument = argument;
    entry.signal = signal;
  }
  run_callback(entry);
  return &*entry.channel;
}

void CChannelManager::Unregister(const Channel* channel) {
  for (u64 i = 0; i < count_; ++i) {
    Entry& entry = entries_[i];
    if (!channel || !entry.channel || &*entry.channel != channel) continue;
    const UnmeasuredInterruptGuard alone;
    entry.is_registered = false;
    entry.callback = nullptr;
    entry.argument = entry.signal = nullptr;
  }
}

void CChannelManager::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  Max channels = %d\n", static_cast<int>(count_));
  if (task()) out("  Thread priority = %d\n", framework_priority(task()));
  out("  Signal semaphore = %#x\n", short_address(doorbell_signal_));
  out("  Die request semaphore = %#x\n", short_address(end_request_semaphore()));
  out("  Doorbell cadence = %d us\n", static_cast<int>(min_doorbell_interval_));
  for (u64 i = 0; i < count_; ++i) {
    const Entry& entry = entries_[i];
    if (!entry.channel) continue;
    const Channel::Statistics now = entry.channel->statistics();
    out("  [%04x]: %s %s\n", static_cast<u32>(i), entry.name,
        entry.direction == kNotificationsFromFirmware ? "[UNIDIRECTIONAL]" : "");
    out("    IOP ch = %p, slots = %d, user_signal = %d\n", static_cast<const void*>(&*entry.channel),
        static_cast<int>(entry.channel->size()), static_cast<int>(short_address(entry.signal)));
    out("    tx = %ld [out = %d]\n", static_cast<long>(now.sent), now.next_sent);
    out("    rx = %ld [in = %d]\n", static_cast<long>(now.received), now.next_received);
  }
}
