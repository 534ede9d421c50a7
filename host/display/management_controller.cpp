#include "host/display/management_controller.h"

#include <algorithm>
#include <cstring>

#include "chip/display.h"

namespace host {
namespace {
constexpr u32 kControllerEndpoint = 32;
}

SystemManagementController::SystemManagementController(soc::Chip& chip)
    : mailbox_(chip.core, chip.link(chip::kManagementLink.index).peer),
      next_answer_(chip, [this] { answer(); }) {
  chip.core.add_device(chip::kManagementControllerMemoryAddress, chip::kManagementControllerMemorySize,
                       memory_);
  mailbox_[kControllerEndpoint].on_message([this](u64 word) {
    commands.push_back({word});
    waiting_.push_back({word});
    if (!next_answer_.is_set() && !holds_back_answers_) next_answer_.set(delay);
  });
}

void SystemManagementController::hold_back_answers(bool on) {
  holds_back_answers_ = on;
  if (on)
    next_answer_.cancel();
  else if (!waiting_.empty())
    next_answer_.set(delay);
}

void SystemManagementController::answer() {
  mailbox_[kControllerEndpoint].send(execute(waiting_.front()).word);
  waiting_.pop_front();
  if (!waiting_.empty()) next_answer_.set(delay);
}

std::vector<std::byte> SystemManagementController::input(std::size_t size) const {
  std::vector<std::byte> bytes(size);
  for (std::size_t i = 0; i < size; ++i)
    bytes[i] = std::byte(memory_.get(chip::kDisplayMailboxOffset + i, 1));
  return bytes;
}

SmcWord SystemManagementController::reply_with(std::span<const std::byte> value) {
  SmcWord reply;
  reply.length = value.size();
  u32 word = 0;
  std::memcpy(&word, value.data(), std::min(value.size(), sizeof word));
  if (value.size() <= sizeof word) reply.key = word;
  for (std::size_t i = 0; i < value.size(); ++i)
    memory_.set(chip::kDisplayMailboxOffset + i, static_cast<u8>(value[i]), 1);
  return reply;
}

SmcWord SystemManagementController::execute(SmcWord command) {
  const auto refuse = [](Result result) {
    SmcWord reply;
    reply.command = result;
    return reply;
  };
  if (command.command == kSmcSharedMemory) return {chip::kManagementControllerMemoryAddress};
  const u32 key = command.key;
  const bool is_write = command.command == kSmcWriteKey;
  if (const auto action = actions.find(key); action != actions.end() && command.command != kSmcReadKey)
    return reply_with(action->second(input(is_write ? command.length : command.input_length)));
  const auto value = keys.find(key);
  if (value == keys.end()) return refuse(unknown_key);
  if (!is_write) return reply_with(value->second);
  if (value->second.size() != command.length) return refuse(wrong_length);
  value->second = input(command.length);
  return {};
}

}  // namespace host
