#include "host/sense/always_on_processor.h"

#include <algorithm>

#include "host/text.h"

namespace host {
namespace {
constexpr u64 kMemorySize = 12288;

std::string describe_word(bool, u64 message) {
  const LinkWord word{message};
  const auto ring = [&](const char* who) {
    return print("%s reads a ring of %lu bytes at %#lx", who, word.ring_size * LinkWord::kUnit,
                 word.ring_offset * LinkWord::kUnit);
  };
  switch (word.command) {
    case kLinkGo: return "go";
    case kLinkMemorySize: return print("%lu bytes of shared memory", word.value * LinkWord::kUnit);
    case kLinkMemoryAddress: return print("shared memory at %#lx", +word.value);
    case kLinkOwnerReads: return ring("the always-on processor");
    case kLinkOwnerWrites: return ring("the firmware");
    case kLinkSetUp: return "the rings are set up";
    case kLinkClientReady: return "ready to use them";
    default: return print("%#lx", message);
  }
}
}  // namespace

struct AlwaysOnProcessor::Link {
  const char* name;
  u32 endpoint;
  u64 sending, receiving;  // bytes of our rings
};
const AlwaysOnProcessor::Link AlwaysOnProcessor::kLinks[] = {
    {"motion", 32, 2048, 512}, {"comm", 33, 2048, 2048}, {"detent", 34, 512, 2048}};

AlwaysOnProcessor::AlwaysOnProcessor(Session& session)
    : mailbox_(session.mailbox), memory_(session.memory.allocate(kMemorySize)) {
  for (const Link& link : kLinks) {
    mailbox_[link.endpoint].on_message([&](u64 word) { receive(link, {word}); });
    session.languages[link.endpoint] = {link.name, describe_word};
  }
}

bool AlwaysOnProcessor::is_up() const {
  return ready_.size() == std::size(kLinks) &&
         std::ranges::all_of(ready_, [](auto& link) { return link.second; });
}

void AlwaysOnProcessor::receive(const Link& link, LinkWord word) {
  if (word.command == kLinkGo) set_up(link);
  if (word.command == kLinkClientReady) ready_.at(link.endpoint) = true;
}

void AlwaysOnProcessor::set_up(const Link& link) {
  u64 offset = 0;
  for (const Link* before = kLinks; before != &link; ++before) offset += before->sending + before->receiving;
  ready_[link.endpoint] = false;
  say(link, kLinkMemorySize, kMemorySize / LinkWord::kUnit);
  say(link, kLinkMemoryAddress, memory_.address);
  announce_ring(link, kLinkOwnerReads, offset, link.receiving);
  announce_ring(link, kLinkOwnerWrites, offset + link.receiving, link.sending);
  say(link, kLinkSetUp);
}

void AlwaysOnProcessor::announce_ring(const Link& link, LinkCommand command, u64 offset, u64 size) {
  memory_.at<LinkRing>(offset) = {.data_size = static_cast<u32>(size - sizeof(LinkRing)),
                                  .format = LinkRing::kFormat};
  LinkWord place;
  place.ring_offset = offset / LinkWord::kUnit;
  place.ring_size = size / LinkWord::kUnit;
  say(link, command, place.word);
}

void AlwaysOnProcessor::say(const Link& link, LinkCommand command, u64 value) {
  LinkWord word{value};
  word.command = command;
  mailbox_[link.endpoint].send(word.word);
}

}  // namespace host
