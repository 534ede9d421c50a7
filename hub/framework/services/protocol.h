// What services and their host say to each other in packets (common/link/packet.h).
#pragma once
#include "common/types.h"

constexpr u32 kLongestAnswer = 228;  // that fits into a packet

enum ServiceCommand : u32 {  // the others are the services' own
  kGetReportDescriptor = 1,
  kSetProperty = 4,  // u32 key, data
  kGetReport = 6,
  kSetReport = 7,
  kGetProperty = 10,        // u32 key
  kSetPropertyByName = 16,  // u64 client, u32 length of the name, name, data
  kGetPropertyByName = 17,  // u64 client, name
  kClientOpen = 25,
  kClientClose = 26,
};

enum ServiceProperty : u32 { kReportInterval = 0, kVersion = 20, kTag = 48 };

enum ReportType : u16 {
  kServiceDescriptor = 192,
  kGyroscopeSample = 193,
  kAccelerationSample = 194,
  kMagneticSample = 195,
  kSensorData = 196,  // of all services whose reports have a single form
  kScheduledWake = 208,
  kInternalAccelerationSample = 211,  // these never leave for the host
  kInternalPressureSample = 213,
  kSideband = 244,
};

// By which a service introduces itself.
struct [[gnu::packed]] ServiceDescriptor {
  char name[32];
  u32 id;
  u32 flags;
  u32 extra;
};

// Of a command that has more data, or is answered with more, than fits into a packet: where they are.
struct [[gnu::packed]] CommandBuffers {
  u32 unused;
  u64 reply, request;
  u32 reply_size, request_size;
};
struct [[gnu::packed]] BufferAnswer {
  u64 address, unused;
  u32 size, unused_too;  // what was written
};
