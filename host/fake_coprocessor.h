// For tests of the host's drivers: the test plays the coprocessor and exchanges single words with the driver.
#pragma once
#include "chip/memory_map.h"
#include "host/mailbox.h"
#include "host/shared_memory.h"

namespace host {

struct FakeCoprocessor {
  explicit FakeCoprocessor(std::size_t depth = 64) : inbox(depth), outbox(depth) {}

  soc::Core core;
  soc::MessageQueue inbox, outbox;
  soc::MailboxPeer far_side{inbox, outbox};
  Mailbox mailbox{core, far_side};
  SharedMemory memory{core, chip::kHostRamAddress, 64 << 20};

  // Sends a word to the host and returns its answers on the same endpoint.
  std::vector<u64> send_word(u32 endpoint, u64 word) {
    outbox.push({word, endpoint});
    core.run_for(10 * Mailbox::kLatency);
    return received_words(endpoint);
  }

  std::vector<u64> received_words(u32 endpoint) {
    std::vector<u64> words;
    while (!inbox.is_empty())
      if (const auto message = inbox.pop(); message.endpoint == endpoint) words.push_back(message.payload);
    return words;
  }
};

}  // namespace host
