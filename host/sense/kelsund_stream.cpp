#include "host/sense/kelsund_stream.h"

#include <cstring>

#include "sense/kelsund_chip/protocol.h"

namespace host {
namespace {
constexpr soc::Time kTransferTime = 50 * soc::kMicrosecond;
}  // namespace

KelsundStream::KelsundStream(SecondCoprocessor& coprocessor, soc::ChipInterface& chip, soc::Kelsund& kelsund)
    : coprocessor_(coprocessor), chip_(chip), kelsund_(kelsund), fetches_(chip, [this] { read_frame(); }) {
  coprocessor.on_device_message = [this](u8 opcode, SecondCoprocessor::Payload payload) {
    handle_message(opcode, payload);
  };
  coprocessor.on_reset = [this] {
    streams_ = false;
    frame_commands_.clear();
  };
  kelsund.frame_is_ready = [this](bool level) {
    has_frame_ = level;
    if (has_frame_ && streams_) fetches_.set(kTransferTime);
  };
}

void KelsundStream::handle_message(u8 opcode, SecondCoprocessor::Payload payload) {
  const std::vector<u16> words = soc::words_of(payload);
  std::vector<u16> answer;
  if (opcode == kKelsundCommandList) answer = exchange(words);
  if (opcode == kKelsundFrameFetchCommands) frame_commands_.assign(words.begin() + 1, words.end());
  if (opcode == kKelsundEnableStream) {
    streams_ = words.at(0);
    switched_on += streams_;
    if (streams_ && has_frame_) fetches_.set(kTransferTime);
  }
  coprocessor_.send(kCoprocessorDevice, opcode, std::as_bytes(std::span(answer)));
}

std::vector<u16> KelsundStream::exchange(std::span<const u16> commands) {
  std::vector<u16> answers;
  kelsund_.select();
  for (std::size_t i = 0; i + 1 < commands.size(); i += 2) {
    const u32 answer = kelsund_.exchange(commands[i] | u32{commands[i + 1]} << 16, 32);
    answers.push_back(static_cast<u16>(answer));
    answers.push_back(static_cast<u16>(answer >> 16));
  }
  kelsund_.deselect();
  return answers;
}

void KelsundStream::read_frame() {
  if (!streams_) return;
  KelsundFrame frame{.time = chip_.ticks()};
  const std::vector<u16> answers = exchange(frame_commands_);
  std::memcpy(&frame.reserved, answers.data(), answers.size() * sizeof(u16));
  coprocessor_.send(kCoprocessorDevice, kKelsundFrameFetched, std::as_bytes(std::span(&frame, 1)));
}

}  // namespace host
