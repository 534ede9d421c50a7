// Converts links to dictionaries for the host.
#pragma once
#include <functional>

#include "common/io_status.h"
#include "display/av/link/info_frame.h"
#include "display/av/link/link_record.h"
#include "kit/objects/collections.h"

namespace PYXAV {
Ref<ZLKDictionary> linkDictionary(const LinkRecord& record);
Ref<ZLKDictionary> audioLinkDictionary(const AudioLinkData& link);
Ref<ZLKDictionary> videoLinkDictionary(const VideoLinkData& link);
Ref<ZLKDictionary> axisDictionary(const TimingRecord& timing, u32 axis);
// Returns the existing info frames by name.
Ref<ZLKDictionary> info_frames_dictionary(const std::function<IoStatus(InfoFrame& frame)>& get);
}  // namespace PYXAV
