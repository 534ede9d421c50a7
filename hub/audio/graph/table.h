// The audio graph: all nodes and chains in the order in which they are started and numbered, and how samples flow. The
// file that contains a node assigns it to its place here:
//
//   constinit MicrophoneNode microphone;
//   AUDIO_NODE(pdm0, microphone);
//
// If the image contains no node for a place, the place stays empty. Samples then bypass it, and chains that need it
// cannot be powered.
#pragma once
#include <algorithm>
#include <span>

#include "common/io_status.h"
#include "common/places.h"
#include "common/writer.h"

class AudioNodeBase;
class AudioNode;

#define AUDIO_NODE(place, object) TAKE_PLACE(audio_nodes, place, object)

// The values are the place, the identifier, the class, and whether a client can attach to the node.
#define ALL_AUDIO_NODES(PLACE)       \
  PLACE(lpfw, 'lpfw', 'FWAt', true)  \
  PLACE(krov, 'krov', 'krov', true)  \
  PLACE(hpdt, 'hpdt', 'lpdc', false) \
  PLACE(hddt, 'hddt', 'lpdc', false) \
  PLACE(dtdt, 'dtdt', 'lpdc', false) \
  PLACE(addt, 'addt', 'lpdc', false) \
  PLACE(hpct, 'hpct', 'lpth', false) \
  PLACE(aph, 'aph ', 'chAn', true)   \
  PLACE(aphd, 'aphd', 'chAn', true)  \
  PLACE(apa, 'apa ', 'chAn', true)   \
  PLACE(aohp, 'aohp', 'chAn', true)  \
  PLACE(datr, 'datr', 'datr', false) \
  PLACE(apsr, 'apsr', 'pmsr', false) \
  PLACE(lpem, 'lpeM', 'gRMn', true)  \
  PLACE(amfw, 'amfw', 'gRMn', true)  \
  PLACE(l92a, 'l92a', 'l92 ', true)  \
  PLACE(am1, 'am1 ', 'amp ', true)   \
  PLACE(am2, 'am2 ', 'amp ', true)   \
  PLACE(am12, 'am12', 'amp ', true)  \
  PLACE(shim, 'shim', 'shim', true)  \
  PLACE(grdy, 'grdy', 'grio', false) \
  PLACE(bhap, 'bhap', 'AatM', true)  \
  PLACE(edtc, 'edtC', 'edt ', true)  \
  PLACE(lpai, 'lpai', 'chAn', true)  \
  PLACE(dos0, 'dos0', 'dosm', true)  \
  PLACE(lai, 'lai ', 'chAn', true)   \
  PLACE(lgai, 'lgai', 'logi', true)  \
  PLACE(aprv, 'aprv', 'lpai', true)  \
  PLACE(pdm0, 'pdm0', 'pdm2', true)  \
  PLACE(in0, 'in0 ', 'io  ', true)   \
  PLACE(mbx0, 'mbx0', 'mbox', false) \
  PLACE(sen0, 'sen0', 'call', false) \
  PLACE(vt0, 'vt0 ', 'call', false)  \
  PLACE(prov, 'prov', 'call', false) \
  PLACE(hpai, 'hpai', 'chAn', true)

#define NAME_PLACE(place, ...) place,
enum class AudioPlace : u8 { ALL_AUDIO_NODES(NAME_PLACE) };
#undef NAME_PLACE
DECLARE_PLACES(audio_nodes, AudioNodeBase, ALL_AUDIO_NODES)

struct AudioNodeRecord {
  u32 identifier, kind;
  bool attachable;
  AudioNodeBase* const* place;  // null if the image has no node for this place

  AudioNodeBase* node() const { return place ? *place : nullptr; }
};
const AudioNodeRecord& audio_record(AudioPlace place);
AudioNode* audio_node(AudioPlace place);  // must not be called for a chain, which has another class

// Some nodes of the graph in a certain order.
class NodeSet {
 public:
  constexpr NodeSet(std::span<const AudioPlace> places) : places_(places) {}

  AudioNodeBase* findByIdentifier(u32 identifier) const;         // null if there is none
  IoStatus findOrdByIdentifier(u32 identifier, u32& ord) const;  // `ord`: position in the set's order
  // Calls the action for each node, and stops at the first failure.
  template <typename Action>
  IoStatus forEach(Action action) const {
    for (const AudioPlace place : places_)
      if (AudioNodeBase* const node = audio_record(place).node())
        if (const IoStatus status = action(*node); status != IoStatus::ok) return status;
    return IoStatus::ok;
  }
  // Writes the number of nodes, then their identifiers. Fails unless `out` has more space than that; hosts always
  // provide space for one identifier more.
  IoStatus toSelector32Vec(Writer& out) const;

  constexpr u32 size() const { return static_cast<u32>(places_.size()); }
  constexpr AudioPlace operator[](u32 ord) const { return places_[ord]; }

 private:
  std::span<const AudioPlace> places_;
};

#define NAME_PLACE(place, ...) AudioPlace::place,
constexpr AudioPlace kAudioPlaces[] = {ALL_AUDIO_NODES(NAME_PLACE)};
#undef NAME_PLACE
constexpr NodeSet kAllAudioNodes(kAudioPlaces);

// The chains. A chain's position in this list is its client number at the nodes.
constexpr AudioPlace kAudioChains[] = {
    AudioPlace::aph,  AudioPlace::aphd, AudioPlace::apa,  AudioPlace::aohp, AudioPlace::lpai,
    AudioPlace::dos0, AudioPlace::lai,  AudioPlace::lgai, AudioPlace::aprv, AudioPlace::hpai,
};
constexpr NodeSet kClientManagers(kAudioChains);
constexpr u32 client_number(AudioPlace chain) {
  return static_cast<u32>(std::ranges::find(kAudioChains, chain) - std::begin(kAudioChains));
}

struct AudioFlow {
  AudioPlace from, to;
};
constexpr AudioFlow kAudioFlows[] = {
    {AudioPlace::pdm0, AudioPlace::in0},  {AudioPlace::in0, AudioPlace::mbx0},
    {AudioPlace::in0, AudioPlace::sen0},  {AudioPlace::in0, AudioPlace::vt0},
    {AudioPlace::in0, AudioPlace::prov},  {AudioPlace::bhap, AudioPlace::grdy},
    {AudioPlace::grdy, AudioPlace::shim},
};
