// The radio's bus: access to its registers, transfer of packets and frames, and download of the firmware.
#pragma once
#include "hub/buses/register_port.h"
#include "hub/ranging/link/packet.h"
#include "hub/ranging/link/transport.h"

class KessaOSClientHmxScm {
 public:
  void init();

  // Read and write whole registers of 32 bits, beginning with `index`.
  IoStatus read(u16 index, std::span<std::byte> registers);
  IoStatus write(u16 index, Bytes registers);

  KSQ_status sendPacket(const KessaOSPacket& packet);

  // From now on, the radio itself starts the transfer of each frame.
  void start_receiving(RunLoopEventSource& has_frames);
  bool receive(RadioFrame& frame, u64* time);  // returns false if there is no frame; time in microseconds
  void listen();                               // has the source signalled again for the next frame
  void stop_receiving();

  // Downloads a segment in parts. The source is signalled when a part has been transferred; then call
  // programNextChunk().
  void downloadSegment(const RadioSegment& segment, RunLoopEventSource& chunk_done);
  bool programNextChunk();  // returns false after the last part
  void stop_download();

 private:
  bool is_loading_ = false;
  u64 next_ = 0, words_ = 0;  // address of the next part of the firmware; number of remaining words
};
