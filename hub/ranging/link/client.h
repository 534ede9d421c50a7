// The radio's bus: its registers, packets to it, the frames that it pushes, and its firmware.
#pragma once
#include "hub/buses/register_port.h"
#include "hub/ranging/link/packet.h"
#include "hub/ranging/link/transport.h"

class KessaOSClientHmxScm {
 public:
  void init();

  // Whole registers of 32 bits, one after the other from the index on.
  IoStatus read(u16 index, std::span<std::byte> registers);
  IoStatus write(u16 index, Bytes registers);

  KSQ_status sendPacket(const KessaOSPacket& packet);

  // From now on the radio starts the transfer of each frame itself.
  void start_receiving(RunLoopEventSource& has_frames);
  bool receive(RadioFrame& frame, u64* time);  // microseconds; false: there is none
  void listen();                               // the source is signalled again
  void stop_receiving();

  // The source is signalled when a part has arrived; then comes the next one.
  void downloadSegment(const RadioSegment& segment, RunLoopEventSource& chunk_done);
  bool programNextChunk();  // false: it was the last one
  void stop_download();

 private:
  bool is_loading_ = false;
  u64 next_ = 0, words_ = 0;  // of the firmware, and how many are left
};
