// Manual switching of all nodes of a chain by the host.
#include "hub/audio/failure.h"
#include "hub/audio/graph/chain.h"

// Switches all nodes on, or none if one fails. Switching off continues after a failure.
template <typename Switch>
static IoStatus switch_nodes(const AudioSequence& nodes, bool on, Switch switch_node) {
  IoStatus status = IoStatus::ok;
  for (const AudioNodeId place : nodes) {
    status = first_failure(status, switch_node(*audio_node(place), on));
    if (!on || status == IoStatus::ok) continue;
    ignore(switch_nodes(nodes, false, switch_node));
    break;
  }
  return status;
}

IoStatus AudioChain::powerEnable(bool on) {
  return switch_nodes(on ? order_.up : order_.down, on, [](AudioNode& node, bool on) {
    return node_failure(Failed::call, on ? "node->powerEnable(pending)" : "node->powerDisable(pending)",
                        on ? node.powerEnable() : node.powerDisable());
  });
}
IoStatus AudioChain::io_enable(bool on) {
  return switch_nodes(on ? order_.up : order_.down, on, [](AudioNode& node, bool on) {
    return node_failure(Failed::call, on ? "node->startIO(pending)" : "node->stopIO(pending)",
                        on ? node.startIO() : node.stopIO());
  });
}

bool AudioChain::allNodesPowerChangeAllowed(bool enable) const {
  return std::ranges::all_of(order_.up, [enable](AudioNodeId place) {
    const AudioNode& node = *audio_node(place);
    return enable ? node.isPowerEnableAllowed() : node.isPowerDisableAllowed();
  });
}
bool AudioChain::allNodesReadyForIO() const {
  return std::ranges::all_of(order_.up, [](AudioNodeId place) { return audio_node(place)->isReadyForIO(); });
}

IoStatus AudioChain::setNodesEnable(u8 value) {
  IoStatus status = IoStatus::ok;
  for (const AudioNodeId place : order_.up)
    status = first_failure(status, audio_node(place)->setProperty32(kEnable, value));
  return status;
}

void AudioChain::setNodeFlag(u8 value) const {
  for (const AudioNodeId place : order_.up)
    if (AudioNode* const node = audio_node(place)) node->flag = value;
}

IoStatus AudioChain::set_powered(const u32& on) {
  if (!is_complete()) return IoStatus::no_device;
  if (!allNodesPowerChangeAllowed(on)) return IoStatus::busy;
  const IoStatus status = powerEnable(on);
  if (status == IoStatus::ok) is_powered_manually_ = on != 0;
  return status;
}
IoStatus AudioChain::setRunning(const u32& on) {
  if (!is_complete()) return IoStatus::no_device;
  if (on && !allNodesReadyForIO()) return IoStatus::not_ready;
  const IoStatus status = io_enable(on);
  if (status == IoStatus::ok) runs_manually_ = on != 0;
  return status;
}
IoStatus AudioChain::setEnable(const u32& value) {
  if (!is_complete()) return IoStatus::no_device;
  const IoStatus status = setNodesEnable(static_cast<u8>(value));
  if (status == IoStatus::ok) is_enabled_ = value;
  return status;
}
