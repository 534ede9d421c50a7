// Driver for the two-wire master with the SMBus protocol. It performs one complete transfer at a time, with a check
// code if enabled. Chips have 7-bit addresses.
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

// Settings that the image defines. Times are in microseconds.
struct CommandBusSettings {
  u32 line = 0;           // interrupt line
  u32 poll_interval = 0;  // 0: the master signals the end of a transfer with an interrupt
  u64 time_limit = 0;     // per transfer; 0: none
  // Options, and the values of the timing registers. 0: the hardware keeps its own value.
  u32 control_bits = 0;
  u32 timing[5] = {};
  u32 max_read_size = 64, max_write_size = 64;  // capacities of the FIFOs
  bool checks_transfers = false;                // adds a check code to each transfer

  PowerManager* power_manager = nullptr;  // null: the master always has power
  u32 power_device = 0;
  // Switches the power on for each transfer; otherwise the owner calls wake() and idle().
  bool powers_each_transfer = false;
  bool masks_interrupt_for_reset = false;  // for masters that report false events when their FIFOs are reset
  const char* name = nullptr;
};

// Transfers return KSQ_ST_INVALID for an invalid size, KSQ_ST_NOT_READY without power, KSQ_ST_NOT_FOUND if the chip
// does not acknowledge, KSQ_ST_TIMED_OUT, and the following:
constexpr KSQ_status KSQ_ST_TRANSFER_FAILED{0x8000'000A};  // the transfer was interrupted
constexpr KSQ_status KSQ_ST_CORRUPT{0x8000'0014};          // the check code is wrong

class CommandBus : public KSQ_dev_handle, public CommandBusSettings {
 public:
  using Completion = void (*)(void* context, KSQ_status status);

  constexpr CommandBus(const RegisterWindow& window, const CommandBusSettings& settings);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  KSQ_status wake();  // calls are counted; each needs a call of idle()
  KSQ_status idle();

  KSQ_status receiveBytes(u32 address, u8* buffer, u32 size);
  KSQ_status writeBytes(u32 address, u8 first, const u8* buffer, u32 size);  // `size` excludes the first byte
  // Executes any sequence of the master's commands.
  KSQ_status transfer(std::span<const u32> commands, u8* buffer, u32 size);
  KSQ_status quickCommand(u32 address, u32 read);
  KSQ_status readWithCommand(u32 address, u8 command, u8* buffer, u32 size);
  KSQ_status writeThenRead(u32 address, const u8* written, u32 write_size, u8* buffer, u32 size);
  KSQ_status processCall(u32 address, u8 command, u16 value, u8* reply);  // the reply has two bytes

  // Blocks contain their length. `size` is the buffer's size, and receives the block's size. KSQ_ST_TOO_SMALL: the
  // block does not fit.
  KSQ_status blockRead(u32 address, u8 command, u8* buffer, u32* size);
  KSQ_status blockProcessCall(u32 address, u8 command, const u8* written, u32 write_size, u8* buffer,
                              u32* size);
  KSQ_status blockWrite(u32 address, u8 command, const u8* buffer, u32 size);

  // Sets a function that is called in interrupt context at the end of each block write, and for errors between
  // transfers. With it, blockWrite() does not wait.
  void set_completion(Completion function, void* context);

  KSQ_status busState(bool* data_held, bool* clock_held);  // returns the lines that a chip holds low

  // The events of the last transfer; defined in command_bus_registers.h.
  u32 events() const { return events_; }
  u32 interrupt_count() const { return interrupts_; }

  // Writes a crash log section with the name and four registers.
  static u32 write_crashlog(void* bus, u8* output, u32 capacity);

 private:
  class Program;
  enum class BlockReadState : u8 { none, awaiting_size, reading_data };

  // Reserves the bus and powers it until the end of the scope. `status` contains the reason if this fails.
  class Reservation {
   public:
    explicit Reservation(CommandBus& bus) : guard_(bus.lock_), bus_(bus), status(bus.begin()) {}
    ~Reservation() {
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
  void restore_registers();
  void set_enabled_events(u32 events);  // selects the events that cause interrupts

  u32 checksum_size() const { return checks_transfers; }
  bool fits(u32 write_size, u32 read_size) const;
  KSQ_status write_and_read(u32 address, std::span<const u8> first, std::span<const u8> rest,
                            std::span<u8> reply);
  KSQ_status read_block(u32 address, std::span<const u8> first, std::span<const u8> rest, u8* buffer,
                        u32* size);
  void append_write_end(Program& program) const;
  KSQ_status read_reply(std::span<u8> reply, Program& program);
  u8 receive() const;

  KSQ_status complete(u32 expected);  // `expected`: number of bytes to receive
  KSQ_status wait_for_transfer_end();
  KSQ_status result(u32 expected) const;
  void reset_fifos();

  bool handle_events();
  u32 remaining_block_bytes() const;
  void request_block_data();
  void handle_interrupt();
  void finish_write_in_background();
  void finish_write(KSQ_status status);
  void wait_for_write();

  _ksq_lock lock_;  // protects the number of users and the current transfer
  u32 users_ = 0;
  _ksq_semaphore ended_;
  u32 events_ = 0, levels_ = 0;  // register values at the last check
  u32 interrupts_ = 0;
  volatile BlockReadState block_ = BlockReadState::none;
  volatile u32 block_size_ = 0;

  Completion completion_ = nullptr;
  void* context_ = nullptr;
  volatile bool is_between_transfers_ = true;
  volatile bool is_writing_ = false;  // a block is being written in the background
  _ksq_timer_call write_limit_;
};

extern const KSQ_dev_method kCommandBusMethods[1];
constexpr CommandBus::CommandBus(const RegisterWindow& window, const CommandBusSettings& settings)
    : KSQ_dev_handle(window, kCommandBusMethods), CommandBusSettings(settings) {}
