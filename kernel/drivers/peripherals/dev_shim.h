// DMA shims: FIFOs between peripherals and memory. The peripheral fills or empties its channel's FIFO at its own rate.
// The image reads or writes the other end of the FIFO. An interrupt requests this when the fill level reaches a
// threshold, but the image need not wait for it.
//
//   DmaShim shim({kShim, 0x2000}, 0, {.request = 0x1'0020, .done = 0x1'0021, .unavailable = 0x1'0022});
//   DmaShimChannel microphone({kShim + 3 * 0x4000, 0x4000}, shim, {.number = 3, .fifo_size = 256, .threshold = 64});
//   shim.start(); microphone.start(); microphone.enable(wake_reader, this);
//   ... microphone.read(samples)
#pragma once
#include <optional>
#include <span>

#include "kernel/devices/device.h"

enum class ShimDirection : u32 { receive, transmit };

class DmaShimChannel;

class DmaShim : public KSQ_dev_handle {
 public:
  static constexpr u32 kMaxChannels = 17;
  struct Lines {  // interrupt lines
    u32 request, done, unavailable;
  };

  // Each processor has its own bank of interrupt registers.
  constexpr DmaShim(const RegisterWindow& window, u32 id, const Lines& lines, u32 bank = 0);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  void enable();  // also needed after a power loss
  void stop();

 private:
  friend DmaShimChannel;
  using Channel = DmaShimChannel;

  template <typename Action>
  void for_each_channel(Action action);  // calls the action for each enabled channel
  template <typename Status, typename Silence>
  void serve_pending_channels(void (Channel::*service)());
  [[noreturn]] void abort_on_unavailable_channel() const;

  const u32 id_;
  const Lines lines_;
  const u64 group_;                       // offset of this processor's interrupt registers
  Channel* channels_[2][kMaxChannels]{};  // indexed by direction and number
};

// Settings of a channel, which the image defines.
struct ShimChannelSettings {
  u32 number = 0;
  ShimDirection direction = ShimDirection::receive;
  u32 fifo_start = 0, fifo_size = 0;  // position in the shim's memory for this direction, in bytes
  u32 threshold = 1;                  // number of waiting or free bytes at which the channel requests service
  u64 peripheral = 0;                 // address at which the shim accesses the peripheral
};

class DmaShimChannel : public KSQ_dev_handle, public ShimChannelSettings {
 public:
  using Callback = void (*)(void* context);  // called in interrupt context

  constexpr DmaShimChannel(const RegisterWindow& window, DmaShim& shim, const ShimChannelSettings& settings);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  // The callback is called when the channel needs service, and again only after the next read or write.
  void enable(Callback callback, void* context);
  void disable();
  // Sets the transfer sizes of the peripheral: 2^width bytes per unit, and 2^burst units per burst.
  void set_transfer_format(u32 width, u32 burst);
  void reset();                 // empties the FIFO
  u32 available_bytes() const;  // returns the number of waiting bytes, or of free bytes for transmit channels

  // Transfer as many bytes as the FIFO allows, and return their number.
  u32 read(std::span<u8> bytes);
  u32 write(std::span<const u8> bytes);
  u32 fill(u8 byte, u32 count);
  KSQ_status transfer(u32 mode, u8* buffer, u64* size);

  // Called when the peripheral has stopped sending or accepting data. null: the callback from enable() is called.
  Callback completion = nullptr;

 private:
  friend DmaShim;
  using Channel = DmaShimChannel;

  u32 index() const { return static_cast<u32>(direction); }
  u64 registers() const;
  u64 data() const;
  void program();  // (re)starts the hardware channel with an empty FIFO
  void halt();
  void handle_request();
  void handle_transfer_end();
  void unmask_interrupt();
  template <typename Register>
  void write_channel_interrupt_bit() const;

  DmaShim& shim_;
  bool is_enabled_ = false;
  std::optional<u32> transfer_;  // empty: the hardware's setting is kept
  Callback callback_ = nullptr;
  void* context_ = nullptr;
  // Whether the hardware's requests are unmasked; the handler of a request masks them until the next transfer.
  volatile bool is_unmasked_ = false;
};

enum KSQ_shim_selector : u32 {
  KSQ_SHIM_ENABLE = 20,  // parameters: callback and its context
  KSQ_SHIM_DISABLE = 21,
  KSQ_SHIM_AVAILABLE =
      25,  // writes the number of available_bytes bytes, a u32, to the address in the argument
};
constexpr u32 KSQ_XFER_FILL_DEV = 4;  // sends the buffer's first byte repeatedly

extern const KSQ_dev_method kShimMethods[1], kShimChannelMethods[2];
constexpr DmaShim::DmaShim(const RegisterWindow& window, u32 id, const Lines& lines, u32 bank)
    : KSQ_dev_handle(window, kShimMethods), id_(id), lines_(lines), group_(0x1100 + 0x100 * u64{bank}) {}
constexpr DmaShimChannel::DmaShimChannel(const RegisterWindow& window, DmaShim& shim,
                                         const ShimChannelSettings& settings)
    : KSQ_dev_handle(window, kShimChannelMethods), ShimChannelSettings(settings), shim_(shim) {}
