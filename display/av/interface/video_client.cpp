#include "display/av/interface/video_client.h"

#include "display/av/interface/link_commands.h"
#include "display/av/interface/video_interface.h"

namespace {
constexpr u32 kVideoDirectionRecordSlot = kLinkDirectionRecordSlot<VideoLinkData>,
              kVideoStatusRecordSlot = kStatusRecordSlot<VideoLinkData>;

template <auto step>
constexpr auto plain = handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
  record.set(kVideoStatusRecordSlot, (interface.*step)(record.get<u8>(kVideoDirectionRecordSlot)));
}>;
template <u32 slot>
constexpr auto refused = handle_av_command<[](PYXAVVideoInterface&, AVRecord& record) {
  record.set(slot, IoStatus::unsupported);
}>;

constexpr AVCommand kVideoCommands[] = {
    {"PrepareLink", 0x120, plain<&PYXAVVideoInterface::prepareLink>},
    {"StartLink", 0x120, plain<&PYXAVVideoInterface::startLink>},
    {"DidStartLink", 0x120, plain<&PYXAVVideoInterface::didStartLink>},
    {"WillStopLink", 0x120, plain<&PYXAVVideoInterface::willStopLink>},
    {"StopLink", 0x120, plain<&PYXAVVideoInterface::stopLink>},
    {"CompleteLink", 0x120, plain<&PYXAVVideoInterface::completeLink>},
    {"PrepareLinkWithData", 0x120, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       auto link = record.get<VideoLinkData>(0);
       record.set(kVideoStatusRecordSlot,
                  interface.prepareLinkWithData(link, record.get<u8>(kVideoDirectionRecordSlot)));
       record.set(0, link);
     }>},
    {"StartLinkWithData", 0x120, handle_link_command<&PYXAVVideoInterface::startLinkWithData>},
    {"DidStartLinkWithData", 0x120, handle_link_command<&PYXAVVideoInterface::didStartLinkWithData>},
    {"WillStopLinkWithData", 0x120, handle_link_command<&PYXAVVideoInterface::willStopLinkWithData>},
    {"StopLinkWithData", 0x120, handle_link_command<&PYXAVVideoInterface::stopLinkWithData>},
    {"CompleteLinkWithData", 0x120, handle_link_command<&PYXAVVideoInterface::completeLinkWithData>},
    {"GetLinkData", 0x120, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       auto link = record.get<VideoLinkData>(0);
       record.set(16, interface.getLinkData(link, record.get<u8>(17)));
       record.set(0, link);
     }>},
    {"GetLinkStatus", 0x40, handle_av_command<get_link_status>},
    {"GetTransport", 0x30, handle_av_command<get_transport>},
    {"SetLinkMode", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       record.set(2, interface.setLinkMode(record.get<u8>(1), record.get<u8>(0)));
     }>},
    {"SetTestMode", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       record.set(2, interface.setTestMode(record.get<u8>(1), record.get<u8>(0)));
     }>},
    {"SetTimingElement", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       record.set(2, interface.setTimingElement(record.get<u64>(1), record.get<u8>(0)));
     }>},
    {"SetColorElement", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       record.set(2, interface.setColorElement(record.get<u64>(1), record.get<u8>(0)));
     }>},
    {"SetRotation", 0x20, refused<0>},
    {"SetBounds", 0x20, refused<1>},
    {"SetColorDitherRemoval", 0x20, refused<0>},
    {"SetScreenVirtualTemperature", 0x20,
     handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       record.set(0, interface.setScreenVirtualTemperature(record.get<u32>(1)));
     }>},
    {"CopyTimingElements", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, ZLKArray::withArray(interface.copyTimingElements()));
     }>},
    {"CopyColorElements", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, ZLKArray::withArray(interface.copyColorElements()));
     }>},
    {"CopyDisplayAttributes", 0x30, handle_av_command<[](PYXAVVideoInterface& interface, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, interface.copyDisplayAttributes());
     }>},
};
}  // namespace

bool PYXAVVideoInterfaceEPClient::start(ZLKService* provider) {
  return startClient<PYXAVVideoInterface>(provider, kVideoCommands);
}
