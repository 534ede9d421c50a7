// What the host hears of the microphone: reports of the audio service.
#pragma once
#include "common/reader.h"
#include "hub/audio/protocol.h"

using Bytes = std::span<const std::byte>;

void publish_audio(u64 time, Bytes report);  // also to who has registered inside the image
// Samples, oldest first: plain ones for a host that has just woken, or behind the header of a packet.
void sendHostReport(AudioStreamPosition last, Bytes first, Bytes second);
void sendHostPacketReport(AudioStreamPosition last, Bytes first, Bytes second);
void send_wake_packet(u32 source);  // somebody has begun to listen because the wrist was raised
