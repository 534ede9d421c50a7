// Packets between services and their host (common/link/packet.h).
//
// While the image starts, it waits for the host several times. First, it requests memory for its log on endpoint 8
// (hub/framework/logging/log_format.h). Then it opens a link for each endpoint from 32 on, like the owner in the first
// example of common/link/conversation.h. It opens one link after the other, but not in the order of their numbers, so
// the host must be ready to answer on all endpoints, even if it needs only one service. The rings have the default
// RingFormat (common/link/iop_ringbuffer.h). The host cannot open a link again, so it has to keep the rings until it
// loads the image again, even while the image sleeps. The host's memory for rings, for CommandBuffers and for the
// shared data of kOpenClient must begin at a multiple of 4096 bytes.
//
// When all links are open, each service announces itself on its link with a ServiceDescriptor. Some links have several
// services, others have none. The interface number of the ring record that contains the descriptor identifies the
// service in all later records of this link. It can differ from ServiceDescriptor::id.
//
// The service answers each command with a response that has the command's number, and begins with an IoStatus. Only
// successful answers contain data, except that a command with CommandBuffers always gets a BufferAnswer. The usual
// refusals are IoStatus::unsupported for unknown commands and properties, and IoStatus::bad_argument for data of a
// wrong size. Answers have no time limit, and need not be in the order of the commands.
//
// Times are in microseconds, unless stated otherwise: the counter that all processors share, divided by 24. The time in
// the packet header of a sample is that of the measurement, except for temperatures (hub/sensors/samples.h).
//
// Before the host sleeps, it stops its links (kLinkStop). It is notified of the reports that are still in the ring
// before it receives kLinkStopped. The services keep all settings and continue, but only these reports are kept:
//
// - Reports that should wake the host. kLinkNotifyClient notifies the host of the first one; its value is then the
//   argument of flags_to_wake_host() (reports.h), not a LinkNotificationReason. To receive the reports, the host starts
//   the link again.
// - On some links, reports that may wait, such as the number of steps. The host reads them from an additional ring
//   (kLinkHistoryRing) after kLinkStarted, and when it is notified with kLinkRingNearlyFull. If it is notified of new
//   records between kLinkStart and kLinkStarted, it reads this ring first: its reports are older.
//
// With kLinkQuiesce instead of kLinkStop, the image stores the same reports, but does not wake the host for them.
#pragma once
#include "common/types.h"

constexpr u32 kMaxAnswerSize = 228;  // largest answer that fits into a packet

enum ServiceCommand : u32 {  // the type in the packet header of a command; other codes are specific to a service
  kGetReportDescriptor = 1,
  kSetProperty = 4,  // payload: u32 key, data
  kGetReport = 6,
  kSetReport = 7,
  kGetProperty = 10,        // payload: u32 key
  kSetPropertyByName = 16,  // payload: u64 client, u32 length of the name, name, data
  kGetPropertyByName = 17,  // payload: u64 client, name
  // A process of the host can read the data of "accel" and "devmotion" from shared memory, and that of "accel" from a
  // ring, instead of receiving reports. Other services refuse this. While the host sleeps, the shared memory keeps its
  // last record, so a process has to check the record's time after the host has woken.
  kOpenClient = 25,   // payload: HMXServiceClient::Request (client.h)
  kCloseClient = 26,  // payload: u64 client
};

enum ServiceProperty : u32 {
  kReportInterval = 0,  // of a sensor: see hub/sensors/properties.h
  kVersion = 20,
  kTag = 48
};

constexpr u16 kHostWokenFlag = 0x8000;  // flag in a report's header: the host was woken for this report

enum ReportType : u16 {
  kServiceDescriptor = 192,
  kGyroscopeSample = 193,
  kAccelerationSample = 194,
  kMagneticSample = 195,
  kSensorData = 196,  // report type of all services that have only one kind of report
  kScheduledWake = 208,
  kInternalAccelerationSample = 211,  // this and the next type are never sent to the host
  kInternalPressureSample = 213,
  kInternalBasebandMessage = 244,
};

// Announces a service to the host.
struct [[gnu::packed]] ServiceDescriptor {
  char name[32];
  u32 id;
  u32 flags;
  u32 extra;
};

// Addresses in the host's memory of a command's data (`request`) and answer (`reply`), if these are too large for a
// packet. The host must keep both buffers until it has received the response.
struct [[gnu::packed]] CommandBuffers {
  u32 unused;
  u64 reply, request;
  u32 reply_size, request_size;
};
struct [[gnu::packed]] BufferAnswer {
  u64 address, unused;
  u32 size, unused2;  // `size`: number of written bytes
};
