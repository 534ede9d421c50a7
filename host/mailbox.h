// The host's end of a mailbox: sends and receives 64-bit words by endpoint number.
//
//   host::Mailbox mailbox(chip.core, chip.host);
//   mailbox[55].on_message([&](u64 word) { mailbox[55].send(word | 1); });
//   mailbox[32].send(0x80);
//   while (const auto word = mailbox[32].receive()) ...
//
// It can also be the far end of a link to another coprocessor: Mailbox(chip.core, chip.link(2).peer).
#pragma once
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "soc/core/core.h"
#include "soc/mailbox_peer.h"

namespace host {

struct MailboxTransfer {
  soc::Time time;
  bool from_host;
  u32 endpoint;
  u64 word;
};

class Mailbox;

class Endpoint {
 public:
  Endpoint(Mailbox& mailbox, u32 number) : number(number), mailbox_(mailbox) {}
  Endpoint(const Endpoint&) = delete;

  void send(u64 word);
  std::optional<u64> receive();  // returns the oldest word that has not been received
  bool has_message() const { return !received_.empty(); }

  // Passes every word to the handler, beginning with those already received. Without a handler, words are queued.
  void on_message(std::function<void(u64 word)> handler);

  const u32 number;

 private:
  friend class Mailbox;
  void handle_word(u64 word);

  Mailbox& mailbox_;
  std::deque<u64> received_;
  std::function<void(u64)> handler_;
};

class Mailbox {
 public:
  // Time after which the host reads a message that has arrived.
  static constexpr soc::Time kLatency = 2 * soc::kMicrosecond;

  // `core`, `coprocessor` and the mailbox itself must exist as long as the core runs.
  Mailbox(soc::Core& core, soc::MailboxPeer& coprocessor);
  Mailbox(const Mailbox&) = delete;

  Endpoint& operator[](u32 endpoint);

  // While the host does not read, the coprocessor's outbox fills up.
  void enable_reading(bool on);

  // All messages in both directions. Code that talks to the coprocessor by other means records its messages here, too.
  std::vector<MailboxTransfer> transcript;
  std::function<void(const MailboxTransfer&)> on_traffic;
  void record_word(bool from_host, u32 endpoint, u64 word);

 private:
  friend class Endpoint;
  void send(u32 endpoint, u64 word);
  void send_queued();
  void schedule_read();
  void read();

  soc::Core& core_;
  soc::MailboxPeer& coprocessor_;
  std::map<u32, Endpoint> endpoints_;
  std::deque<soc::Message> to_send_;  // words that wait because the coprocessor's inbox is full
  bool reading_ = true, is_read_scheduled_ = false;
};

}  // namespace host
