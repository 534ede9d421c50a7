// The radio's bus: access to the radio's registers, transfer of packets and frames, and download of the firmware.
#pragma once
#include "hub/buses/register_port.h"
#include "hub/ranging/link/packet.h"
#include "hub/ranging/link/transport.h"

class KessaOSClientHmxScm {
 public:
  void init();

  // These functions read and write whole registers of 32 bits, beginning with register `index`.
  IoStatus read(u16 index, std::span<std::byte> registers);
  IoStatus write(u16 index, Bytes registers);

  KSQ_status sendPacket(const KessaOSPacket& packet);

  // After this call, the radio itself starts the transfer of each frame.
  void start_receiving(RunLoopEventSource& frame_event);
  bool receive(RadioFrame& frame, u64* time);  // returns false if there is no frame; time in microseconds
  void rearm_frame_event();                    // lets the next frame signal `frame_event` again
  void stop_receiving();

  // Starts to download a segment, which takes at least one transfer for each unit. `chunk_done` is signalled after each
  // transfer; then programNextChunk() must be called.
  void downloadSegment(const RadioSegment& segment, RunLoopEventSource& chunk_done);
  bool programNextChunk();  // returns false after the last transfer
  void stop_download();

 private:
  bool is_loading_ = false;
  u64 next_ = 0, words_ = 0;  // address of the next transfer's data; number of remaining words in the segment
  u32 unit_words_ = 0;
};
