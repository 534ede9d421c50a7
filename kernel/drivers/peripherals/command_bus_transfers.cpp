// Implements the SMBus transfers as command sequences of the two-wire master.
#include <utility>

#include "common/crc8.h"
#include "kernel/core/interrupts.h"
#include "kernel/drivers/peripherals/command_bus_registers.h"
#include "kernel/drivers/peripherals/dev_command_bus.h"

using namespace command_bus;

// Sends commands to the master, and computes the check code of the transferred bytes. The latest command is held back
// until it is known whether it needs a stop condition.
class CommandBus::Program {
 public:
  explicit Program(const CommandBus& bus) : registers_(bus) {}

  void address(u32 address, bool reads) { push(kStartBit, address_byte(address, reads)); }
  void send(std::span<const u8> bytes) {
    for (const u8 byte : bytes) push(0, byte);
  }
  void receive(u32 count) { hold(kReadBit | count); }
  void stop() {
    held_ |= kStopBit;
    flush();
  }
  void flush() {
    if (held_ != kNoCommand) write(registers_, Commands{held_});
    held_ = kNoCommand;
  }

  Crc8 check;

 private:
  static constexpr u32 kNoCommand = 1u << 31;

  void push(u32 command, u32 byte) {
    check.add(static_cast<u8>(byte));
    hold(command | byte);
  }
  void hold(u32 command) {
    flush();
    held_ = command;
  }

  const Registers registers_;
  u32 held_ = kNoCommand;
};

// Returns whether a transfer fits into the FIFOs. The write FIFO must hold the chip's address, a command byte,
// `write_size` bytes and the check code. The read FIFO must hold `read_size` bytes and the check code.
bool CommandBus::fits(u32 write_size, u32 read_size) const {
  return write_size + checksum_size() + 2 <= max_write_size && read_size + checksum_size() <= max_read_size;
}

KSQ_status CommandBus::receiveBytes(u32 address, u8* buffer, u32 size) {
  return size && fits(0, size) ? write_and_read(address, {}, {}, {buffer, size}) : KSQ_ST_INVALID;
}
KSQ_status CommandBus::writeBytes(u32 address, u8 first, const u8* buffer, u32 size) {
  return fits(size, 0) ? write_and_read(address, {&first, 1}, {buffer, size}, {}) : KSQ_ST_INVALID;
}
KSQ_status CommandBus::readWithCommand(u32 address, u8 command, u8* buffer, u32 size) {
  return size && fits(0, size) ? write_and_read(address, {&command, 1}, {}, {buffer, size}) : KSQ_ST_INVALID;
}
KSQ_status CommandBus::writeThenRead(u32 address, const u8* written, u32 write_size, u8* buffer, u32 size) {
  if (!write_size || !size || !fits(write_size, size)) return KSQ_ST_INVALID;
  return write_and_read(address, {written, write_size}, {}, {buffer, size});
}
KSQ_status CommandBus::processCall(u32 address, u8 command, u16 value, u8* reply) {
  const u8 sent[]{command, static_cast<u8>(value), static_cast<u8>(value >> 8)};
  return write_and_read(address, sent, {}, {reply, 2});
}

KSQ_status CommandBus::quickCommand(u32 address, u32 read) {
  const u32 command = kStartBit | kStopBit | address_byte(address, read);
  return transfer({&command, 1}, nullptr, 0);
}

KSQ_status CommandBus::transfer(std::span<const u32> commands, u8* buffer, u32 size) {
  const bool ends = !commands.empty() && commands.back() & kStopBit;
  if (!ends || commands.size() > max_write_size || size > max_read_size) return KSQ_ST_INVALID;
  const Reservation reservation(*this);
  if (reservation.status) return reservation.status;
  {
    const InterruptGuard off;  // an interruption would leave the master without commands during the transfer
    for (const u32 command : commands) write(*this, Commands{command});
  }
  if (const KSQ_status status = complete(size)) return status;
  for (u32 i = 0; i < size; ++i) buffer[i] = receive();
  return KSQ_ST_OK;
}

// Writes `first` and `rest` to the chip, then reads `reply`. Each of them may be empty.
KSQ_status CommandBus::write_and_read(u32 address, std::span<const u8> first, std::span<const u8> rest,
                                      std::span<u8> reply) {
  const Reservation reservation(*this);
  if (reservation.status) return reservation.status;
  Program program(*this);
  if (!first.empty()) {
    program.address(address, false);
    program.send(first);
    program.send(rest);
  }
  if (reply.empty()) {
    append_write_end(program);
    return complete(0);
  }
  program.address(address, true);
  program.receive(static_cast<u32>(reply.size()) + checksum_size());
  program.stop();
  const KSQ_status status = complete(static_cast<u32>(reply.size()) + checksum_size());
  return status ? status : read_reply(reply, program);
}

void CommandBus::append_write_end(Program& program) const {
  const u8 check = program.check.value();
  if (checks_transfers) program.send({&check, 1});
  program.stop();
}

KSQ_status CommandBus::read_reply(std::span<u8> reply, Program& program) {
  for (u8& byte : reply) {
    byte = receive();
    program.check.add(byte);
  }
  return checks_transfers && receive() != program.check.value() ? KSQ_ST_CORRUPT : KSQ_ST_OK;
}

u8 CommandBus::receive() const { return static_cast<u8>(read<ReceivedByte>(*this).word); }

KSQ_status CommandBus::blockRead(u32 address, u8 command, u8* buffer, u32* size) {
  return fits(0, *size) ? read_block(address, {&command, 1}, {}, buffer, size) : KSQ_ST_INVALID;
}

KSQ_status CommandBus::blockProcessCall(u32 address, u8 command, const u8* written, u32 write_size,
                                        u8* buffer, u32* size) {
  constexpr u32 kBothBlocks = 32;
  if (!write_size || !*size || write_size + *size > kBothBlocks) return KSQ_ST_INVALID;
  const u8 head[]{command, static_cast<u8>(write_size)};
  return read_block(address, head, {written, write_size}, buffer, size);
}

KSQ_status CommandBus::read_block(u32 address, std::span<const u8> first, std::span<const u8> rest,
                                  u8* buffer, u32* size) {
  const Reservation reservation(*this);
  if (reservation.status) return reservation.status;
  Program program(*this);
  program.address(address, false);
  program.send(first);
  program.send(rest);
  program.address(address, true);
  program.receive(1);
  block_ = BlockReadState::awaiting_size;
  set_enabled_events(kDone | kByteReceived);
  program.flush();
  const KSQ_status status = complete(0);
  block_ = BlockReadState::none;
  if (status) return status;

  const u32 room = std::exchange(*size, block_size_);
  if (block_size_ > room) {
    reset_fifos();
    return KSQ_ST_TOO_SMALL;
  }
  // Discards the byte after an empty block.
  if (remaining_block_bytes() > block_size_ + checksum_size()) receive();
  program.check.add(static_cast<u8>(block_size_));
  return read_reply({buffer, block_size_}, program);
}

KSQ_status CommandBus::blockWrite(u32 address, u8 command, const u8* buffer, u32 size) {
  if (!size || size > 0xFF || !fits(size, 0)) return KSQ_ST_INVALID;
  const Reservation reservation(*this);
  if (reservation.status) return reservation.status;
  const bool goes_off = powers_each_transfer && users_ == 1;
  const bool waits = !completion_ || poll_interval || goes_off;

  const u8 head[]{command, static_cast<u8>(size)};
  {
    // An interruption between the commands could end the transfer early, and the rest would be executed as a new one.
    const InterruptGuard off;
    Program program(*this);
    program.address(address, false);
    program.send(head);
    program.send({buffer, size});
    append_write_end(program);
    if (!waits) {
      finish_write_in_background();
      return KSQ_ST_OK;
    }
  }
  const KSQ_status status = complete(0);
  if (!completion_) return status;
  completion_(context_, status);
  return KSQ_ST_OK;
}
