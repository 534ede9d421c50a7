#include "host/sensing_machine.h"

#include <algorithm>

#include "host/text.h"
#include "kernel/protocol/system_endpoints.h"

namespace host {
namespace {
const AlwaysOnProcessor::Link* find_link(const Traffic& traffic) {
  const auto link =
      std::ranges::find(AlwaysOnProcessor::kLinks, traffic.endpoint, &AlwaysOnProcessor::Link::endpoint);
  return link == std::end(AlwaysOnProcessor::kLinks) ? nullptr : link;
}
}  // namespace

SensingMachine::SensingMachine(std::string_view image, const MachineOptions& options,
                               const soc::map::Sensing& map)
    : Machine(image, options, soc::SensingBoard::chip_options(map)),
      board(chip, map),
      always_on(session.mailbox, session.memory) {
  session.is_up = [this] { return always_on.is_up(); };
}

std::vector<u64> SensingMachine::greeting() const {
  std::vector<u64> words;
  for (const Traffic& traffic : session.mailbox.transcript)
    if (!traffic.from_host && find_link(traffic)) words.push_back(traffic.word);
  return words;
}

std::string SensingMachine::describe(const Traffic& traffic) const {
  if (const auto* const link = find_link(traffic))
    return to_text(traffic, link->name, describe_link_word(traffic.word));
  Traffic usual = traffic;
  if (traffic.endpoint == KSQ_EP_PEER_CRASHLOG) usual.endpoint = KSQ_EP_CRASHLOG;
  return to_text(usual);
}

}  // namespace host
