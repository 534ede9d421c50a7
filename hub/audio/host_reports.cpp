#include "hub/audio/host_reports.h"

#include <array>

#include "hub/audio/failure.h"
#include "hub/audio/protocol.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"

void publish_audio_report(u64 time, Bytes report) {
  HMX_service_publish(hub_services::audio->record, kAudioReportType, 0, time, report);
}

// Sends a report with samples to the host. Reports that do not fit into the ring are lost.
static void send_to_host(std::span<const PayloadPart> parts, u32 flags = 0) {
  HMXEndpoint* const endpoint = hub_services::audio->endpoint;
  const ServiceRecord& record = *hub_services::audio->record;
  if (endpoint && !endpoint->adapter.sendReport(record, 0, flags, parts))
    HMX_log(kLogAudioError, "%s: what was heard before is lost", record.name);
}

// Sends older samples to a host that has just woken. If the host is already asleep again, it reads the report when it
// wakes the next time.
void sendHostReport(AudioStreamPosition last, Bytes first, Bytes second) {
  last.length = static_cast<u32>(sizeof last + first.size() + second.size());
  const HMX_report_header header = HMX_report_header_init(kAudioReportType, last.length);
  send_to_host(std::array<PayloadPart, 4>{bytes_of(header), bytes_of(last), first, second},
               kKeepForHost | kWriteNow);
}

void sendHostPacketReport(AudioStreamPosition last, Bytes first, Bytes second) {
  static u32 sequence;
  last.length = static_cast<u32>(sizeof last + first.size() + second.size());
  const AudioPacket packet{.kind = AudioPacketKind::history,
                           .sequence = ++sequence,
                           .time = HMX_get_time(),
                           .length = sizeof packet};
  const HMX_report_header header =
      HMX_report_header_init(kAudioHistoryReportType, last.length + sizeof packet);
  send_to_host(std::array<PayloadPart, 5>{bytes_of(header), bytes_of(last), bytes_of(packet), first, second});
}

// Notifies the host of a recording that was started by a wrist raise. Usually the host sleeps at that time and reads
// the packet later.
void send_wake_packet(u32 source) {
  const AudioPacket packet{
      .source = source, .kind = AudioPacketKind::wake, .time = HMX_get_time(), .length = sizeof packet};
  const HMX_report_header header = HMX_report_header_init(kAudioHistoryReportType, sizeof packet);
  send_to_host(std::array<PayloadPart, 2>{bytes_of(header), bytes_of(packet)}, kKeepForHost);
}
