// "bev-audio": the service through which others reach the audio graph, which lives on its run loop.
#pragma once
#include "hub/audio/graph/state.h"
#include "hub/audio/protocol.h"
#include "hub/framework/services/service.h"

// From any run loop; they return when it is done. Nodes and chains are called by their four characters.
IoStatus getDeviceProperty(u32 node, u32 property, Writer& out);
IoStatus setDeviceProperty(u32 node, u32 property, Bytes data);
IoStatus readRegister(u32 node, Bytes address, std::span<std::byte> data);  // not running: it has no power
IoStatus writeRegister(u32 node, Bytes address, Bytes data);
IoStatus request_audio_state(u32 chain, AudioState state, u32 sequence);  // by which traces know it

// For the nodes.
IoStatus registerForWakeHint();  // AudioNodeBase::wakeHint
void retry_later();              // AudioNodeBase::retry
