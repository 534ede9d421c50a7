// Link commands of the host that are the same for video and audio.
#pragma once
#include "display/av/interface/interface.h"

// The record of a link command contains the link, then the direction, then the status.
template <typename Link>
constexpr u32 kLinkDirectionRecordSlot = sizeof(Link) / AVRecord::kSlotSize;
template <typename Link>
constexpr u32 kStatusRecordSlot = kLinkDirectionRecordSlot<Link> + 1;

template <typename Interface, typename Link>
void execute_link_command(IoStatus (Interface::*step)(const Link& link, u32 direction),
                          const PYXAVEPClient& client, AVRecord& record) {
  auto& interface = static_cast<Interface&>(client.owner());
  const u8 direction = record.get<u8>(kLinkDirectionRecordSlot<Link>);
  record.set(kStatusRecordSlot<Link>, (interface.*step)(record.get<Link>(0), direction));
}
template <auto step>
void handle_link_command(PYXAVEPClient& client, AVRecord& record) {
  execute_link_command(step, client, record);
}

inline void get_link_status(PYXAVInterface& interface, AVRecord& record) {
  record.set(0, u8{interface.isLinkEnabled(record.get<u32>(2), record.get<u8>(3))});
  record.set(1, IoStatus::ok);
}

inline void get_transport(PYXAVInterface& interface, AVRecord& record) {
  record.set(1, interface.getTransport(record.get<u8>(2)));
  record.set(0, IoStatus::ok);
}
