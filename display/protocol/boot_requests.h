// Requests with which the host's boot loader starts and uses the display before the display driver has started. They
// are commands of the session "disp0-service" on endpoint 35 (kit/endpoints/packet_types.h). Each request begins with
// its type and length, and so does each answer that contains data. If the display cannot be initialized, the requests
// get no answer. Services of this image also make such requests.
//
// If kBootSetLayer fails, the boot loader has to send this layer again. Until then, it can neither end the swap nor
// begin another one.
#pragma once
#include <array>

#include "common/types.h"

constexpr u16 kBootRequestPacketType = 0xC0;

enum BootRequestType : u32 {
  kBootSetMemoryResources,
  kBootSetSurface,
  kBootSetPower,
  kBootDetectDisplay,
  kBootGetTimingModes,
  kBootGetColourModes,
  kBootSetMode,
  kBootSetBrightness,
  kBootPanelRegisters,
  kBootSetParameter,
  kBootSetColourMatrix,
  kBootSetProperty,
  kBootGetProperty,
  kBootSetPipeBlock,
  kBootGetPipeBlock,
  kBootBeginSwap,
  kBootSetLayer,
  kBootSetTime,
  kBootEndSwap,
  kBootWaitForSwap,
  kBootConfigureBrightness,
  kBootSetNamedProperty,
  kBootGetNamedProperty,
  kBootGetPipeBlockBuffer,
  kBootRequestCount
};

struct BootRequestHeader {
  u32 type;
  u32 length;  // length of the whole request in bytes
  u64 unused = 0;
};
struct BootResponseHeader {
  u32 type, length;
};

// --- Data of requests, after their header ----------------------------------------------------------------------------
// Indices of the two resources that this pipe uses.
constexpr u32 kBootWorkMemoryIndex = 3, kBootBurnInCompensationIndex = 11;
struct BootMemoryResource {  // a request contains the number of resources, followed by these records
  u32 is_valid, index;
  u64 address;
  u32 size;
} __attribute__((packed));
static_assert(sizeof(BootMemoryResource) == 20);

struct BootSurface {
  u32 unused;
  struct Plane {
    u64 address;
    u32 bits_per_pixel, bytes_per_row;
    u32 unused[4];
    u32 address_format;  // 1: linear, 3: twiddled
    u32 unused2[2];
  } __attribute__((packed)) planes[3];
  u32 plane_count;
  u32 width, height;
  u32 encoding;           // the pixel format; 1: 'BGRA', 3: 'RGBA', 7: '422v', 8: '420v', 9: 'w30r'
  u32 colour_space;       // 1: sRGB, 2: that of the panel
  u32 transfer_function;  // 1: sRGB, 2: PQ
  u32 transform;  // 0: none, 1: mirrored vertically, 2: mirrored horizontally, 4: rotated by 180 degrees
} __attribute__((packed));
static_assert(sizeof(BootSurface) == 41 * sizeof(u32));

struct BootRectangle {
  u32 width, height;
  s32 x, y;
};
struct BootLayer {
  u32 unused;
  u32 index;  // from front to back, the layers are 1, 0 and 2; at most two of them can be visible
  BootSurface surface;
  BootRectangle source, destination;
  u32 unused2;
};
static_assert(sizeof(BootLayer) == 208);

struct BootTimingMode {
  u32 is_valid, width, height;
  u32 rate;  // in Hz, with 16 fractional bits
  u32 unused[2];
};
struct BootColourMode {
  u32 is_valid, colour_space, transfer_function, encoding, bits_per_pixel, id;
};
struct BootDisplayModes {
  BootTimingMode timing;
  BootColourMode colour;
};

struct BootParameter {  // the values of a numbered parameter
  u32 unused, id;
  std::array<u64, 16> values;
  u32 count, unused2;
};
struct BootColourMatrix {
  u32 unused, location;
  std::array<u8, 72> coefficients;
  u32 unused2;
};
struct BootPropertyId {
  u32 unused, id, unused2;
};
struct BootProperty {
  u32 unused, id, value, unused2;
};
struct BootPropertyName {
  u32 unused;
  std::array<char, 64> name;
  u32 value;
};
struct BootNamedProperty : BootPropertyName {
  u32 unused2;
};
// Header of a record for one of the pipe's blocks. The data of the record follow.
struct BootPipeBlockHeader {
  u32 unused, type;
  std::array<u64, 32> parameters;
  u32 parameter_count;
  u32 length, flags;
} __attribute__((packed));
static_assert(sizeof(BootPipeBlockHeader) == 276);

// The built-in panel gives no access to its registers, so these requests always fail.
struct BootPanelRegister {
  u32 unused, operation;  // `operation`: 0 reads, 1 writes; 2 and 3 do the same with a long address
  u16 address, high_address;
  u8 value;
} __attribute__((packed));
struct BootSwapTime {
  u64 ticks;  // only used in the modes that GXVSwap::presentation_time requires
};
struct BootSwapEnd {
  u32 unused[3];
};
struct BootSwapWait {
  u32 unused, swap_id;
  u32 mode;          // a SwapWaitCondition (swap.h)
  u32 milliseconds;  // 0: no time limit
};
struct BootBrightness {  // the panel is dark until the boot loader or the driver has set its brightness
  float nits;
};
struct BootBrightnessSetting {
  u32 version, value;
};
struct BootPowerSetting {
  u8 is_on;
};

// --- Data of answers, after their header -----------------------------------------------------------------------------
struct BootDisplayDetectionAnswer {
  u8 is_connected;
  u8 unused[3];
  u32 timing_modes, colour_modes;
};
struct BootPanelRegisterAnswer {
  u8 value;
};
struct BootSwapStartAnswer {
  u8 unused[12];
  u32 swap_id;
  u32 unused2;
};
