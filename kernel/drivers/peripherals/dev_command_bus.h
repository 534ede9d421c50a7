// The two-wire master as a device that speaks SMBus: one transfer at a time, each complete with its check code. Chips have
// addresses of seven bits.
//
//   CommandBus bus({kBlock, 0x1000}, {.line = 0x1'0014, .time_limit = 25'000});
//   u8 value[2];
//   if (const KSQ_status status = bus.readWithCommand(0x48, kTemperature, value, 2)) ...
#pragma once
// needs: kernel/drivers/peripherals/command_bus_transfers.cpp
#include <span>

#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "kernel/time/timer.h"

// What an image declares. Times are microseconds.
struct CommandBusSettings {
  u32 line = 0;           // interrupt
  u32 poll_interval = 0;  // 0: the master interrupts when a transfer has ended
  u64 time_limit = 0;     // of a transfer; 0: none
  u32 control_bits = 0;   // options and the clock divider
  u32 timing[5] = {};
  u32 largest_read = 64, largest_write = 64;  // what the FIFOs hold
  bool checks_transfers = false;              // a check code goes behind each transfer

  PowerManager* power_manager = nullptr;  // null: the master always has power
  u32 power_device = 0;
  bool powers_itself = false;              // for each transfer; otherwise its owner wakes it and lets it idle
  bool masks_interrupt_for_reset = false;  // resetting the FIFOs looks like an event to some masters
  const char* name = nullptr;
};

// Transfers answer KSQ_ST_INVALID for a wrong size, KSQ_ST_NOT_READY without power, KSQ_ST_NOT_FOUND when the chip does not
// acknowledge, KSQ_ST_TIMED_OUT, and these:
constexpr KSQ_status KSQ_ST_TRANSFER_FAILED{0x8000'000A};  // it broke off
constexpr KSQ_status KSQ_ST_CORRUPT{0x8000'0014};          // the check code is wrong

class CommandBus : public KSQ_dev_handle, public CommandBusSettings {
 public:
  using Completion = void (*)(void* context, KSQ_status status);

  constexpr CommandBus(const RegisterWindow& window, const CommandBusSettings& settings);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  KSQ_status wake();  // counted
  KSQ_status idle();

  KSQ_status receiveBytes(u32 address, u8* buffer, u32 size);
  KSQ_status writeBytes(u32 address, u8 first, const u8* buffer, u32 size);  // size: behind the first
  // Any commands, as the master executes them.
  KSQ_status transfer(std::span<const u32> commands, u8* buffer, u32 size);
  KSQ_status quickCommand(u32 address, u32 read);
  KSQ_status readWithCommand(u32 address, u8 command, u8* buffer, u32 size);
  KSQ_status writeThenRead(u32 address, const u8* written, u32 write_size, u8* buffer, u32 size);
  KSQ_status processCall(u32 address, u8 command, u16 value, u8* reply);  // of two bytes

  // Blocks tell their length. Size: of the buffer, then of the block; KSQ_ST_TOO_SMALL when it does not fit.
  KSQ_status blockRead(u32 address, u8 command, u8* buffer, u32* size);
  KSQ_status blockProcessCall(u32 address, u8 command, const u8* written, u32 write_size, u8* buffer,
                              u32* size);
  KSQ_status blockWrite(u32 address, u8 command, const u8* buffer, u32 size);

  // Somebody who is told, in interrupt context, how each block write has ended, and of errors between transfers. With him
  // blockWrite does not wait.
  void set_completion(Completion function, void* context);

  KSQ_status busState(bool* data_held, bool* clock_held);  // lines that a chip keeps low

  u32 events() const { return events_; }  // of the last transfer, as in command_bus_registers.h
  u32 interrupts() const { return interrupts_; }

  // A crash-log section: the name and four registers.
  static u32 write_crashlog(void* bus, u8* output, u32 room);

 private:
  class Program;
  enum class Block : u8 { none, expected, counted };

  // The bus is the caller's, and has power, until the end of the scope; unless `status` says why not.
  class Turn {
   public:
    explicit Turn(CommandBus& bus) : guard_(bus.lock_), bus_(bus), status(bus.begin()) {}
    ~Turn() {
      if (status == KSQ_ST_OK) bus_.end();
    }

   private:
    const LockGuard guard_;
    CommandBus& bus_;

   public:
    const KSQ_status status;
  };

  KSQ_status begin();
  void end();
  KSQ_status add_user();
  KSQ_status remove_user();
  void restore();
  void listen_to(u32 events);  // that may interrupt

  u32 check_size() const { return checks_transfers; }
  bool fits(u32 write_size, u32 read_size) const;
  KSQ_status exchange(u32 address, std::span<const u8> first, std::span<const u8> rest, std::span<u8> reply);
  KSQ_status read_block(u32 address, std::span<const u8> first, std::span<const u8> rest, u8* buffer,
                        u32* size);
  void finish_writing(Program& program) const;
  KSQ_status fetch(std::span<u8> reply, Program& program);
  u8 receive() const;

  KSQ_status complete(u32 expected);  // bytes received
  KSQ_status wait_for_end();
  KSQ_status result(u32 expected) const;
  void reset_fifos();

  bool look();
  u32 rest_of_block() const;
  void request_block();
  void serve_interrupt();
  void leave_write();
  void finish_write(KSQ_status status);
  void wait_for_write();

  _ksq_lock lock_;  // guards the count of users and whoever has the bus
  u32 users_ = 0;
  _ksq_semaphore ended_;
  u32 events_ = 0, levels_ = 0;  // registers at the last look
  u32 interrupts_ = 0;
  volatile Block block_ = Block::none;
  volatile u32 block_size_ = 0;

  Completion completion_ = nullptr;
  void* context_ = nullptr;
  volatile bool is_between_transfers_ = true;
  volatile bool is_writing_ = false;  // a block that nobody waits for
  _ksq_timer_call write_limit_;
};

extern const KSQ_dev_method kCommandBusMethods[1];
constexpr CommandBus::CommandBus(const RegisterWindow& window, const CommandBusSettings& settings)
    : KSQ_dev_handle(window, kCommandBusMethods), CommandBusSettings(settings) {}
