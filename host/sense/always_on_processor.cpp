#include "host/sense/always_on_processor.h"

#include <algorithm>

namespace host {
namespace {
constexpr u64 kMemorySize = 12288;

constexpr struct {
  const char* name;
  u32 endpoint;
  LinkManner::Rings rings;
} kLinks[] = {{"motion", 32, {.reads = 512, .writes = 2048}},
              {"comm", 33, {.reads = 2048, .writes = 2048}},
              {"detent", 34, {.reads = 2048, .writes = 512}}};
}  // namespace

AlwaysOnProcessor::AlwaysOnProcessor(Session& session) {
  const Buffer memory = session.memory.allocate(kMemorySize);
  u64 offset = 0;
  for (const auto& [name, endpoint, rings] : kLinks) {
    links.emplace_back(session, endpoint, LinkManner{LinkOpening::awaits_go, LinkFlow::always, rings},
                       RingFormat{}, LinkMemory{memory.address, memory.bytes.first(kMemorySize), offset});
    session.languages[endpoint].endpoint = name;
    offset += rings.total();
  }
}

bool AlwaysOnProcessor::is_up() const { return std::ranges::all_of(links, &LinkEndpoint::is_open); }

}  // namespace host
