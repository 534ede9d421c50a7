// Service "bev-audio": access to the audio graph. The graph runs on this service's run loop.
#pragma once
#include "hub/audio/graph/state.h"
#include "hub/audio/protocol.h"
#include "hub/framework/services/service.h"

// These functions can be called from any run loop and return when they are done. Nodes and chains are identified by
// four characters.
IoStatus getDeviceProperty(u32 node, u32 property, Writer& out);
IoStatus setDeviceProperty(u32 node, u32 property, Bytes data);
// These functions return `not_running` if the node's device has no power.
IoStatus readRegister(u32 node, Bytes address, std::span<std::byte> data);
IoStatus writeRegister(u32 node, Bytes address, Bytes data);
// `sequence` identifies the request in traces.
IoStatus request_audio_state(u32 chain, AudioState state, u32 sequence);

// These functions are for nodes.
IoStatus registerForWakeHint();    // enables calls of AudioNodeBase::wakeHint
void schedule_audio_node_retry();  // enables a call of AudioNodeBase::retry_failed_operations
