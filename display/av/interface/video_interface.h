// Controls the video link to a display: selects its timing and colour mode, and prepares, starts and stops it. The link
// consists of up to three sections, one for each PYXAVDirection. They are controlled one by one, or all together,
// beginning at the display.
#pragma once
#include "display/av/interface/interface.h"
#include "display/av/interface/link_data.h"
#include "display/av/service/service.h"

// The settings of the links are kept in `links_`, and the inline getters for timing and colour
// read them there without asking the service. Hardware features are forwarded to `service_`, which
// is dereferenced without a check, so call those methods only while a service is attached. The
// steps of a link exist in two forms: one takes just a direction, the other also takes link data
// from the caller.
class PYXAVAbstractVideoInterface : public PYXAVInterface {
  KIT_CLASS(PYXAVAbstractVideoInterface, PYXAVInterface);

 public:
  bool init(Ref<ZLKDictionary> properties) override;
  // Must stay the same kind that `isLinkEnabled` and `supportsDirection` pass on below, or the
  // object would be asked about another kind of link than it reports.
  u32 kind() const override { return kAvVideo; }

  // Select a timing or a colour mode of the display, directly or by its identifier.
  IoStatus setTimingElement(const PYXAVVideoTimingElement* element, u32 direction);
  IoStatus setColorElement(const PYXAVVideoColorElement* element, u32 direction);
  // A literal 0 as the first argument doesn't compile, as it converts equally well to this
  // identifier and to the pointer of the overload above. Pass a typed variable instead.
  IoStatus setTimingElement(u64 id, u32 direction);
  IoStatus setColorElement(u64 id, u32 direction);
  // Return the display's element that describes the current timing or colour mode of the upstream link, or the
  // element's identifier. Null or 0: there is no such element.
  const PYXAVVideoTimingElement* getMatchingTimingElement() const;
  const PYXAVVideoColorElement* getMatchingColorElement() const;
  u64 getMatchingTimingElementID() const;
  u64 getMatchingColorElementID() const;

  IoStatus setLinkMode(u8 mode, u32 direction);
  IoStatus setTestMode(u32 mode, u32 direction);
  IoStatus setRequiresDSC(bool on, u32 direction);
  // The size is in sixteenths of a bit, so 8 bits per pixel is passed as 128 and 10.5 as 168.
  IoStatus setDSCBitsPerPixel(u16 sixteenths, u32 direction);
  // The array type fixes the block at 128 bytes, the size of a DSC picture parameter set, so a
  // block of another length is rejected by the compiler.
  IoStatus setDSCParameters(const std::array<u8, 128>& parameters, u32 direction);
  IoStatus setRequiresVariableRefreshRate(bool on, u32 direction);
  void setScanInformation(u32 code, u32 direction);
  u8 getLinkMode(u32 direction) const;
  bool requiresDSC(u32 direction) const;
  u16 dscBitsPerPixel(u32 direction) const;
  // Returns the block by value, so the result doesn't follow later changes of the settings.
  std::array<u8, 128> dscParameters(u32 direction) const;

  using TimingAxisField = LinkDataPerDirection::TimingAxisField;
  using ColourField = LinkDataPerDirection::ColourField;
  // Set single fields. Axis 0 is horizontal. Dependent fields are recalculated.
  void setTotal(u32 axis, u32 value, u32 direction) { set(TimingAxisField::total, axis, value, direction); }
  void setActive(u32 axis, u32 value, u32 direction) { set(TimingAxisField::active, axis, value, direction); }
  void setBackPorch(u32 axis, u32 value, u32 direction) {
    set(TimingAxisField::back_porch, axis, value, direction);
  }
  void setFrontPorch(u32 axis, u32 value, u32 direction) {
    set(TimingAxisField::front_porch, axis, value, direction);
  }
  void setSyncWidth(u32 axis, u32 value, u32 direction) {
    set(TimingAxisField::sync_width, axis, value, direction);
  }
  void setSyncRate(u32 axis, u32 value, u32 direction) { set(TimingAxisField::rate, axis, value, direction); }
  void setSyncPolarity(u32 axis, u32 value, u32 direction) {
    set(TimingAxisField::polarity, axis, value, direction);
  }
  void setPixelRepetition(u32 axis, u32 value, u32 direction) {
    set(TimingAxisField::pixel_repetition, axis, value, direction);
  }
  // Interlacing is one flag of the whole timing, so it takes no axis, and the value goes to
  // `links_` directly instead of through `set`.
  void setInterlaced(bool is_interlaced, u32 direction) { links_.set_interlaced(is_interlaced, direction); }
  void setColorDepth(u32 value, u32 direction) { set(ColourField::depth, value, direction); }
  void setColorEncoding(u32 value, u32 direction) { set(ColourField::encoding, value, direction); }
  void setColorDynamicRange(u32 value, u32 direction) { set(ColourField::range, value, direction); }
  void setColorimetry(u32 value, u32 direction) { set(ColourField::colorimetry, value, direction); }

  u32 total(u32 axis, u32 direction) const { return links_.get(TimingAxisField::total, axis, direction); }
  u32 active(u32 axis, u32 direction) const { return links_.get(TimingAxisField::active, axis, direction); }
  u32 backPorch(u32 axis, u32 direction) const {
    return links_.get(TimingAxisField::back_porch, axis, direction);
  }
  u32 frontPorch(u32 axis, u32 direction) const {
    return links_.get(TimingAxisField::front_porch, axis, direction);
  }
  u32 syncWidth(u32 axis, u32 direction) const {
    return links_.get(TimingAxisField::sync_width, axis, direction);
  }
  u32 syncRate(u32 axis, u32 direction) const { return links_.get(TimingAxisField::rate, axis, direction); }
  u32 syncPolarity(u32 axis, u32 direction) const {
    return links_.get(TimingAxisField::polarity, axis, direction);
  }
  u32 pixelRepetition(u32 axis, u32 direction) const {
    return links_.get(TimingAxisField::pixel_repetition, axis, direction);
  }
  bool isInterlaced(u32 direction) const;
  u32 colorDepth(u32 direction) const { return links_.get(ColourField::depth, direction); }
  u32 colorEncoding(u32 direction) const { return links_.get(ColourField::encoding, direction); }
  u32 colorDynamicRange(u32 direction) const { return links_.get(ColourField::range, direction); }
  u32 colorimetry(u32 direction) const { return links_.get(ColourField::colorimetry, direction); }

  // These seven wrappers differ only in the command that they pass on. Each has a counterpart with
  // link data below, so a new step needs both forms.
  IoStatus prepareLink(u32 direction) { return runLinkCommand(kAvPrepareLink, direction); }
  IoStatus startLink(u32 direction) { return runLinkCommand(kAvStartLink, direction); }
  IoStatus didStartLink(u32 direction) { return runLinkCommand(kAvDidStartLink, direction); }
  IoStatus updateLink(u32 direction) { return runLinkCommand(kAvUpdateLink, direction); }
  IoStatus willStopLink(u32 direction) { return runLinkCommand(kAvWillStopLink, direction); }
  IoStatus stopLink(u32 direction) { return runLinkCommand(kAvStopLink, direction); }
  IoStatus completeLink(u32 direction) { return runLinkCommand(kAvCompleteLink, direction); }

  // Run the steps of the link with complete link data from the caller. `startLinkWithData` needs the same data as
  // `prepareLinkWithData`. For compressed links, some fields may differ.
  IoStatus prepareLinkWithData(VideoLinkData& link, u32 direction);
  // The data is const here, but `prepareLinkWithData` takes a reference that it may write to. Pass
  // on the same object after preparing, not a copy made before, as that copy might no longer
  // match.
  IoStatus startLinkWithData(const VideoLinkData& link, u32 direction);
  // From this step on, the variants share one private method and differ only in the command.
  // Preparing and starting have methods of their own instead.
  IoStatus didStartLinkWithData(const VideoLinkData& link, u32 direction) {
    return run_link_command_with_data(kAvDidStartLink, link, direction);
  }
  IoStatus updateLinkWithData(const VideoLinkData& link, u32 direction) {
    return run_link_command_with_data(kAvUpdateLink, link, direction);
  }
  IoStatus willStopLinkWithData(const VideoLinkData& link, u32 direction) {
    return run_link_command_with_data(kAvWillStopLink, link, direction);
  }
  IoStatus stopLinkWithData(const VideoLinkData& link, u32 direction) {
    return run_link_command_with_data(kAvStopLink, link, direction);
  }
  IoStatus completeLinkWithData(const VideoLinkData& link, u32 direction) {
    return run_link_command_with_data(kAvCompleteLink, link, direction);
  }

  // The result is written to `link`, so look at the returned status before using it.
  IoStatus getLinkData(VideoLinkData& link, u32 direction);
  // The qualified name is needed: this method hides the one of the base class, and a plain call
  // with two arguments would not compile.
  bool isLinkEnabled(u32 direction) const { return PYXAVInterface::isLinkEnabled(kAvVideo, direction); }
  bool supportsDirection(u32 direction) const { return service_->supportsSource(kAvVideo, direction); }
  IoStatus setScreenVirtualTemperature(u32 value) { return service_->setScreenVirtualTemperature(value); }
  // The parameter is already a reference of its own, so it is moved on to the service instead of
  // being copied once more.
  IoStatus setHDRStaticMetadata(Ref<ZLKObject> metadata) {
    return service_->setHDRStaticMetadata(std::move(metadata));
  }
  s32 getLinkQuality() { return service_->getLinkQuality(); }
  CompressionCapabilities getDSCCapabilities(bool default_only) const {
    return service_->getDSCCapabilities(default_only);
  }
  // Returns null if the picture is not tiled.
  const SinkTopology* getTileRecord() const { return service_->getTileRecord(); }
  // The result points into the record from `getTileRecord` and is valid only as long as that
  // record. The record is fetched once, so that the test for null and the access use the same
  // pointer.
  const SinkTopology::AxisValues* getTileLocation() const {
    const SinkTopology* const tiles = getTileRecord();
    return tiles ? &tiles->location : nullptr;
  }

  // Returns the array held here, not a copy of it. `setTimingElements` replaces that array and may
  // thereby destroy it, so don't keep the result across such a call.
  const ZLKArray& copyTimingElements() const { return *timings_; }
  const ZLKArray& copyColorElements() const { return *colours_; }
  // Unlike the two arrays above, this isn't dereferenced, so a caller can receive an empty
  // reference. Copy the `Ref` to keep the dictionary alive independently of this object.
  const Ref<ZLKDictionary>& copyDisplayAttributes() const { return attributes_; }
  // Replaces the whole list and merges nothing. `links_` stays as it is, so the current timing may
  // afterwards have no matching element in the list.
  void setTimingElements(const ZLKArray& elements) { timings_ = ZLKArray::withArray(elements); }
  void setColorElements(const ZLKArray& elements) { colours_ = ZLKArray::withArray(elements); }

 protected:
  void initLinkData();  // stores the settings of the links that are already active

 private:
  // A template because timing and colour elements are different types.
  template <typename Element>
  void log_selection(const char* function, const Element* element, u32 direction) const;

  IoStatus runLinkCommand(u32 command, u32 direction);
  IoStatus runLinkCommandInternal(u32 command, u32 direction);
  IoStatus run_link_command_with_data(u32 command, const VideoLinkData& link, u32 direction);
  // Const because only the passed record changes, not this object.
  void set_tile_number(VideoLinkData& link) const;
  // The type of `field` selects the overload, so a timing field can't be set without an axis, nor
  // a colour field with one.
  void set(TimingAxisField field, u32 axis, u32 value, u32 direction);
  void set(ColourField field, u32 value, u32 direction);

  LinkDataPerDirection links_;
  // Both must be set before `copyTimingElements` or `copyColorElements` is called, as those
  // dereference them.
  Ref<ZLKArray> timings_, colours_;
  Ref<ZLKDictionary> attributes_;
};

// The video interface of displays that are driven in two halves.
class PYXAVSliceVideoInterface final : public PYXAVAbstractVideoInterface {
  KIT_CLASS(PYXAVSliceVideoInterface, PYXAVAbstractVideoInterface);

 private:
  // Takes over the settings of links that already run, so that the getters describe them from the
  // start. It has no way to fail.
  bool handleStart() override {
    initLinkData();
    return true;
  }
  // Tells the service through the last argument whether the picture is split: `kSplit` if the
  // timing has the flag for halves, otherwise 0. `&` binds more tightly than `?:`, so the flag is
  // tested first.
  IoStatus startLinkHook(LinkRecord& link, u32 direction) override {
    constexpr u32 kSplit = 0x4'0000;
    return service_->startLink(&link, direction,
                               link.video.timing.flags & TimingRecord::kSplitIntoHalves ? kSplit : 0);
  }
  // A running link can't be changed through this hook; the caller gets this status and nothing is
  // sent to the service.
  IoStatus updateLinkHook(LinkRecord&, u32) override { return IoStatus::unsupported; }
};

// The video interface that the host uses. It can also show a test pattern: "pyxav_bist_mode=1".
class PYXAVVideoInterface : public PYXAVAbstractVideoInterface {
  KIT_CLASS(PYXAVVideoInterface, PYXAVAbstractVideoInterface);

 public:
  // Features that only built-in panels support
  bool supportsPSR() const { return service_->supportsPSR(); }
  // Doesn't consult `supportsPSR`, so the caller has to ask that first.
  IoStatus enterPSR() { return service_->enterPSR(); }
  IoStatus exitPSR() { return service_->exitPSR(); }
  IoStatus setHIFAEnabled(bool enable) { return service_->setHIFAEnabled(enable); }
  IoStatus setVSHValue(u32 value) { return service_->setVSHValue(value); }
  // No size goes with the pointer, so the block must have the size and layout that the service
  // expects. The compiler can't check this.
  IoStatus sramUpdate(const void* window) { return service_->sramUpdate(window); }
  IoStatus enableBrightnessControl(bool enable) { return service_->enableBrightnessControl(enable); }
  IoStatus setBrightnessLevel(u32 level) { return service_->setBrightnessLevel(level); }
  IoStatus enableSWMPR(bool enable) { return service_->enableSWMPR(enable); }

  void message(u32 type, u64 argument, ZLKService& sender) override;

 private:
  // Private here, yet still reached by virtual calls through the base class.
  bool handleStart() override;
  void register_itself() override;
  void show_test_pattern(u32 mode);
};

// Adds no behaviour to its base class and only provides a distinct type, which can't be derived
// from.
class PYXAVSimpleVideoInterface final : public PYXAVVideoInterface {
  KIT_CLASS(PYXAVSimpleVideoInterface, PYXAVVideoInterface);
};
