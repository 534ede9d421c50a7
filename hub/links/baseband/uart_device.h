// A UART whose data is transferred by another device, and whose pins have other functions while the link sleeps.
#pragma once
#include <array>

#include "hub/framework/devices.h"
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/services/command.h"

class UartDevice {
 public:
  enum Event : u32 {
    kLineActivity = 1,
    kDataReceived = 2,
    kDataTransmitted = 3,
    kPeerWakes = 4,
    kEventCount
  };
  enum Pin : u32 { kReceivePin, kTransmitPin, kPinCount };
  // `interrupt_on_rising_edge` and `interrupt_on_falling_edge` report an edge as an event.
  enum class PinUse : u32 { off, uart, interrupt_on_rising_edge, interrupt_on_falling_edge, low, high };
  enum class Pull : u32 { none, up, down, unchanged };

  virtual void init() = 0;
  virtual void setLinkPower(bool on) = 0;
  virtual void setSubdomainPower(Pin pin, PinUse use, Pull pull) = 0;
  virtual void configure(u32 rate, u32 option) = 0;

  virtual void startTransmit() = 0;
  virtual void stopTransmit() = 0;  // waits until all data has been sent
  // Returns the number of accepted bytes; an event reports when they have been sent. With `is_repeated`, a single byte
  // is sent repeatedly.
  virtual u64 write(Bytes data, bool is_repeated) = 0;

  virtual void startReceive() = 0;
  virtual void stopReceive() = 0;
  virtual u64 read(std::span<std::byte> out) = 0;

  // Sets the function that is called for an event, in interrupt context.
  void setCallback(Event event, void (*function)(void* context), void* context) {
    callbacks_[event] = {function, context};
  }
  void set_event_source(Event event, RunLoopEventSource& source) {
    setCallback(
        event, [](void* to) { static_cast<RunLoopEventSource*>(to)->signal(); }, &source);
  }

 protected:
  ~UartDevice() = default;
  std::array<Uart::Callback, kEventCount> callbacks_{};
};

// A UART whose data is transferred by a DMA shim.
class ShimUartDevice final : public UartDevice {
 public:
  constexpr ShimUartDevice(Uart& uart, u32 power_device, DmaShimChannel& transmit, DmaShimChannel& receive,
                           const std::array<PinSetting, kPinCount>& pins)
      : uart_(uart), power_device_(power_device), transmit_(transmit), receive_(receive), pins_(pins) {}

  void init() override;
  void setLinkPower(bool on) override;
  void setSubdomainPower(Pin pin, PinUse use, Pull pull) override;
  void configure(u32 rate, u32 option) override;
  void startTransmit() override;
  void stopTransmit() override;
  u64 write(Bytes data, bool is_repeated) override;
  void startReceive() override;
  void stopReceive() override;
  u64 read(std::span<std::byte> out) override;

 private:
  void set(std::initializer_list<u32> selectors, bool on);

  Uart& uart_;
  const u32 power_device_;
  DmaShimChannel& transmit_;
  DmaShimChannel& receive_;
  const std::array<PinSetting, kPinCount>& pins_;  // pin settings for use by the UART
  bool was_powered_ = false;
};
