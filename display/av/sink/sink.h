// A display's abilities, from what it tells about itself to the lists that a host chooses from:
//
//   enumerateElements  reads its description and takes down every ability as an element
//   visitElements      sorts them by kind
//   processElements    ranks the timings by how much they are like the preferred one
//   validateElements   leaves the combinations that the link can carry
//   copyFilteredVideoTimingElements  leaves one of those that are as good as equal, and puts all together
//
// Everything here belongs to the service's gate.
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

  // An element's identifier is its place among all. Equal ones are taken down once.
  void addElement(const Ref<PYXAVElement>& element);
  void addElements(const ZLKArray& elements);
  bool containsElement(const PYXAVElement& element) const;
  void clearElements();  // all lists but that of all elements
  void resetElements();  // everything, also what is known about the display
  void resetSinkData();

  // What any display at such a link can take, if its own description is missing; otherwise only assumed.
  void enumerateBasicColorElements(u32 link_type, bool is_virtual);
  void enumerateBasicTimingElements(u32 link_type, bool is_virtual);
  void enumerateBasicAudioElements(u32 link_type, bool is_virtual);

  bool isInfoFrameSupported(u64 kind) const;                                  // info_frame_kind
  bool isDSCSupportedForColor(u32 encoding, u32 depth, u32 direction) const;  // the depth by its place
  bool validateColorFormatConversion(const ColourRecord& from, const ColourRecord& to) const;

  SinkPort& port;
  SinkData data;
  SinkTopology topology;
  SinkAttributes attributes;
  CompressionCapabilities compression{};
  Ref<ZLKArray> hdr_static_metadata_types = ZLKArray::create();
  Ref<ZLKData> edid;              // as it was read; null: it could not be
  bool assumes_no_audio = false;  // that a display does not speak of

  List<PYXAVElement> all, combined;
  List<PYXAVVideoTimingElement> timings;
  List<PYXAVVideoColorElement> colours;
  List<PYXAVAudioElement> sounds;
  List<PYXAVAudioChannelLayoutElement> channel_layouts;
  List<PYXAVVSDBElement> vendor_blocks;
  Ref<PYXAVElementArray> preferred_timings = make<PYXAVElementArray>();

  AVLogSettings log;

 private:
  struct Fit {
    bool is_safe = true;  // the display's own limits leave room for it
    bool is_compressed = false;
  };

  void add_downstream_timing(PYXAVVideoTimingElement& timing);
  void add_converted_colours(const PYXAVVideoColorElement& colour);
  void enumerate_colours();
  void enumerateColorElements(u32 standard, const ColourAbilities& abilities);
  void enumerate_dolby_vision();
  void enumerate_channel_layouts();
  void add_colour(const ColourRecord& record, u32 standard, const PYXAVVideoColorElement::More& more);

  void choose_preferred_timing();
  void rank(PYXAVVideoTimingElement& timing);
  void process_sounds();
  void choose_channel_layouts(PYXAVAudioElement& sound);

  void validateTimingElements();
  void validateAudioElements();
  bool validateVideoMode(const PYXAVVideoTimingElement& timing, const PYXAVVideoColorElement& colour,
                         Fit* fit, u32 direction);
  bool can_combine(const PYXAVVideoTimingElement& timing, const PYXAVVideoColorElement& colour, Fit& fit);
  bool allColorModesValid(const PYXAVVideoTimingElement& timing, const ZLKArray& colours);
  void limit_dolby_vision(PYXAVVideoTimingElement& timing);
  bool fits_display(const VideoLinkData& link) const;

  void filter_timings();
};

// Lines of the log about a sink, as AV_LOG and AV_DETAIL.
#define SINK_LOG(sink, level, function, ...)                                                            \
  ((sink).log.tells(level) ? __PYXAVLogMessage((sink).port.object(), function, nullptr, 0, __VA_ARGS__) \
                           : void())
#define SINK_DETAIL(sink, subject, function, ...)                                                           \
  ((sink).log.details(subject) ? __PYXAVLogMessage((sink).port.object(), function, nullptr, 0, __VA_ARGS__) \
                               : void())
