// Sends lists of command words to a front-end chip through a channel of the sequencer.
#pragma once
#include "kernel/drivers/scm/sequencer.h"
#include "kernel/threads/semaphore.h"
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/front_end_registers.h"
#include "sense/platform/chip_channel.h"

class ChipLink {
 public:
  static constexpr u32 kMaxWords = 858;

  constexpr ChipLink(Sequencer& sequencer, u32 channel, bool has_pages)
      : sequencer_(sequencer), channel_(channel), has_pages_(has_pages) {}

  bool start(const ChipChannel& settings = {});
  bool enable(bool on) { return _ksq_scm_enable_channel(&sequencer_, channel_, on) == KSQ_ST_OK; }

  // These functions return false if the chip has not accepted the commands.
  bool send(std::span<const u16> words);
  bool send_changes(FrontEndRegisters& registers);
  bool write(u32 number, u16 value);  // see FrontEndRegister::number()
  bool read(u32 number, std::span<u16> values);
  bool read_port(u32 number, std::span<u16> values);

  // Sends a single command without an end marker and checksums.
  bool send_data(u16 command, std::span<const u16> words);

 private:
  // Number of words, including the end marker and the checksums.
  static constexpr u32 kBufferWordCount = kMaxWords + 6;

  // Callers must hold `lock_`.
  bool transfer(u32 words);
  bool finish(u32 words);
  u32 begin(u32 number);

  Sequencer& sequencer_;
  const u32 channel_;
  const bool has_pages_;
  _ksq_lock lock_;  // protects the sent and received words
  _ksq_semaphore finished_;
  alignas(64) u16 sent_[kBufferWordCount] = {}, received_[kBufferWordCount] = {};
};
