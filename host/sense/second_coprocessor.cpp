#include "host/sense/second_coprocessor.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace host {
namespace {
constexpr soc::Time kStartupTime = 2 * soc::kMillisecond;

SecondCoprocessor::Payload bytes_of(const std::string& text) { return std::as_bytes(std::span(text)); }
}  // namespace

SecondCoprocessor::SecondCoprocessor(Session& session, soc::Mailbox32& mailbox)
    : session_(session),
      mailbox_(mailbox),
      starts_(session.chip,
              [this] {
                is_up_ = false;
                std::ranges::fill(sent_, u16{0});
                on_reset();
                send_word(kStartLink);
              }),
      reads_(session.chip,
             [this] {
               while (!mailbox_.inbox.empty()) {
                 const CoprocessorControlWord word{mailbox_.inbox.front()};
                 mailbox_.inbox.pop_front();
                 handle_word(word);
               }
             }),
      registers_(session.chip, [this] { send_word(kRegisterEndpoint, kCoprocessorDevice); }) {
  mailbox.on_run = [this] {
    runs_ = !is_silent;
    restart();
  };
  mailbox.on_word_received = [this] {
    if (runs_) reads_.set(read_delay);
  };
}

void SecondCoprocessor::restart() {
  if (runs_) starts_.set(kStartupTime);
}

void SecondCoprocessor::power_off() {
  runs_ = is_up_ = false;
  for (soc::Alarm* const alarm : {&starts_, &reads_, &registers_}) alarm->cancel();
  mailbox_.power_off();
  on_reset();
}

void SecondCoprocessor::handle_word(CoprocessorControlWord word) {
  switch (word.command) {
    case kSenderRingAddress: incoming_.address = word.argument; break;
    case kSenderRingLength: open(incoming_, word.argument); break;
    case kReceiverRingAddress: outgoing_.address = word.argument; break;
    case kReceiverRingLength:
      open(outgoing_, word.argument);
      send_word(kRingsReady);
      break;
    case kRingsReady: register_endpoints(); break;
    case kEndpointRegistered: is_up_ = true; break;
    case kMessageReady: read_messages(); break;
    default:
      throw std::runtime_error("the image sends an unknown command to the second coprocessor: " +
                               std::to_string(u32{word.command}));
  }
}

void SecondCoprocessor::open(Ring& ring, u32 size) {
  ring.begin(session_.memory.at(session_.chip.options.ram + ring.address, size).bytes, false);
}

void SecondCoprocessor::register_endpoints() {
  for (const u8 endpoint : {kCoprocessorControl, kCoprocessorCrash}) send_word(kRegisterEndpoint, endpoint);
  if (has_device) registers_.set(device_delay);
}

void SecondCoprocessor::read_messages() {
  std::array<std::byte, kMaxCoprocessorMessageSize> message;
  for (;;) {
    const SmdRing::Frame frame = incoming_.read(message);
    if (frame.state == SmdRing::Frame::none) return;
    wqn_comm_pkt_header header;
    if (frame.state != SmdRing::Frame::complete || frame.message.size() < sizeof header)
      throw std::runtime_error("the image sends a damaged message to the second coprocessor");
    std::memcpy(&header, message.data(), sizeof header);
    answer(header.endpoint, header.opcode, frame.message.subspan(sizeof header, header.length));
  }
}

void SecondCoprocessor::answer(u8 endpoint, u8 opcode, Payload payload) {
  if (endpoint == kCoprocessorDevice && on_device_message) on_device_message(opcode, payload);
  if (endpoint == kCoprocessorControl) {
    // The first coprocessor sends kSwitchOff before it switches this one off. The reply has the same number.
    is_up_ &= opcode != kSwitchOff;
    send(kCoprocessorControl, opcode, opcode == kVersionText ? bytes_of(version) : Payload());
  }
  if (endpoint == kCoprocessorCrash && opcode == kCrashRequest)
    crash("the second sensing coprocessor was told to crash");
}

void SecondCoprocessor::send(CoprocessorEndpoint endpoint, u8 opcode, Payload payload) {
  const wqn_comm_pkt_header header{.endpoint = endpoint,
                                   .opcode = opcode,
                                   .sequence = sent_[endpoint]++,
                                   .length = static_cast<u32>(payload.size())};
  if (!outgoing_.write(std::array{std::as_bytes(std::span(&header, 1)), payload}))
    throw std::runtime_error("the image does not read the second coprocessor's ring, which is full");
}

void SecondCoprocessor::crash(const std::string& message) {
  send(kCoprocessorCrash, kCrashText, bytes_of(message));
}

}  // namespace host
