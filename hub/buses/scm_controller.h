// Interface of a bus controller for register ports. It is implemented by the sequencers for SPI and I2C, and by the I2C
// controller that the firmware drives without a sequencer.
#pragma once
#include "hub/buses/sequence.h"
#include "kernel/drivers/peripherals/dev_pins.h"
#include "kernel/drivers/scm/records.h"

class HMXRegisterPort;
struct SCMChannelState;

constexpr KSQ_status KSQ_ST_CHANNEL_FAILED{0x8000'0011};  // the bus has failed during a transfer

// Settings of an SPI bus.
struct HMXBusSetup {
  u32 frequency;  // in Hz
  u32 mode;       // 0 to 3
  u32 bits_per_word;
  u32 is_inverted;  // whether the polarity of the select line is inverted
};

// Connects a port to its chip.
struct HMXBusChannel {
  u16 channel;      // channel of the sequencer, or slot of a controller without a sequencer
  u16 bus_address;  // I2C address, or number of the SPI bus's select line
  PinController* pin_controller = nullptr;
  u16 pin = 0;  // the pin with which the chip triggers transfers
  u32 pin_function = 0;
  HMXBusSetup bus_setup{};

  HMXRegisterPort* owner = nullptr;
  SCMChannelState* state = nullptr;
};

// Called in interrupt context when the channel has collected enough frames, or needs to be recovered.
struct HMXCompletionCallback {
  KSQ_status (*function)(void* context) = nullptr;
  void* context = nullptr;

  void operator()() const {
    if (function) ignore(function(context));
  }
};

class SCMController {
 public:
  virtual void attachChannel(HMXBusChannel& channel) = 0;
  virtual void configureBus(HMXBusChannel& channel, const HMXBusSetup* setup) = 0;
  virtual void applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) = 0;

  // Executes a single transfer. Returns when it has ended, or after the port's `max_transfer_time`.
  virtual KSQ_status transfer(HMXBusChannel& channel, HMXSequence sequence, std::span<std::byte> result) = 0;

  // These functions control transfers that start automatically. The result of each transfer is a frame. The channel
  // stores frames in a ring; `frames` is their maximum number.
  virtual void enableChannel(HMXBusChannel&, u32 /*trigger*/) {}
  virtual void disableChannel(HMXBusChannel&) {}
  virtual void setBuffers(HMXBusChannel&, std::span<std::byte> /*program*/,
                          std::span<std::byte> /*results*/) {}
  virtual void startOneShot(HMXBusChannel&, HMXSequence, HMXCompletionCallback) {}
  virtual void startTriggered(HMXBusChannel&, HMXSequence, u32 /*frames*/, u32 /*trigger*/,
                              HMXCompletionCallback) {}
  // startTimed() and startTimedRing() start a transfer periodically; the period is in microseconds.
  virtual void startTimed(HMXBusChannel&, HMXSequence, u32 /*period*/, HMXCompletionCallback) {}
  virtual void startTimedRing(HMXBusChannel&, HMXSequence, u32 /*frames*/, u32 /*period*/,
                              HMXCompletionCallback) {}
  virtual void start(HMXBusChannel&) {}
  virtual void setEnabled(HMXBusChannel&, bool) {}
  virtual void stopTrigger(HMXBusChannel&) {}
  virtual void flush(HMXBusChannel&) {}
  virtual void set_frames_per_interrupt(HMXBusChannel&, u32 /*frames*/) {
  }  // number of frames before the completion is called
  // Must be called after each call of the completion: enables the next one, and restarts the channel if it has failed.
  virtual void recover(HMXBusChannel&) {}
  virtual void stop(HMXBusChannel&) {}

  // Returns the oldest complete frame, if there is one, with its start time in microseconds.
  virtual u32 fetchResult(HMXBusChannel&, HMXSequence, std::span<std::byte>, u64* /*time*/ = nullptr) {
    return 0;
  }
  virtual u32 resultFrameBytes(HMXBusChannel&, HMXSequence) { return 0; }

 protected:
  ~SCMController() = default;
};
