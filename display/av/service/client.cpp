/*
 * Translates the host's commands into calls of the display service. Each handler reads its
 * arguments from fixed slots of the record, calls the service and, where the command has an
 * answer, writes it into the same record. Link commands share one template, whereas HDR metadata
 * is refused here without a call of the service.
 */
#include "display/av/service/client.h"

#include "display/av/host/i2c_commands.h"
#include "display/av/service/service.h"
#include "kit/log.h"
#include "kit/objects/unserialize.h"

namespace {
// Slots of AVRecord. The record of a link command starts with the LinkRecord, that of an info frame command with the
// InfoFrame.
constexpr u32 kDirectionRecordSlot = 17, kOptionsRecordSlot = 18, kLinkStatusRecordSlot = 19;
// The InfoFrame lies before slot 3; with the flag and the status, the record has five slots, or 80
// bytes.
constexpr u32 kInfoFrameFlagRecordSlot = 3, kInfoFrameStatusRecordSlot = 4;

// Runs `step`, a method that starts or stops a link, on a copy of the record's LinkRecord. Only
// the status goes back to the host, so changes that the step makes to the copy are lost.
template <auto step>
void run(PYXAVService& service, AVRecord& record) {
  LinkRecord link = record.get<LinkRecord>(0);
  const IoStatus status =
      (service.*step)(&link, record.get<u8>(kDirectionRecordSlot), record.get<u32>(kOptionsRecordSlot));
  record.set(kLinkStatusRecordSlot, status);
}

// Refuses to set HDR metadata, which only the video interface supports.
void reject_hdr_metadata(PYXAVService&, AVRecord& record) {
  // Slot 1 holds the length in bytes of the serialized object, which starts at slot 2.
  const auto object = ZLKUnserializeBinary(record.data(2, record.get<u32>(1)));
  const bool is_plausible = _ZLKDynamicCast<ZLKDictionary>(object) || object.get() == ZLKFalse();
  if (is_plausible) zlk_log(kLogInfo, "%s not enabled!", "handleSetHDRStaticMetadata");
  // Stays an I/O error if the bytes yield no object. A dictionary or the false object is reported
  // as unsupported, other objects as a bad argument.
  IoStatus status = IoStatus::io_error;
  if (object) status = is_plausible ? IoStatus::unsupported : IoStatus::bad_argument;
  record.set(0, status);
}

// The empty entries keep the later commands at their positions; StartInfoFrame, for example, has
// index 12. Inserting or removing an entry would shift those after it.
constexpr AVCommand kCommands[] = {
    {"SetVirtualEDIDMode", 32, handle_av_command<[](PYXAVService& service, AVRecord& record) {
       const u32 length = record.get<u32>(1);
       // A length of 0 passes null to the service, which then uses a built-in EDID if the mode is
       // not 0.
       const auto edid = record.data(2, length);
       if (edid.size() == length)  // otherwise the record is too short for the EDID
         service.setVirtualEDIDMode(record.get<u8>(0), length ? ZLKData::withBytes(edid) : nullptr);
     }>},
    {"CopyEDID", 48, handle_av_command<[](PYXAVService& service, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, service.getEDID());
     }>},
    {"CopyPhysicalAddress", 48, handle_av_command<[](PYXAVService& service, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, service.getPhysicalAddressData());
     }>},
    {"ReadI2C", 64, handle_av_command<read_i2c<PYXAVService>>},
    {"WriteI2C", 64, handle_av_command<write_i2c<PYXAVService>>},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {"StartInfoFrame", 80, handle_av_command<[](PYXAVService& service, AVRecord& record) {
       record.set(kInfoFrameStatusRecordSlot,
                  service.startInfoFrame(record.get<InfoFrame>(0), record.get<u8>(kInfoFrameFlagRecordSlot)));
     }>},
    {"StopInfoFrame", 80, handle_av_command<[](PYXAVService& service, AVRecord& record) {
       record.set(kInfoFrameStatusRecordSlot,
                  service.stopInfoFrame(record.get<InfoFrame>(0), record.get<u8>(kInfoFrameFlagRecordSlot)));
     }>},
    {"SetHDRStaticMetadata", 32, handle_av_command<reject_hdr_metadata>},
    {"StartLink", 320, handle_av_command<run<&PYXAVService::startLink>>},
    {"StopLink", 320, handle_av_command<run<&PYXAVService::stopLink>>},
    {"GetLinkData", 320, handle_av_command<[](PYXAVService& service, AVRecord& record) {
       // The slots after the LinkRecord differ from those of StartLink: 17 is the status, 18 the
       // kind of link and 19 the direction. The LinkRecord is written back even if the call fails,
       // so the host must check the status.
       LinkRecord link = record.get<LinkRecord>(0);
       const IoStatus status = service.getLinkData(record.get<u32>(18), link, record.get<u8>(19));
       record.set(0, link);
       record.set(17, status);
     }>},
};
}  // namespace

bool PYXAVServiceEPClient::start(ZLKService* provider) {
  return startClient<PYXAVService>(provider, kCommands);
}
