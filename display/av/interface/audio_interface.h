// Controls the audio link that accompanies the picture, and publishes the audio formats that the display supports. A
// link can only start with the settings that it was prepared with.
#pragma once
#include "display/av/interface/interface.h"
#include "display/av/link/link_record.h"

class PYXAVAudioInterface final : public PYXAVInterface {
  KIT_CLASS(PYXAVAudioInterface, PYXAVInterface);

 public:
  bool init(Ref<ZLKDictionary> properties) override;
  u32 kind() const override { return kAvAudio; }

  // Data of the display. The interface only exists if all of them are available.
  const Ref<ZLKObject>& elements() const { return elements_; }
  const Ref<ZLKObject>& channel_layout_elements() const { return layouts_; }
  const Ref<ZLKObject>& product_attributes() const { return product_; }
  const Ref<ZLKObject>& edid_uuid() const { return edid_uuid_; }
  u32 getPortID() const;

  // Set a field of the link's settings for one direction (see PYXAVDirection). Calls with an invalid direction are
  // ignored.
  void setFormat(u32 value, u32 direction) { set(&AudioLinkData::format, value, direction); }
  void setSampleRate(u32 value, u32 direction) { set(&AudioLinkData::sample_rate, value, direction); }
  void setSampleSize(u32 value, u32 direction) { set(&AudioLinkData::sample_size, value, direction); }
  void setChannelCount(u32 value, u32 direction) { set(&AudioLinkData::channels, value, direction); }
  void setAudioField5(u32 value, u32 direction) { set(&AudioLinkData::fifth, value, direction); }
  u32 getFormat(u32 direction) const { return get(&AudioLinkData::format, direction); }
  u32 getSampleRate(u32 direction) const { return get(&AudioLinkData::sample_rate, direction); }
  u32 getSampleSize(u32 direction) const { return get(&AudioLinkData::sample_size, direction); }
  u32 getChannelCount(u32 direction) const { return get(&AudioLinkData::channels, direction); }
  u32 getAudioField5(u32 direction) const { return get(&AudioLinkData::fifth, direction, ~0u); }

  // Each function runs one step of starting or stopping the audio link. With kAvAllDirections, it runs the step
  // downstream (at the display) first, then intermediate, then upstream.
  IoStatus prepareLink(u32 direction) { return runLinkCommand(kAvPrepareLink, direction); }
  IoStatus startLink(u32 direction) { return runLinkCommand(kAvStartLink, direction); }
  IoStatus didStartLink(u32 direction) { return runLinkCommand(kAvDidStartLink, direction); }
  IoStatus willStopLink(u32 direction) { return runLinkCommand(kAvWillStopLink, direction); }
  IoStatus stopLink(u32 direction) { return runLinkCommand(kAvStopLink, direction); }
  IoStatus completeLink(u32 direction) { return runLinkCommand(kAvCompleteLink, direction); }

  IoStatus prepareLinkWithData(const AudioLinkData& link, u32 direction);
  IoStatus startLinkWithData(const AudioLinkData& link, u32 direction);
  IoStatus didStartLinkWithData(const AudioLinkData& link, u32 direction);
  IoStatus willStopLinkWithData(const AudioLinkData&, u32 direction);
  IoStatus stopLinkWithData(const AudioLinkData&, u32 direction);
  IoStatus completeLinkWithData(const AudioLinkData&, u32 direction);

  u32 getDirectionDataLatency(u32 direction) const;
  u32 getDataLatency(const AudioLinkData& link) const;
  bool isLinkEnabled(u32 direction) const { return PYXAVInterface::isLinkEnabled(kAvAudio, direction); }
  IoStatus loadLinkData(AudioLinkData& link, u32 direction) const;

 private:
  bool handleStart() override;
  void set(u32 AudioLinkData::*field, u32 value, u32 direction) {
    if (direction < kAvDirectionCount) links_[direction].audio.*field = value;
  }
  u32 get(u32 AudioLinkData::*field, u32 direction, u32 default_value = 0) const {
    return direction < kAvDirectionCount ? links_[direction].audio.*field : default_value;
  }
  IoStatus runLinkCommand(u32 command, u32 direction);
  IoStatus runLinkCommandInternal(u32 command, u32 direction);
  IoStatus run_command_if_prepared(u32 command, const AudioLinkData& link, u32 direction);
  IoStatus run_command_for_direction(u32 command, u32 direction);

  std::array<LinkRecord, kAvDirectionCount> links_{};
  Ref<ZLKObject> elements_, layouts_, product_, edid_uuid_;
};
