#include "host/mailbox.h"

#include <utility>

namespace host {

void Endpoint::send(u64 word) { mailbox_.send(number, word); }

std::optional<u64> Endpoint::receive() {
  if (received_.empty()) return std::nullopt;
  const u64 word = received_.front();
  received_.pop_front();
  return word;
}

void Endpoint::on_message(std::function<void(u64 word)> handler) {
  handler_ = std::move(handler);
  if (handler_)
    while (const auto word = receive()) handler_(*word);
}

void Endpoint::handle_word(u64 word) {
  if (handler_)
    handler_(word);
  else
    received_.push_back(word);
}

Mailbox::Mailbox(soc::Core& core, soc::MailboxPeer& coprocessor) : core_(core), coprocessor_(coprocessor) {
  coprocessor_.on_message([this] { schedule_read(); });
  coprocessor_.on_space_available([this] { send_queued(); });
}

Endpoint& Mailbox::operator[](u32 endpoint) {
  return endpoints_.try_emplace(endpoint, *this, endpoint).first->second;
}

void Mailbox::enable_reading(bool on) {
  reading_ = on;
  if (on) schedule_read();
}

void Mailbox::send(u32 endpoint, u64 word) {
  to_send_.push_back({word, endpoint});
  send_queued();
}

void Mailbox::send_queued() {
  while (!to_send_.empty() && coprocessor_.can_send()) {
    const soc::Message message = to_send_.front();
    to_send_.pop_front();
    record_word(true, message.endpoint, message.payload);
    coprocessor_.send(message);
  }
}

void Mailbox::schedule_read() {
  if (std::exchange(is_read_scheduled_, true)) return;
  core_.schedule_after(kLatency, [this] {
    is_read_scheduled_ = false;
    read();
  });
}

void Mailbox::read() {
  while (reading_) {
    const auto message = coprocessor_.receive();
    if (!message) return;
    record_word(false, message->endpoint, message->payload);
    (*this)[message->endpoint].handle_word(message->payload);
  }
}

void Mailbox::record_word(bool from_host, u32 endpoint, u64 word) {
  transcript.push_back({core_.now(), from_host, endpoint, word});
  if (on_traffic) on_traffic(transcript.back());
}

}  // namespace host
