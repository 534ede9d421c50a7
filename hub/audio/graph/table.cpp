#include "hub/audio/graph/table.h"

#include <algorithm>

#include "hub/audio/graph/node.h"

PLACES_MAY_BE_MISSING(audio_nodes, ALL_AUDIO_NODES)

namespace {
#define RECORD(place, identifier, kind, attachable) {identifier, kind, attachable, &audio_nodes::place},
constinit const AudioNodeRecord records[] = {ALL_AUDIO_NODES(RECORD)};
#undef RECORD
}  // namespace

std::span<const AudioNodeRecord> all_audio_nodes() { return records; }

AudioNodeBase* find_audio_node(u32 identifier) {
  const auto found = std::ranges::find(records, identifier, &AudioNodeRecord::identifier);
  return found == std::end(records) ? nullptr : found->node();
}

AudioNode* audio_node(AudioPlace place) {
  return static_cast<AudioNode*>(records[static_cast<u8>(place)].node());
}
