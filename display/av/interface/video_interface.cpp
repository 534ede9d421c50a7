#include "display/av/interface/video_interface.h"

#include <cstring>

#include "common/durations.h"
#include "display/av/base/messages.h"
#include "display/av/service/service.h"
#include "kit/log.h"
#include "kit/work/time.h"

bool PYXAVAbstractVideoInterface::init(Ref<ZLKDictionary> properties) {
  log_.read(AVClass::video_interface);
  const auto array = [&](const char* key) -> Ref<ZLKArray> {
    const auto elements = properties ? _ZLKDynamicCast<ZLKArray>(properties->getObject(key)) : nullptr;
    return elements && elements->getCount() ? elements : nullptr;
  };
  colours_ = array("ColorElements");
  timings_ = array("TimingElements");
  attributes_ =
      properties ? _ZLKDynamicCast<ZLKDictionary>(properties->getObject("DisplayAttributes")) : nullptr;
  if (!SharedLinkService::init(std::move(properties))) return false;
  if (!colours_) AV_LOG(kAvError, "init", "no color elements or count is 0");
  if (!timings_) AV_LOG(kAvError, "init", "no timing elements or count is 0");
  if (!attributes_) AV_LOG(kAvError, "init", "no video attributes");
  return colours_ && timings_ && attributes_;
}

// Copies the settings of the links that are already active.
void PYXAVAbstractVideoInterface::initLinkData() {
  zlk_log(kLogInfo, "%s (%p)", class_name(), static_cast<void*>(this));
  log_.read(AVClass::video_interface);
  for (u32 direction = 0; direction < kAvDirectionCount; ++direction) {
    VideoLinkData link{};
    if (getLinkData(link, direction) == IoStatus::ok) links_.load(direction, link, pyx_time_now_us());
  }
  setPropertyByName("name", ZLKString::withCStringNoCopy("pyxav-interface"));
}

IoStatus PYXAVAbstractVideoInterface::getLinkData(VideoLinkData& link, u32 direction) {
  LinkRecord record{.video = {}};
  const IoStatus status = service_->getLinkData(kAvVideo, record, direction);
  if (status == IoStatus::ok) link = record.video;
  return status;
}

// --- Selection of timings and colour modes ---------------------------------------------------------------------------

namespace {
template <typename Element, typename Fits>
const Element* find(const ZLKArray& elements, Fits fits) {
  const Element* found = nullptr;
  elements.iterateObjects([&](ZLKObject& object) {
    const auto* const element = _ZLKDynamicCast<Element>(&object);
    if (element && fits(*element)) found = element;
    return found != nullptr;
  });
  return found;
}
template <typename Element>
const Element* find_by_id(const ZLKArray& elements, u64 id) {
  return id ? find<Element>(elements, [id](const Element& element) { return element.id() == id; }) : nullptr;
}
template <typename Record>
bool are_equal(const Record& a, const Record& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}
}  // namespace

// Logs the selected timing or colour mode and, if the link converts it, the one that the display receives (the
// downstream element).
template <typename Element>
void PYXAVAbstractVideoInterface::log_selection(const char* function, const Element* element,
                                                u32 direction) const {
  if (!element) return;
  const auto id = [](const Element& its) { return static_cast<unsigned long long>(its.id()); };
  AV_DETAIL(kAvLinks, function, "element=%p source=%d (%s) ID=%llu", static_cast<const void*>(element),
            direction, PYXAV::direction_name(direction), id(*element));
  if (!element->hasDownstream() || (direction != kAvUpstream && direction != kAvAllDirections)) return;
  const Element& last = element->downstreamOrSelf();
  AV_DETAIL(kAvLinks, function, "downstreamID=%llu", id(last));
  log_selection(function, &last, kAvDownstream);
}

IoStatus PYXAVAbstractVideoInterface::setTimingElement(const PYXAVVideoTimingElement* element,
                                                       u32 direction) {
  log_selection("setTimingElement", element, direction);
  return links_.setTimingElement(element, direction);
}
IoStatus PYXAVAbstractVideoInterface::setColorElement(const PYXAVVideoColorElement* element, u32 direction) {
  log_selection("setColorElement", element, direction);
  return links_.setColorElement(element, direction);
}
IoStatus PYXAVAbstractVideoInterface::setTimingElement(u64 id, u32 direction) {
  const auto* const element = find_by_id<PYXAVVideoTimingElement>(*timings_, id);
  AV_DETAIL(kAvLinks, "setTimingElement", "elementID=%lld matching=%p", static_cast<long long>(id),
            static_cast<const void*>(element));
  return setTimingElement(element, direction);
}
IoStatus PYXAVAbstractVideoInterface::setColorElement(u64 id, u32 direction) {
  const auto* const element = find_by_id<PYXAVVideoColorElement>(*colours_, id);
  AV_DETAIL(kAvLinks, "setColorElement", "elementID=%lld matching=%p", static_cast<long long>(id),
            static_cast<const void*>(element));
  return setColorElement(element, direction);
}

const PYXAVVideoTimingElement* PYXAVAbstractVideoInterface::getMatchingTimingElement() const {
  const TimingRecord& timing = links_.record(kAvUpstream).video.timing;
  const auto* const element = find<PYXAVVideoTimingElement>(
      *timings_, [&](const PYXAVVideoTimingElement& its) { return are_equal(its.timingData(), timing); });
  AV_DETAIL(kAvLinks, "getMatchingTimingElement", "matching=%p", static_cast<const void*>(element));
  return element;
}
const PYXAVVideoColorElement* PYXAVAbstractVideoInterface::getMatchingColorElement() const {
  const ColourRecord &first = links_.record(kAvUpstream).video.colour,
                     &last = links_.record(kAvDownstream).video.colour;
  const auto* const element = find<PYXAVVideoColorElement>(*colours_, [&](const PYXAVVideoColorElement& its) {
    return are_equal(its.colorData(), first) &&
           (!its.hasDownstream() || are_equal(its.downstreamOrSelf().colorData(), last));
  });
  AV_DETAIL(kAvLinks, "getMatchingColorElement", "matching=%p", static_cast<const void*>(element));
  return element;
}
u64 PYXAVAbstractVideoInterface::getMatchingTimingElementID() const {
  const auto* const element = getMatchingTimingElement();
  return element ? element->id() : 0;
}
u64 PYXAVAbstractVideoInterface::getMatchingColorElementID() const {
  const auto* const element = getMatchingColorElement();
  return element ? element->id() : 0;
}

// --- Steps of the link -----------------------------------------------------------------------------------------------

IoStatus PYXAVAbstractVideoInterface::runLinkCommand(u32 command, u32 direction) {
  if (direction < kAvDirectionCount) return runLinkCommandInternal(command, direction);
  IoStatus status = IoStatus::bad_argument;
  if (direction != kAvAllDirections) return status;
  for (u32 d = kAvDirectionCount; d-- > 0;) {
    if (!links_.specified_fields(d)) continue;
    status = runLinkCommandInternal(command, d);
    if (status != IoStatus::ok) break;
  }
  return status;
}

IoStatus PYXAVAbstractVideoInterface::runLinkCommandInternal(u32 command, u32 direction) {
  const u64 start = pyx_time_now_us();
  const auto run = [&] {
    if (!isOpen()) return IoStatus{0xE000'02CD};
    if (direction >= kAvDirectionCount || !supportsDirection(direction)) return IoStatus::bad_argument;
    LinkRecord& record = links_.record(direction);
    if (command == kAvPrepareLink) {
      const u8 filled = links_.copy_unset_fields_from_upstream(direction);
      if (filled & LinkDataPerDirection::kTiming)
        AV_DETAIL(kAvLinks, "prepareLink", "%s timing data unspecified, using upstream values",
                  PYXAV::direction_name(direction));
      if (filled & LinkDataPerDirection::kColour)
        AV_DETAIL(kAvLinks, "prepareLink", "%s color data unspecified, using upstream values",
                  PYXAV::direction_name(direction));
      record.time = start;
      record.kind = kAvVideo;
      set_tile_number(record.video);
    }
    return run_link_hook(command, record, direction);
  };
  const IoStatus status = run();
  if (command == kAvStartLink || command == kAvStopLink) send_to_all(kClients, kAvLinkSwitched, kAvVideo);
  const u64 now = pyx_time_now_us(),
            prepared = direction < kAvDirectionCount ? links_.record(direction).time : now;
  AV_DETAIL(kAvLinks, "runLinkCommand",
            "command=%s source=%s ret=0x%08x time=%llu ms, since prepareLink()=%llu ms",
            PYXAV::link_command_name(command), PYXAV::direction_name(direction), static_cast<u32>(status),
            static_cast<unsigned long long>((now - start) / kMillisecond),
            static_cast<unsigned long long>((now - prepared) / kMillisecond));
  return status;
}

// If a display consists of several tiles, writes the number of the tile to the link identifier.
void PYXAVAbstractVideoInterface::set_tile_number(VideoLinkData& link) const {
  const SinkTopology* const tiles = getTileRecord();
  const SinkTopology::AxisValues* const location = getTileLocation();
  if (!tiles || !location) return;
  const u32 number = location->across + tiles->tiles.across * location->down;
  link.id = (link.id & ~VideoLinkData::kLinkId) | (number & VideoLinkData::kLinkId);
}

namespace {
u32 sixteenths_to_thousandths(u32 sixteenths) {
  return (sixteenths & 15) * 1000 >> 4;
}  // returns thousandths
}  // namespace

IoStatus PYXAVAbstractVideoInterface::prepareLinkWithData(VideoLinkData& link, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  VideoLinkData& own = links_.record(direction).video;
  own = link;
  const IoStatus status = runLinkCommandInternal(kAvPrepareLink, direction);
  if (status != IoStatus::ok) return status;
  constexpr u8 kFlag = VideoLinkData::kCompressed;
  link.id = (link.id & ~VideoLinkData::kLinkId) | (own.id & VideoLinkData::kLinkId);
  AV_LOG(kAvInfo, "prepareLink", "Video attr dsc enable in link data from %d to %d", link.flags & kFlag,
         own.flags & kFlag);
  AV_LOG(kAvInfo, "prepareLink", "Video attr dsc bpp in link data from %u.%03u to %u.%03u",
         link.bits_per_pixel >> 4, sixteenths_to_thousandths(link.bits_per_pixel), own.bits_per_pixel >> 4,
         sixteenths_to_thousandths(own.bits_per_pixel));
  link.flags = static_cast<u8>((link.flags & ~kFlag) | (own.flags & kFlag));
  link.bits_per_pixel = own.bits_per_pixel;
  return IoStatus::ok;
}

// Starts the link with the data that was prepared. For compressed links, the active width, the front porch and the
// compression parameters may have changed since the preparation.
IoStatus PYXAVAbstractVideoInterface::startLinkWithData(const VideoLinkData& link, u32 direction) {
  constexpr u64 kOfCompressed = field_bit(kCompressionSettingsField) | field_bit(kHorizontalActiveField) |
                                field_bit(kHorizontalFrontPorchField);
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  VideoLinkData& own = links_.record(direction).video;
  const u64 changes = PYXAV::compareVideoLinkData(link, own);
  const u64 allowed = link.flags & VideoLinkData::kCompressed ? kOfCompressed : 0;
  AV_LOG(kAvInfo, "startLink", "Video attr changes 0x%08llx mutable 0x%08llx",
         static_cast<unsigned long long>(changes), static_cast<unsigned long long>(allowed));
  if (changes & ~allowed) return IoStatus::bad_argument;
  TimingAxis& across = own.timing.axes[0];
  const TimingAxis& requested = link.timing.axes[0];
  if (changes & field_bit(kHorizontalActiveField))
    AV_LOG(kAvInfo, "startLink", "Video attr hActive in _linkData[%u] from %u to %u", direction,
           across.active, requested.active);
  if (changes & field_bit(kHorizontalFrontPorchField))
    AV_LOG(kAvInfo, "startLink", "Video attr hFrontPorch in _linkData[%u] from %u to %u", direction,
           across.front_porch, requested.front_porch);
  if (changes & field_bit(kCompressionSettingsField))
    AV_LOG(kAvInfo, "startLink", "Video attr dsc pps in linkData[%u] from 0x%02x to 0x%02x", direction,
           own.compression[0], link.compression[0]);
  across.active = requested.active;
  across.front_porch = requested.front_porch;
  own.compression = link.compression;
  return runLinkCommandInternal(kAvStartLink, direction);
}

IoStatus PYXAVAbstractVideoInterface::run_link_command_with_data(u32 command, const VideoLinkData& link,
                                                                 u32 direction) {
  const bool must_be_equal = command == kAvDidStartLink || command == kAvUpdateLink;
  if (direction >= kAvDirectionCount ||
      (must_be_equal && PYXAV::compareVideoLinkData(link, links_.record(direction).video)))
    return IoStatus::bad_argument;
  return runLinkCommandInternal(command, direction);
}
