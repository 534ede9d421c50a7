// The general-purpose DMA controller: each of its channels copies a list of segments between physical addresses and
// interrupts when all is there. Owners look after the caches.
#pragma once
#include <span>

#include "kernel/devices/device.h"

struct DmaSegment {
  u64 source, destination, length;  // bytes; less than 4 GB
};

class DmaController : public KSQ_dev_handle {
 public:
  using Completion = void (*)(void* argument);  // in interrupt context; calls finish()

  static constexpr u32 kMostChannels = 15;
  static constexpr u64 kHighestAddress = 0xFF'FFFF'FFFF;

  constexpr DmaController(const RegisterWindow& window, u32 line, u32 channels = kMostChannels,
                          u32 first = 0);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  void enable(bool on) { is_enabled_ = on; }  // programs are refused until then

  // Takes the wanted channel, or channel 0 if there is none of that number. KSQ_ST_NO_MEMORY: it is taken.
  KSQ_status allocate(u32* channel);
  KSQ_status free(u32 channel);  // whatever it does
  KSQ_status set_completion(u32 channel, Completion completion, void* argument);

  // A channel is loaded, started, and finished before it is loaded again. For threads, since it may allocate.
  KSQ_status load(u32 channel, const DmaSegment* segments, u64 count);
  KSQ_status start_channel(u32 channel);
  KSQ_status finish(u32 channel, u32 aborts);  // waits until it has stopped, or makes it stop

  KSQ_status unsupported() { return KSQ_ST_BAD_STATE; }
  u64 highest_address() const { return kHighestAddress; }

 private:
  struct Descriptor;
  struct Channel {
    Completion completion = nullptr;
    void* argument = nullptr;
    volatile bool is_busy = false;
    u32 runs = 0;
    DmaSegment first{};  // this and the result are for the developer with a debugger
    u32 result[2]{};
    Descriptor* descriptors = nullptr;
    u64 capacity = 0;
  };

  bool make_room(Channel& channel, u64 descriptors);
  void serve_interrupt();

  const u32 line_, channel_count_, first_channel_;
  u32 free_channels_ = 0;  // a bit each
  bool is_enabled_ = false;
  Channel channels_[kMostChannels];
};

constexpr u32 KSQ_DMA_ENABLE = 20;  // selector of the control operation
extern const KSQ_dev_method kDmaMethods[11];
constexpr DmaController::DmaController(const RegisterWindow& window, u32 line, u32 channels, u32 first)
    : KSQ_dev_handle(window, kDmaMethods), line_(line), channel_count_(channels), first_channel_(first) {}
