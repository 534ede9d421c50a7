// The FIFOs between a sensing coprocessor and the host, and the registers that report when they have data or free
// space.
#pragma once
#include <deque>
#include <functional>
#include <span>
#include <vector>

#include "soc/chip_interface.h"
#include "soc/storage.h"

namespace soc {

class Dock : public RegisterStorage {
 public:
  static constexpr u32 kFifoSize = 2048;  // bytes in each direction

  Dock(ChipInterface& chip, u32 line) : event_registers(*this), chip_(chip), line_(line) {}

  // Register window of the FIFOs
  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  // The host's end. receive() removes and returns bytes that the firmware has sent; send() adds bytes for the firmware.
  std::vector<u8> receive(std::size_t max = kFifoSize);
  std::size_t send(std::span<const u8> bytes);  // returns the number of bytes that fitted
  void notify();
  std::function<void()> on_data;             // called when the first bytes arrive in the empty FIFO
  std::function<void()> on_space_available;  // called when the firmware has read data

  class EventRegisters : public RegisterStorage {
   public:
    explicit EventRegisters(Dock& dock) : dock_(dock) {}
    u64 read(u64 offset, int width) override;
    void write(u64 offset, int width, u64 value) override;

   private:
    Dock& dock_;
  } event_registers;

 private:
  u32 free_space() const { return kFifoSize - static_cast<u32>(to_host_.size()); }
  u32 events() const;
  u32 pending_notifications() const;
  void update_interrupt_line();

  ChipInterface& chip_;
  const u32 line_;
  std::deque<u8> to_host_, from_host_;
  bool is_notified_ = false;
};

}  // namespace soc
