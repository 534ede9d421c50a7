#include "hub/audio/graph/table.h"

#include <algorithm>

#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

OPTIONAL_SLOTS(audio_nodes, ALL_AUDIO_NODES)

namespace {
#define NODE_RECORD(node_id, identifier, kind, attachable) \
  {identifier, kind, attachable, &audio_nodes::node_id},
constinit const AudioNodeRecord records[] = {ALL_AUDIO_NODES(NODE_RECORD)};
#undef NODE_RECORD
}  // namespace

const AudioNodeRecord& audio_node_record(AudioNodeId node_id) { return records[static_cast<u8>(node_id)]; }
AudioNode* audio_node(AudioNodeId node_id) {
  return static_cast<AudioNode*>(audio_node_record(node_id).node());
}

IoStatus NodeSet::findOrdByIdentifier(u32 identifier, u32& ord) const {
  const auto identifier_at = [](AudioNodeId node_id) { return audio_node_record(node_id).identifier; };
  const auto found = std::ranges::find(node_ids_, identifier, identifier_at);
  if (found == node_ids_.end()) return IoStatus::not_found;
  ord = static_cast<u32>(found - node_ids_.begin());
  return IoStatus::ok;
}
AudioNodeBase* NodeSet::findByIdentifier(u32 identifier) const {
  u32 ord;
  return findOrdByIdentifier(identifier, ord) == IoStatus::ok ? audio_node_record(node_ids_[ord]).node()
                                                              : nullptr;
}

IoStatus NodeSet::toSelector32Vec(Writer& out) const {
  if (out.remaining() <= sizeof(u32) * (size() + 1))
    return log_node_failure(FailureKind::condition, "sizeof(uint32_t) * (count+1) < inoutDataSize",
                            IoStatus::no_space);
  out.write(size());
  for (const AudioNodeId node_id : node_ids_) out.write(audio_node_record(node_id).identifier);
  return IoStatus::ok;
}
