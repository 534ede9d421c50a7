// What a stream of the serial audio ports (MCA) needs: clocks, frames, and units that send and receive. Blocks and pins
// have ids of four characters, the last of which count. From it each block gets its own configuration.
#pragma once
#include <optional>
#include <span>

#include "hub/audio/drivers/mca/fifo.h"
#include "hub/audio/drivers/mca/serial_unit.h"

namespace mca {
// Pins with a clock or data of their own, past the generators and units
constexpr u32 kExternalMasterClock = 'fnxm', kExternalSyncClocks = 'fnxc', kExternalData = 'fnxr';

struct StreamMasterClock {
  u32 clock;   // 'mck0' or kExternalMasterClock
  u32 source;  // an oscillator
  u32 pins;    // a bit for each port that has it on a pin
  u32 frequency;
};
struct StreamClock {
  u32 generator;  // 'ckg0' or kExternalSyncClocks
  u32 source;     // the port whose pin has the master clock, if there is none inside
  u8 divisor;
  u32 pins;
};
struct StreamFrames {
  u32 generator;  // 'syn0'
  u32 source;     // a clock generator; or a port, which gets its clocks from outside
  u8 flags[2];
  u32 phases[2];  // clocks
};
struct StreamUnit {
  u32 unit;  // 'mc0a' of a port, 'lc0a' of the audio processor, or kExternalData
  bool transmits;
  u32 pins;
  u32 sources;  // of a receiver
  u8 endian, edge;
  u8 bits;  // of a channel
  u64 channels;
  u32 delay;
};
struct Stream {
  const StreamMasterClock* master_clock;
  const StreamClock* clock_generator;
  const StreamFrames* frame_generator;
  std::span<const StreamUnit> units;
};

std::optional<u32> getMCLKIndex(u32 id);
std::optional<u32> getClockGenIndex(u32 id);
std::optional<u32> getSyncGenIndex(u32 id);
std::optional<u32> get_port_index(u32 id);
std::optional<u32> getSerDesIndex(u32 id);  // those of the ports come first

bool has_master_clock(const Stream& stream);  // of its own
bool is_master(const Stream& stream);         // it makes the frames' clock itself
bool has_external_data(const Stream& stream);

// They log what is wrong.
bool validateMCLKConfig(const Stream& stream);
bool validate_clock_gen_config(const Stream& stream);
bool validateSyncClocksConfig(const Stream& stream);
bool validateDataConfig(const Stream& stream);

// Of a stream that is valid as far as they need it
IoStatus getMCLKConfig(const Stream& stream, BlockSetting& setting);
Source getI2SMCLKConfig(const Stream& stream);
u32 getI2SMCLKMask(const Stream& stream);
IoStatus getClockGenConfig(const Stream& stream, ClockGenConfig& configuration);
Source getI2SSyncClocksConfig(const Stream& stream);
u32 getI2SSyncClockMask(const Stream& stream);
SyncGenConfig getSyncGenConfig(const Stream& stream);
SerDesConfig getSerDesConfig(const Stream& stream, const StreamUnit& unit);
FifoConfiguration getFIFOConfig(const StreamUnit& unit);
u32 getI2SDOUTMask(const StreamUnit& unit);
}  // namespace mca
