// The audio graph: all nodes and chains in the order in which they are started and numbered, and how samples flow. The
// file that contains a node assigns it to its slot here:
//
//   constinit MicrophoneNode microphone;
//   AUDIO_NODE(pdm0, microphone);
//
// If the image contains no node for a slot, the slot stays empty. Samples then bypass it, and chains that need it
// cannot be powered.
#pragma once
#include <algorithm>
#include <span>

#include "common/io_status.h"
#include "common/slots.h"
#include "common/writer.h"

class AudioNodeBase;
class AudioNode;

#define AUDIO_NODE(node_id, object) FILL_SLOT(audio_nodes, node_id, object)

// The values are the slot, the identifier, the class, and whether a client can attach to the node.
#define ALL_AUDIO_NODES(SLOT)       \
  SLOT(lpfw, 'lpfw', 'FWAt', true)  \
  SLOT(krov, 'krov', 'krov', true)  \
  SLOT(hpdt, 'hpdt', 'lpdc', false) \
  SLOT(hddt, 'hddt', 'lpdc', false) \
  SLOT(dtdt, 'dtdt', 'lpdc', false) \
  SLOT(addt, 'addt', 'lpdc', false) \
  SLOT(hpct, 'hpct', 'lpth', false) \
  SLOT(aph, 'aph ', 'chAn', true)   \
  SLOT(aphd, 'aphd', 'chAn', true)  \
  SLOT(apa, 'apa ', 'chAn', true)   \
  SLOT(aohp, 'aohp', 'chAn', true)  \
  SLOT(datr, 'datr', 'datr', false) \
  SLOT(apsr, 'apsr', 'pmsr', false) \
  SLOT(lpem, 'lpeM', 'gRMn', true)  \
  SLOT(amfw, 'amfw', 'gRMn', true)  \
  SLOT(l92a, 'l92a', 'l92 ', true)  \
  SLOT(am1, 'am1 ', 'amp ', true)   \
  SLOT(am2, 'am2 ', 'amp ', true)   \
  SLOT(am12, 'am12', 'amp ', true)  \
  SLOT(shim, 'shim', 'shim', true)  \
  SLOT(grdy, 'grdy', 'grio', false) \
  SLOT(bhap, 'bhap', 'AatM', true)  \
  SLOT(edtc, 'edtC', 'edt ', true)  \
  SLOT(lpai, 'lpai', 'chAn', true)  \
  SLOT(dos0, 'dos0', 'dosm', true)  \
  SLOT(lai, 'lai ', 'chAn', true)   \
  SLOT(lgai, 'lgai', 'logi', true)  \
  SLOT(aprv, 'aprv', 'lpai', true)  \
  SLOT(pdm0, 'pdm0', 'pdm2', true)  \
  SLOT(in0, 'in0 ', 'io  ', true)   \
  SLOT(mbx0, 'mbx0', 'mbox', false) \
  SLOT(sen0, 'sen0', 'call', false) \
  SLOT(vt0, 'vt0 ', 'call', false)  \
  SLOT(prov, 'prov', 'call', false) \
  SLOT(hpai, 'hpai', 'chAn', true)

#define NAME_NODE_ID(node_id, ...) node_id,
enum class AudioNodeId : u8 { ALL_AUDIO_NODES(NAME_NODE_ID) };
#undef NAME_NODE_ID
DECLARE_SLOTS(audio_nodes, AudioNodeBase, ALL_AUDIO_NODES)

struct AudioNodeRecord {
  u32 identifier, kind;
  bool attachable;
  AudioNodeBase* const* slot;  // null if the image has no such node

  AudioNodeBase* node() const { return slot ? *slot : nullptr; }
};
const AudioNodeRecord& audio_node_record(AudioNodeId node_id);
AudioNode* audio_node(AudioNodeId node_id);  // must not be called for a chain, which has another class

// Some nodes of the graph in a certain order.
class NodeSet {
 public:
  constexpr NodeSet(std::span<const AudioNodeId> node_ids) : node_ids_(node_ids) {}

  AudioNodeBase* findByIdentifier(u32 identifier) const;         // null if there is none
  IoStatus findOrdByIdentifier(u32 identifier, u32& ord) const;  // `ord`: position in the set's order
  // Calls the action for each node, and stops at the first failure.
  template <typename Action>
  IoStatus forEach(Action action) const {
    for (const AudioNodeId node_id : node_ids_)
      if (AudioNodeBase* const node = audio_node_record(node_id).node())
        if (const IoStatus status = action(*node); status != IoStatus::ok) return status;
    return IoStatus::ok;
  }
  // Writes the number of nodes, then their identifiers. Fails unless `out` has more space than that; hosts always
  // provide space for one identifier more.
  IoStatus toSelector32Vec(Writer& out) const;

  constexpr u32 size() const { return static_cast<u32>(node_ids_.size()); }
  constexpr AudioNodeId operator[](u32 ord) const { return node_ids_[ord]; }

 private:
  std::span<const AudioNodeId> node_ids_;
};

#define NAME_NODE_ID(node_id, ...) AudioNodeId::node_id,
constexpr AudioNodeId kAudioNodeIds[] = {ALL_AUDIO_NODES(NAME_NODE_ID)};
#undef NAME_NODE_ID
constexpr NodeSet kAllAudioNodes(kAudioNodeIds);

// The chains. A chain's position in this list is its client number at the nodes.
constexpr AudioNodeId kAudioChains[] = {
    AudioNodeId::aph,  AudioNodeId::aphd, AudioNodeId::apa,  AudioNodeId::aohp, AudioNodeId::lpai,
    AudioNodeId::dos0, AudioNodeId::lai,  AudioNodeId::lgai, AudioNodeId::aprv, AudioNodeId::hpai,
};
constexpr NodeSet kClientManagers(kAudioChains);
constexpr u32 client_number_of_chain(AudioNodeId chain) {
  return static_cast<u32>(std::ranges::find(kAudioChains, chain) - std::begin(kAudioChains));
}

struct AudioConnection {
  AudioNodeId from, to;
};
constexpr AudioConnection kAudioConnections[] = {
    {AudioNodeId::pdm0, AudioNodeId::in0},  {AudioNodeId::in0, AudioNodeId::mbx0},
    {AudioNodeId::in0, AudioNodeId::sen0},  {AudioNodeId::in0, AudioNodeId::vt0},
    {AudioNodeId::in0, AudioNodeId::prov},  {AudioNodeId::bhap, AudioNodeId::grdy},
    {AudioNodeId::grdy, AudioNodeId::shim},
};
