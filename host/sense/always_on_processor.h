// The always-on processor as the sensing coprocessor knows it: the owner of the memory that both share. It sets up a
// pair of rings for each endpoint that wants to go.
#pragma once
#include <map>

#include "host/session.h"
#include "kernel/protocol/link_ring.h"
#include "kernel/protocol/link_word.h"

namespace host {

class AlwaysOnProcessor {
 public:
  explicit AlwaysOnProcessor(Session& session);

  bool is_up() const;  // the rings of every endpoint may be used

 private:
  struct Link;
  static const Link kLinks[3];

  void receive(const Link& link, LinkWord word);
  void set_up(const Link& link);
  void announce_ring(const Link& link, LinkCommand command, u64 offset, u64 size);
  void say(const Link& link, LinkCommand command, u64 value = 0);

  Mailbox& mailbox_;
  const Buffer memory_;
  std::map<u32, bool> ready_;  // endpoints that want to go
};

}  // namespace host
