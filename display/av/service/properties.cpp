// The properties of the display service. Most of them are calculated when the host reads them.
#include "display/av/base/dictionary.h"
#include "display/av/link/link_dictionary.h"
#include "display/av/service/service.h"

namespace {
Ref<ZLKString> text(const char* name) { return ZLKString::withCStringNoCopy(name); }

// Returns an object that creates its dictionary whenever the host reads it.
template <typename Fill>
Ref<ZLKObject> make_dictionary_computed_on_read(Fill fill) {
  return ZLKSerializer::withCallback([fill](ZLKSerialize& output) {
    const auto dictionary = ZLKDictionary::create();
    fill(*dictionary);
    return dictionary->serialize(output);
  });
}

void describe_compression(ZLKDictionary& to, const CompressionCapabilities& capabilities) {
  constexpr struct {
    const char* key;
    u8 bit;
  } kFlags[] = {{"SupportsVBR", 0},
                {"SupportsBlockPrediction", 1},
                {"SupportsRGB", 2},
                {"SupportsYCbCr444", 3},
                {"SupportsYCbCr422", 4},
                {"SupportsYCbCr420", 5},
                {"SupportsSimpleYCbCr422", 6},
                {"Supports8bpc", 9},
                {"Supports10bpc", 10},
                {"Supports12bpc", 11}};
  constexpr u32 kSixteenths = 12;  // shift from sixteenths to a number with 16 fractional bits
  for (const auto& [key, bit] : kFlags) PYXAV::setDictionaryBoolean(&to, key, capabilities.flags >> bit & 1);
  const struct {
    const char* key;
    u32 value;
  } numbers[] = {{"Version", capabilities.version},
                 {"LineBufferBitDepth", capabilities.line_buffer_depth},
                 {"MinBppIncrement", u32{capabilities.smallest_step} << kSixteenths},
                 {"MaxSliceWidth", capabilities.widest_slice},
                 {"SliceCapabilityMask", capabilities.slices},
                 {"RateBufferBitCount", capabilities.rate_buffer},
                 {"PeakThroughputMode0", capabilities.peak_throughput[0]},
                 {"PeakThroughputMode1", capabilities.peak_throughput[1]}};
  for (const auto& [key, value] : numbers) PYXAV::setDictionaryNumber(&to, key, value);
}
}  // namespace

void PYXAVService::publish_interface_properties() {
  const auto sources = ZLKDictionary::create();
  for (const u32 kind : {kAvAudio, kAvVideo}) {
    const auto directions = ZLKArray::create();
    for (u32 direction = 0; direction < kAvDirectionCount; ++direction)
      if (supportsSource(kind, direction)) directions->setObject(text(PYXAV::direction_name(direction)));
    sources->setObject(PYXAV::element_kind_name(kind), directions);
  }
  const auto transport = ZLKDictionary::create();
  transport->setObject("Upstream", text(PYXAV::link_type_name(getLinkType(kAvUpstream))));
  transport->setObject("Downstream", ZLKSerializer::withCallback([this](ZLKSerialize& output) {
                         return output.addObject(*text(PYXAV::link_type_name(getLinkType(kAvDownstream))));
                       }));

  setPropertyByName("EventLog", event_log_);
  setPropertyByName("RegisterSets", register_sets_);
  setPropertyByName("Location", text(PYXAV::location_name(getLocation())));
  setNumberProperty("Unit", getUnit());
  setPropertyByName("SourceSupport", sources);
  setPropertyByName("Transport", transport);
  const auto write_restart_reason = [this](ZLKSerialize& output) {
    switch (restart_reason_) {
      case kNoReason: return output.addObject(*text("None"));
      case kCapabilitiesChanged: return output.addObject(*text("Capabilties Changed"));
      default: return output.addObject(*text("Unknown"));
    }
  };
  setPropertyByName("RestartInterfacesReason", ZLKSerializer::withCallback(write_restart_reason));
  setPropertyByName("DSCCapabilities", make_dictionary_computed_on_read([this](ZLKDictionary& to) {
                      describe_compression(to, getDSCCapabilities(false));
                    }));
  publish_link_properties();
  publish_display_properties();
  publish_hdmi_properties();
}

void PYXAVService::publish(const char* key, Ref<ZLKObject> value) {
  setPropertyByName(key, std::move(value));
}

// The dictionaries are read when the host asks for them, because the display may have changed by then.
void PYXAVService::publish_display_properties() {
  const SinkAttributes& attributes = sink_.attributes;
  const struct {
    const char* key;
    const Ref<ZLKDictionary>& dictionary;
  } all[] = {{"AudioProperties", attributes.audio},
             {"VideoProperties", attributes.video},
             {"ProductAttributesEDID", attributes.product_edid},
             {"ProductAttributesDisplayID", attributes.product_display_id}};
  for (const auto& [key, dictionary] : all)
    setPropertyByName(key, ZLKSerializer::withCallback([this, dictionary](ZLKSerialize& output) {
                        return getWorkloop()
                            ->runAction([&] { return ZLKDictionary::withDictionary(*dictionary); })
                            ->serialize(output);
                      }));
  setPropertyByName("HDRStaticMetadata", ZLKSerializer::withCallback([this](ZLKSerialize& output) {
                      const auto metadata = getWorkloop()->runAction([this] { return hdr_metadata_; });
                      return output.addObject(metadata ? *metadata : *ZLKFalse());
                    }));
}

void PYXAVService::publish_hdmi_properties() {
  using Get = IoStatus (PYXAVService::*)(bool& value);
  constexpr struct {
    const char* key;
    Get get;
  } kFlags[] = {{"HDMILinkStatusMonitoringEnabled", &PYXAVService::isHDMILinkStatusMonitoringEnabled},
                {"HDMIScramblingEnabled", &PYXAVService::isHDMIScramblingEnabled},
                {"SCDCTransactionsEnabled", &PYXAVService::isSCDCTransactionsEnabled}};
  for (const auto& [key, get] : kFlags)
    setPropertyByName(key, PYXAV::computed_boolean([this, get](bool& value) { return (this->*get)(value); }));
  setPropertyByName("HDMICharacterErrorCounts", ZLKSerializer::withCallback([this](ZLKSerialize& output) {
                      const auto counts = ZLKArray::create();
                      HDMIErrorMonitor::Counts errors{};
                      ignore(copyHDMICharacterErrorCounts(errors));
                      for (const u32 count : errors) PYXAV::appendNumber(counts.get(), count);
                      return counts->serialize(output);
                    }));
  setPropertyByName("HDMILinkStatusErrorMonitorState",
                    ZLKSerializer::withCallback([this](ZLKSerialize& output) {
                      return output.addObject(*text(errors_.state_name()));
                    }));
  setPropertyByName(
      "LinkQuality", ZLKSerializer::withCallback([this](ZLKSerialize& output) {
        return getWorkloop()->runAction([this] { return errors_.copyLinkQuality(); })->serialize(output);
      }));
}

void PYXAVService::publish_link_properties() {
  setPropertyByName("Link", make_dictionary_computed_on_read([this](ZLKDictionary& to) {
                      for (u32 direction = 0; direction < kAvDirectionCount; ++direction) {
                        const auto links = ZLKDictionary::create();
                        LinkRecord link{.video = {}};
                        if (getLinkData(kAvVideo, link, direction) == IoStatus::ok)
                          links->setObject("Video", PYXAV::videoLinkDictionary(link.video));
                        if (getLinkData(kAvAudio, link, direction) == IoStatus::ok)
                          links->setObject("Audio", PYXAV::audioLinkDictionary(link.audio));
                        to.setObject(PYXAV::direction_name(direction), links);
                      }
                    }));
  setPropertyByName("InfoFrames", make_dictionary_computed_on_read([this](ZLKDictionary& to) {
                      for (u32 direction = 0; direction < kAvDirectionCount; ++direction) {
                        const auto get = [&](InfoFrame& frame) { return getInfoFrame(frame, direction); };
                        to.setObject(PYXAV::direction_name(direction), PYXAV::info_frames_dictionary(get));
                      }
                    }));
}
