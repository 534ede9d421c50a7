#include "display/av/interface/audio_client.h"

#include "display/av/interface/audio_interface.h"
#include "display/av/interface/link_commands.h"
#include "kit/log.h"

namespace {
template <auto object>
constexpr auto copy = handle_av_command<[](PYXAVAudioInterface& interface, AVRecord& record) {
  PYXAVEPClient::replyWithObject(record, (interface.*object)());
}>;

constexpr AVCommand kAudioCommands[] = {
    {"PrepareLinkWithData", 64, handle_link_command<&PYXAVAudioInterface::prepareLinkWithData>},
    {"StartLinkWithData", 64, handle_link_command<&PYXAVAudioInterface::startLinkWithData>},
    {"DidStartLinkWithData", 64, handle_link_command<&PYXAVAudioInterface::didStartLinkWithData>},
    {"WillStopLinkWithData", 64, handle_link_command<&PYXAVAudioInterface::willStopLinkWithData>},
    {"StopLinkWithData", 64, handle_link_command<&PYXAVAudioInterface::stopLinkWithData>},
    {"CompleteLinkWithData", 64, handle_link_command<&PYXAVAudioInterface::completeLinkWithData>},
    {"GetLinkData", 64, handle_av_command<[](PYXAVAudioInterface& interface, AVRecord& record) {
       auto link = record.get<AudioLinkData>(0);
       record.set(2, interface.loadLinkData(link, record.get<u8>(3)));
       record.set(0, link);
     }>},
    {"GetLinkStatus", 64, handle_av_command<get_link_status>},
    {"GetTransport", 48, handle_av_command<get_transport>},
    {"GetPortID", 16, handle_av_command<[](PYXAVAudioInterface& interface, AVRecord& record) {
       record.set(0, interface.getPortID());
     }>},
    {"CopyElements", 48, copy<&PYXAVAudioInterface::elements>},
    {"CopyChannelLayoutElements", 48, copy<&PYXAVAudioInterface::channel_layout_elements>},
    {"CopyProductAttributes", 48, copy<&PYXAVAudioInterface::product_attributes>},
    {"CopyEDIDUUID", 48, copy<&PYXAVAudioInterface::edid_uuid>},
    {"GetDataLatency", 64, handle_av_command<[](PYXAVAudioInterface& interface, AVRecord& record) {
       record.set(1, interface.getDataLatency(record.get<AudioLinkData>(2)));
       record.set(0, IoStatus::ok);
     }>},
};
}  // namespace

bool PYXAVAudioInterfaceEPClient::start(ZLKService* provider) {
  return startClient<PYXAVAudioInterface>(provider, kAudioCommands);
}

void PYXAVAudioInterfaceEPClient::message(u32 type, u64 argument, ZLKService& sender) {
  constexpr u32 kEnds = 1;
  constexpr std::byte kNothing[32]{};
  if (type != kProviderTerminating) {
    PYXAVEPClient::message(type, argument, sender);
    return;
  }
  if (const IoStatus status = sendReport(kEnds, kNothing); status != IoStatus::ok)
    zlk_log(kLogInfo, "Failed to enqueue report ret=0x%08x", static_cast<u32>(status));
}
