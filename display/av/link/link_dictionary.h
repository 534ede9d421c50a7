// Links as the host reads them.
#pragma once
#include "display/av/link/link_record.h"
#include "kit/objects/collections.h"

namespace PYXAV {
Ref<ZLKDictionary> linkDictionary(const LinkRecord& record);
Ref<ZLKDictionary> audioLinkDictionary(const AudioLinkData& link);
Ref<ZLKDictionary> videoLinkDictionary(const VideoLinkData& link);
Ref<ZLKDictionary> axisDictionary(const TimingRecord& timing, u32 axis);
}  // namespace PYXAV
