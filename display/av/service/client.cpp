#include "display/av/service/client.h"

#include "display/av/host/i2c_commands.h"
#include "display/av/service/service.h"
#include "kit/log.h"
#include "kit/objects/unserialize.h"

namespace {
// Slots of AVRecord. A link command has the LinkRecord, then `kDirection`, `kOptions` and `kLinkStatus`. An info frame
// command has the InfoFrame, then `kFrameFlag` and `kFrameStatus`.
constexpr u32 kDirection = 17, kOptions = 18, kLinkStatus = 19;
constexpr u32 kFrameFlag = 3, kFrameStatus = 4;

template <auto step>
void run(PYXAVService& service, AVRecord& record) {
  LinkRecord link = record.get<LinkRecord>(0);
  const IoStatus status = (service.*step)(&link, record.get<u8>(kDirection), record.get<u32>(kOptions));
  record.set(kLinkStatus, status);
}

// Refuses to set HDR metadata, which only the video interface supports.
void refuse_metadata(PYXAVService&, AVRecord& record) {
  const auto object = ZLKUnserializeBinary(record.data(2, record.get<u32>(1)));
  const bool is_plausible = _ZLKDynamicCast<ZLKDictionary>(object) || object.get() == ZLKFalse();
  if (is_plausible) zlk_log(kLogStart, "%s not enabled!", "handleSetHDRStaticMetadata");
  IoStatus status = IoStatus::io_error;
  if (object) status = is_plausible ? IoStatus::unsupported : IoStatus::bad_argument;
  record.set(0, status);
}

constexpr AVCommand kCommands[] = {
    {"SetVirtualEDIDMode", 32, av_command<[](PYXAVService& service, AVRecord& record) {
       const u32 length = record.get<u32>(1);
       const auto edid = record.data(2, length);
       if (edid.size() == length)  // otherwise the record is too short for the EDID
         service.setVirtualEDIDMode(record.get<u8>(0), length ? ZLKData::withBytes(edid) : nullptr);
     }>},
    {"CopyEDID", 48, av_command<[](PYXAVService& service, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, service.getEDID());
     }>},
    {"CopyPhysicalAddress", 48, av_command<[](PYXAVService& service, AVRecord& record) {
       PYXAVEPClient::replyWithObject(record, service.getPhysicalAddressData());
     }>},
    {"ReadI2C", 64, av_command<read_i2c<PYXAVService>>},
    {"WriteI2C", 64, av_command<write_i2c<PYXAVService>>},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {"StartInfoFrame", 80, av_command<[](PYXAVService& service, AVRecord& record) {
       record.set(kFrameStatus, service.startInfoFrame(record.get<InfoFrame>(0), record.get<u8>(kFrameFlag)));
     }>},
    {"StopInfoFrame", 80, av_command<[](PYXAVService& service, AVRecord& record) {
       record.set(kFrameStatus, service.stopInfoFrame(record.get<InfoFrame>(0), record.get<u8>(kFrameFlag)));
     }>},
    {"SetHDRStaticMetadata", 32, av_command<refuse_metadata>},
    {"StartLink", 320, av_command<run<&PYXAVService::startLink>>},
    {"StopLink", 320, av_command<run<&PYXAVService::stopLink>>},
    {"GetLinkData", 320, av_command<[](PYXAVService& service, AVRecord& record) {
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
