// Manual switching of all nodes of a chain by the host.
#include "hub/audio/failure.h"
#include "hub/audio/graph/chain.h"

// Switches all nodes on, or none if one fails. Switching off continues after a failure.
template <typename Switch>
static IoStatus switch_nodes(const AudioNodeSequence& nodes, bool on, Switch switch_node) {
  IoStatus status = IoStatus::ok;
  for (const AudioNodeId node_id : nodes) {
    status = first_failure(status, switch_node(*audio_node(node_id), on));
    if (!on || status == IoStatus::ok) continue;
    ignore(switch_nodes(nodes, false, switch_node));
    break;
  }
  return status;
}

IoStatus AudioChain::powerEnable(bool on) {
  return switch_nodes(on ? order_.up : order_.down, on, [](AudioNode& node, bool on) {
    return log_node_failure(FailureKind::call,
                            on ? "node->powerEnable(pending)" : "node->powerDisable(pending)",
                            on ? node.powerEnable() : node.powerDisable());
  });
}
IoStatus AudioChain::enable_io(bool on) {
  return switch_nodes(on ? order_.up : order_.down, on, [](AudioNode& node, bool on) {
    return log_node_failure(FailureKind::call, on ? "node->startIO(pending)" : "node->stopIO(pending)",
                            on ? node.startIO() : node.stopIO());
  });
}

bool AudioChain::allNodesPowerChangeAllowed(bool enable) const {
  return std::ranges::all_of(order_.up, [enable](AudioNodeId node_id) {
    const AudioNode& node = *audio_node(node_id);
    return enable ? node.isPowerEnableAllowed() : node.isPowerDisableAllowed();
  });
}
bool AudioChain::allNodesReadyForIO() const {
  return std::ranges::all_of(order_.up,
                             [](AudioNodeId node_id) { return audio_node(node_id)->isReadyForIO(); });
}

IoStatus AudioChain::setNodesEnable(u8 value) {
  IoStatus status = IoStatus::ok;
  for (const AudioNodeId node_id : order_.up)
    status = first_failure(status, audio_node(node_id)->setProperty32(kEnable, value));
  return status;
}

void AudioChain::setNodeFlag(u8 value) const {
  for (const AudioNodeId node_id : order_.up)
    if (AudioNode* const node = audio_node(node_id)) node->flag = value;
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
  const IoStatus status = enable_io(on);
  if (status == IoStatus::ok) runs_manually_ = on != 0;
  return status;
}
IoStatus AudioChain::setEnable(const u32& value) {
  if (!is_complete()) return IoStatus::no_device;
  const IoStatus status = setNodesEnable(static_cast<u8>(value));
  if (status == IoStatus::ok) is_enabled_ = value;
  return status;
}
