// Reports of the audio service with the microphone's samples.
#pragma once
#include "common/reader.h"
#include "hub/audio/protocol.h"

using Bytes = std::span<const std::byte>;

// Sends a report to the host and to clients inside the image.
void publish_audio_report(u64 time, Bytes report);
// These functions send stored samples, oldest first. sendHostReport() is used when the host has just woken, and sends
// the samples without the header AudioPacket. sendHostPacketReport() is used when the host starts to listen, and
// includes this header.
void sendHostReport(AudioStreamPosition last, Bytes first, Bytes second);
void sendHostPacketReport(AudioStreamPosition last, Bytes first, Bytes second);
void send_wake_packet(u32 source);  // notifies the host that recording has started because of a raised wrist
