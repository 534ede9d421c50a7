// The general-purpose DMA controller. Each channel copies a list of segments between physical addresses, and causes an
// interrupt at the end. The owner of a channel is responsible for cache maintenance.
#pragma once
#include <span>

#include "kernel/devices/device.h"

struct DmaSegment {
  u64 source, destination, length;  // `length` must be less than 4 GB
};

class DmaController : public KSQ_dev_handle {
 public:
  // Called in interrupt context. Must end the transfer with finish().
  using Completion = void (*)(void* argument);

  static constexpr u32 kMaxChannels = 15;
  static constexpr u64 kHighestAddress = 0xFF'FFFF'FFFF;

  constexpr DmaController(const RegisterWindow& window, u32 line, u32 channels = kMaxChannels, u32 first = 0);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  void enable(bool on) { is_enabled_ = on; }  // transfers are refused while the controller is disabled

  // Reserves the requested channel, or channel 0 if the number is too high. KSQ_ST_NO_MEMORY: the channel is in use.
  KSQ_status allocate(u32* channel);
  KSQ_status free(u32 channel);  // may be called while the channel is active
  KSQ_status set_completion(u32 channel, Completion completion, void* argument);

  // Each transfer needs load(), start_channel() and finish(), in this order. load() may allocate memory, so it must be
  // called by a thread.
  KSQ_status load(u32 channel, const DmaSegment* segments, u64 count);
  KSQ_status start_channel(u32 channel);
  KSQ_status finish(u32 channel, u32 aborts);  // waits for the end of the transfer, or aborts it

  KSQ_status refuse_unsupported_method() { return KSQ_ST_BAD_STATE; }
  u64 highest_address() const { return kHighestAddress; }

 private:
  struct Descriptor;
  struct Channel {
    Completion completion = nullptr;
    void* argument = nullptr;
    volatile bool is_busy = false;
    u32 runs = 0;
    DmaSegment first{};  // this and the result are only for debugging
    u32 result[2]{};
    Descriptor* descriptors = nullptr;
    u64 capacity = 0;
  };

  bool reserve_descriptors(Channel& channel, u64 descriptors);
  void handle_interrupt();

  const u32 line_, channel_count_, first_channel_;
  u32 free_channels_ = 0;  // a bit for each channel
  bool is_enabled_ = false;
  Channel channels_[kMaxChannels];
};

// Selector of the control operation that enables or disables the controller.
constexpr u32 KSQ_DMA_ENABLE = 20;
extern const KSQ_dev_method kDmaMethods[11];
constexpr DmaController::DmaController(const RegisterWindow& window, u32 line, u32 channels, u32 first)
    : KSQ_dev_handle(window, kDmaMethods), line_(line), channel_count_(channels), first_channel_(first) {}
