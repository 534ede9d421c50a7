// Determines the abilities of a display, from its own description to the lists that the host selects from:
//
//   enumerateElements                reads the description and adds an element for each ability
//   visitElements                    sorts the elements by kind
//   processElements                  ranks the timings by their similarity to the preferred one
//   validateElements                 keeps the combinations that the link supports
//   copyFilteredVideoTimingElements  removes redundant timings and combines the lists
//
// Everything is protected by the gate of the service.
#pragma once
#include <vector>

#include "display/av/base/log.h"
#include "display/av/elements/audio.h"
#include "display/av/elements/channel_layout.h"
#include "display/av/elements/element_array.h"
#include "display/av/elements/vendor_block.h"
#include "display/av/sink/attributes.h"

class PYXAVSink {
 public:
  template <typename Element>
  using List = std::vector<Ref<Element>>;

  explicit PYXAVSink(SinkPort& port) : port(port), attributes(port) {}

  void enumerateElements();
  void visitElements();
  void processElements();
  void validateElements();
  void copyFilteredVideoTimingElements();
  static List<PYXAVVideoColorElement> copyFilteredVideoColorElements(
      const List<PYXAVVideoColorElement>& elements);
  Ref<ZLKArray> copyCombinedElements() const;

  // The identifier of an element is its position in the list of all elements. Equal elements are added only once.
  void addElement(const Ref<PYXAVElement>& element);
  void addElements(const ZLKArray& elements);
  bool containsElement(const PYXAVElement& element) const;
  void clearElements();  // clears all lists except the list of all elements
  void resetElements();  // clears all lists and the data about the display
  void resetSinkData();

  // Adds what every display with this type of link supports. If `is_virtual` is true, the elements are only assumptions
  // that supplement the display's own description.
  void enumerateBasicColorElements(u32 link_type, bool is_virtual);
  void enumerateBasicTimingElements(u32 link_type, bool is_virtual);
  void enumerateBasicAudioElements(u32 link_type, bool is_virtual);

  bool isInfoFrameSupported(u64 kind) const;                                  // see `info_frame_id`
  bool isDSCSupportedForColor(u32 encoding, u32 depth, u32 direction) const;  // `depth`: see AVDepth
  bool validateColorFormatConversion(const ColourRecord& from, const ColourRecord& to) const;

  SinkPort& port;
  SinkDescription data;
  SinkTopology topology;
  SinkAttributes attributes;
  CompressionCapabilities compression{};
  Ref<ZLKArray> hdr_static_metadata_types = ZLKArray::create();
  Ref<ZLKData> edid;              // null if it could not be read
  bool assumes_no_audio = false;  // whether to assume that a display has no audio if it does not report any

  List<PYXAVElement> all, combined;
  List<PYXAVVideoTimingElement> timings;
  List<PYXAVVideoColorElement> colours;
  List<PYXAVAudioElement> audio_formats;
  List<PYXAVAudioChannelLayoutElement> channel_layouts;
  List<PYXAVVSDBElement> vendor_blocks;
  Ref<PYXAVElementArray> preferred_timings = make<PYXAVElementArray>();

  AVLogSettings log;

 private:
  struct VideoModeCheckResult {
    bool is_safe = true;  // whether the link is within the limits of the display
    bool is_compressed = false;
  };

  void add_downstream_timing(PYXAVVideoTimingElement& timing);
  void add_colours_convertible_to_420(const PYXAVVideoColorElement& colour);
  void enumerate_colours();
  void enumerateColorElements(u32 standard, const ColourCapabilities& abilities);
  void enumerate_dolby_vision();
  void enumerate_channel_layouts();
  void add_colour(const ColourRecord& record, u32 standard,
                  const PYXAVVideoColorElement::Characteristics& characteristics);

  void choose_preferred_timing();
  void rank(PYXAVVideoTimingElement& timing);
  void filter_audio_formats();
  void choose_channel_layouts(PYXAVAudioElement& audio);

  void validateTimingElements();
  void validateAudioElements();
  bool validateVideoMode(const PYXAVVideoTimingElement& timing, const PYXAVVideoColorElement& colour,
                         VideoModeCheckResult* fit, u32 direction);
  bool can_combine(const PYXAVVideoTimingElement& timing, const PYXAVVideoColorElement& colour,
                   VideoModeCheckResult& fit);
  bool allColorModesValid(const PYXAVVideoTimingElement& timing, const ZLKArray& colours);
  void limit_dolby_vision(PYXAVVideoTimingElement& timing);
  bool is_link_within_limits(const VideoLinkData& link) const;

  void filter_timings();
};

// Variants of AV_LOG and AV_DETAIL for messages about a sink
#define SINK_LOG(sink, level, function, ...)                                                                 \
  ((sink).log.is_enabled(level) ? __PYXAVLogMessage((sink).port.object(), function, nullptr, 0, __VA_ARGS__) \
                                : void())
#define SINK_DETAIL(sink, subject, function, ...)                                   \
  ((sink).log.logs_details(subject)                                                 \
       ? __PYXAVLogMessage((sink).port.object(), function, nullptr, 0, __VA_ARGS__) \
       : void())
