#include "hub/audio/graph/table.h"

#include <algorithm>

#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

OPTIONAL_SLOTS(audio_nodes, ALL_AUDIO_NODES)

namespace {
#define RECORD(place, identifier, kind, attachable) {identifier, kind, attachable, &audio_nodes::place},
constinit const AudioNodeRecord records[] = {ALL_AUDIO_NODES(RECORD)};
#undef RECORD
}  // namespace

const AudioNodeRecord& audio_record(AudioNodeId place) { return records[static_cast<u8>(place)]; }
AudioNode* audio_node(AudioNodeId place) { return static_cast<AudioNode*>(audio_record(place).node()); }

IoStatus NodeSet::findOrdByIdentifier(u32 identifier, u32& ord) const {
  const auto identifier_at = [](AudioNodeId place) { return audio_record(place).identifier; };
  const auto found = std::ranges::find(places_, identifier, identifier_at);
  if (found == places_.end()) return IoStatus::not_found;
  ord = static_cast<u32>(found - places_.begin());
  return IoStatus::ok;
}
AudioNodeBase* NodeSet::findByIdentifier(u32 identifier) const {
  u32 ord;
  return findOrdByIdentifier(identifier, ord) == IoStatus::ok ? audio_record(places_[ord]).node() : nullptr;
}

IoStatus NodeSet::toSelector32Vec(Writer& out) const {
  if (out.remaining() <= sizeof(u32) * (size() + 1))
    return node_failure(Failed::condition, "sizeof(uint32_t) * (count+1) < inoutDataSize",
                        IoStatus::no_space);
  out.write(size());
  for (const AudioNodeId place : places_) out.write(audio_record(place).identifier);
  return IoStatus::ok;
}
