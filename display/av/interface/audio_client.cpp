#include "display/av/interface/audio_client.h"

#include "display/av/interface/audio_interface.h"
#include "kit/log.h"

namespace {
using Interface = PYXAVAudioInterface;

template <auto action>
constexpr auto command = av_command<Interface, action>;

// A link's 32 bytes, where, and what came of it.
template <auto step>
constexpr auto with_data = command<[](Interface& interface, AVRecord& record) {
  record.set(3, (interface.*step)(record.get<AudioLinkData>(0), record.get<u8>(2)));
}>;
template <auto object>
constexpr auto copy = command<[](Interface& interface, AVRecord& record) {
  PYXAVEPClient::replyWithObject(record, (interface.*object)());
}>;

constexpr AVCommand kCommands[] = {
    {"PrepareLinkWithData", 64, with_data<&Interface::prepareLinkWithData>},
    {"StartLinkWithData", 64, with_data<&Interface::startLinkWithData>},
    {"DidStartLinkWithData", 64, with_data<&Interface::didStartLinkWithData>},
    {"WillStopLinkWithData", 64, with_data<&Interface::willStopLinkWithData>},
    {"StopLinkWithData", 64, with_data<&Interface::stopLinkWithData>},
    {"CompleteLinkWithData", 64, with_data<&Interface::completeLinkWithData>},
    {"GetLinkData", 64, command<[](Interface& interface, AVRecord& record) {
       auto link = record.get<AudioLinkData>(0);
       record.set(2, interface.loadLinkData(link, record.get<u8>(3)));
       record.set(0, link);
     }>},
    {"GetLinkStatus", 64, command<[](Interface& interface, AVRecord& record) {
       const auto& its = static_cast<const PYXAVInterface&>(interface);
       record.set(0, u8{its.isLinkEnabled(record.get<u32>(2), record.get<u8>(3))});
       record.set(1, IoStatus::ok);
     }>},
    {"GetTransport", 48, command<[](Interface& interface, AVRecord& record) {
       record.set(1, interface.getTransport(record.get<u8>(2)));
       record.set(0, IoStatus::ok);
     }>},
    {"GetPortID", 16,
     command<[](Interface& interface, AVRecord& record) { record.set(0, interface.getPortID()); }>},
    {"CopyElements", 48, copy<&Interface::elements>},
    {"CopyChannelLayoutElements", 48, copy<&Interface::channel_layout_elements>},
    {"CopyProductAttributes", 48, copy<&Interface::product_attributes>},
    {"CopyEDIDUUID", 48, copy<&Interface::edid_uuid>},
    {"GetDataLatency", 64, command<[](Interface& interface, AVRecord& record) {
       record.set(1, interface.getDataLatency(record.get<AudioLinkData>(2)));
       record.set(0, IoStatus::ok);
     }>},
};
}  // namespace

bool PYXAVAudioInterfaceEPClient::start(ZLKService* provider) {
  return startClient<PYXAVAudioInterface>(provider, kCommands);
}

void PYXAVAudioInterfaceEPClient::message(u32 type, u64 argument, ZLKService& sender) {
  constexpr u32 kEnds = 1;
  constexpr std::byte kNothing[32]{};
  if (type != kProviderTerminates) return PYXAVEPClient::message(type, argument, sender);
  if (const IoStatus status = sendReport(kEnds, kNothing); status != IoStatus::ok)
    zlk_log(kLogStart, "Failed to enqueue report ret=0x%08x", static_cast<u32>(status));
}
