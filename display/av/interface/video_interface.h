// Drives the link that carries the picture: chooses what it carries, and takes it through its steps, for each part of the
// way or for all of them, the far end first.
#pragma once
#include "display/av/interface/interface.h"
#include "display/av/interface/link_data.h"

class PYXAVAbstractVideoInterface : public PYXAVInterface {
  KIT_CLASS(PYXAVAbstractVideoInterface, PYXAVInterface);

 public:
  bool init(Ref<ZLKDictionary> properties) override;
  u32 kind() const override { return kAvVideo; }

  // By an element that the display has, or by its identifier.
  IoStatus setTimingElement(const PYXAVVideoTimingElement* element, u32 direction);
  IoStatus setColorElement(const PYXAVVideoColorElement* element, u32 direction);
  IoStatus setTimingElement(u64 id, u32 direction);
  IoStatus setColorElement(u64 id, u32 direction);
  // Of which the first part of the way is.
  const PYXAVVideoTimingElement* getMatchingTimingElement() const;
  const PYXAVVideoColorElement* getMatchingColorElement() const;
  u64 getMatchingTimingElementID() const;
  u64 getMatchingColorElementID() const;

  IoStatus setLinkMode(u8 mode, u32 direction);
  IoStatus setTestMode(u32 mode, u32 direction);
  IoStatus setRequiresDSC(bool on, u32 direction);
  IoStatus setDSCBitsPerPixel(u16 sixteenths, u32 direction);
  IoStatus setDSCParameters(const std::array<u8, 128>& parameters, u32 direction);
  IoStatus setRequiresVariableRefreshRate(bool on, u32 direction);
  void setScanInformation(u32 code, u32 direction);
  LinkData& link_data() { return links_; }  // for all other fields

  IoStatus prepareLink(u32 direction) { return runLinkCommand(kAvPrepareLink, direction); }
  IoStatus startLink(u32 direction) { return runLinkCommand(kAvStartLink, direction); }
  IoStatus didStartLink(u32 direction) { return runLinkCommand(kAvDidStartLink, direction); }
  IoStatus updateLink(u32 direction) { return runLinkCommand(kAvUpdateLink, direction); }
  IoStatus willStopLink(u32 direction) { return runLinkCommand(kAvWillStopLink, direction); }
  IoStatus stopLink(u32 direction) { return runLinkCommand(kAvStopLink, direction); }
  IoStatus completeLink(u32 direction) { return runLinkCommand(kAvCompleteLink, direction); }

  // The same with a whole link of the caller's, which after its preparation may hardly change.
  IoStatus prepareLinkWithData(VideoLinkData& link, u32 direction);
  IoStatus startLinkWithData(const VideoLinkData& link, u32 direction);
  IoStatus runLinkCommandWithData(u32 command, const VideoLinkData& link, u32 direction);

  IoStatus getLinkData(VideoLinkData& link, u32 direction);
  bool isLinkEnabled(u32 direction) const { return PYXAVInterface::isLinkEnabled(kAvVideo, direction); }

  const ZLKArray& copyTimingElements() const { return *timings_; }
  const ZLKArray& copyColorElements() const { return *colours_; }
  const Ref<ZLKDictionary>& copyDisplayAttributes() const { return attributes_; }
  void setTimingElements(const ZLKArray& elements) { timings_ = ZLKArray::withArray(elements); }
  void setColorElements(const ZLKArray& elements) { colours_ = ZLKArray::withArray(elements); }

 protected:
  bool handleStart() override;
  virtual u32 start_options(const LinkRecord&) const { return 0; }

 private:
  IoStatus runLinkCommand(u32 command, u32 direction);
  IoStatus runLinkCommandInternal(u32 command, u32 direction);
  IoStatus run_step(u32 command, LinkRecord& record, u32 direction);

  LinkData links_;
  Ref<ZLKArray> timings_, colours_;
  Ref<ZLKDictionary> attributes_;
};

// Of a display that is driven in halves.
class PYXAVSliceVideoInterface final : public PYXAVAbstractVideoInterface {
  KIT_CLASS(PYXAVSliceVideoInterface, PYXAVAbstractVideoInterface);

 private:
  u32 start_options(const LinkRecord& record) const override {
    constexpr u32 kSplit = 0x4'0000;
    return record.video.timing.flags & TimingRecord::kSplit ? kSplit : 0;
  }
};

// It also serves the host, and can show a test pattern instead: "pyxav_bist_mode=1".
class PYXAVVideoInterface : public PYXAVAbstractVideoInterface {
  KIT_CLASS(PYXAVVideoInterface, PYXAVAbstractVideoInterface);

 public:
  PYXAVService& service() const { return *service_; }

 private:
  bool handleStart() override;
  void register_itself() override;
  void show_test_pattern(u32 mode);
};

class PYXAVSimpleVideoInterface final : public PYXAVVideoInterface {
  KIT_CLASS(PYXAVSimpleVideoInterface, PYXAVVideoInterface);
};
