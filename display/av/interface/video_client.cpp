#include "display/av/interface/video_client.h"

#include "display/av/interface/video_interface.h"

namespace {
using Interface = PYXAVVideoInterface;

template <auto action>
constexpr auto command = av_command<Interface, action>;

// Of commands about a link: 256 bytes of it, where, and what came of it.
constexpr u32 kDirection = 16, kStatus = 17;

template <auto step>
constexpr auto plain = command<[](Interface& interface, AVRecord& record) {
  record.set(kStatus, (interface.*step)(record.get<u8>(kDirection)));
}>;
template <auto step>
constexpr auto with_data = command<[](Interface& interface, AVRecord& record) {
  record.set(kStatus, (interface.*step)(record.get<VideoLinkData>(0), record.get<u8>(kDirection)));
}>;
template <u32 slot>
constexpr auto refused =
    command<[](Interface&, AVRecord& record) { record.set(slot, IoStatus::unsupported); }>;

constexpr AVCommand kCommands[] = {
    {"PrepareLink", 0x120, plain<&Interface::prepareLink>},
    {"StartLink", 0x120, plain<&Interface::startLink>},
    {"DidStartLink", 0x120, plain<&Interface::didStartLink>},
    {"WillStopLink", 0x120, plain<&Interface::willStopLink>},
    {"StopLink", 0x120, plain<&Interface::stopLink>},
    {"CompleteLink", 0x120, plain<&Interface::completeLink>},
    {"PrepareLinkWithData", 0x120, command<[](Interface& interface, AVRecord& record) {
       auto link = record.get<VideoLinkData>(0);
       record.set(kStatus, interface.prepareLinkWithData(link, record.get<u8>(kDirection)));
       record.set(0, link);
     }>},
    {"StartLinkWithData", 0x120, with_data<&Interface::startLinkWithData>},
    {"DidStartLinkWithData", 0x120, with_data<&Interface::didStartLinkWithData>},
    {"WillStopLinkWithData", 0x120, with_data<&Interface::willStopLinkWithData>},
    {"StopLinkWithData", 0x120, with_data<&Interface::stopLinkWithData>},
    {"CompleteLinkWithData", 0x120, with_data<&Interface::completeLinkWithData>},
    {"GetLinkData", 0x120, command<[](Interface& interface, AVRecord& record) {
       auto link = record.get<VideoLinkData>(0);
       record.set(16, interface.getLinkData(link, record.get<u8>(17)));
       record.set(0, link);
     }>},
    {"GetLinkStatus", 0x40, command<[](Interface& interface, AVRecord& record) {
       const auto& its = static_cast<const PYXAVInterface&>(interface);
       record.set(0, u8{its.isLinkEnabled(record.get<u32>(2), record.get<u8>(3))});
       record.set(1, IoStatus::ok);
     }>},
    {"GetTransport", 0x30, command<[](Interface& interface, AVRecord& record) {
       record.set(1, interface.getTransport(record.get<u8>(2)));
       record.set(0, IoStatus::ok);
     }>},
    {"SetLinkMode", 0x30, command<[](Interface& interface, AVRecord& record) {
       record.set(2, interface.setLinkMode(record.get<u8>(1), record.get<u8>(0)));
     }>},
    {"SetTestMode", 0x30, command<[](Interface& interface, AVRecord& record) {
       record.set(2, interface.setTestMode(record.get<u8>(1), record.get<u8>(0)));
     }>},
    {"SetTimingElement", 0x30, command<[](Interface& interface, AVRecord& record) {
       record.set(2, interface.setTimingElement(record.get<u64>(1), record.get<u8>(0)));
     }>},
    {"SetColorElement", 0x30, command<[](Interface& interface, AVRecord& record) {
       record.set(2, interface.setColorElement(record.get<u64>(1), record.get<u8>(0)));
     }>},
    {"SetRotation", 0x20, refused<0>},
    {"SetBounds", 0x20, refused<1>},
    {"SetColorDitherRemoval", 0x20, refused<0>},
    {"SetScreenVirtualTemperature", 0x20, command<[](Interface& interface, AVRecord& record) {
       record.set(0, interface.setScreenVirtualTemperature(record.get<u32>(1)));
     }>},
    {"CopyTimingElements", 0x30, command<[](Interface& interface, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, ZLKArray::withArray(interface.copyTimingElements()));
     }>},
    {"CopyColorElements", 0x30, command<[](Interface& interface, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, ZLKArray::withArray(interface.copyColorElements()));
     }>},
    {"CopyDisplayAttributes", 0x30, command<[](Interface& interface, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, interface.copyDisplayAttributes());
     }>},
};
}  // namespace

bool PYXAVVideoInterfaceEPClient::start(ZLKService* provider) {
  return startClient<PYXAVVideoInterface>(provider, kCommands);
}
