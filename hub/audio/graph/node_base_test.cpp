#include "hub/audio/graph/node_base.h"

#include <gtest/gtest.h>

#include <string>

#include "hub/framework/profile/profiler.h"

IoStatus HMX_failure(IoStatus status, const char*, u32) { return status; }
void HMX_log_line(u32, const char*, u32, const char*, ...) {}
Profiler* HMX_profiler_get(u32) { return nullptr; }
void HMX_profile_event11(Profiler*, u32, u32, u32, u32, u32, u32) {}
void schedule_audio_node_retry() {}

namespace {
std::string heard;

struct Listening final : AudioNodeBase {
  void propertyChangeNotification(u32 node, u32 property, Bytes data) override {
    heard += std::string(FourCharacterText(record->identifier).text) + " hears " +
             FourCharacterText(node).text + std::to_string(property) + "=" +
             std::to_string(Reader(data).read<u32>()) + "; ";
  }
};
struct Told final : AudioNodeBase {
  std::span<Listener> listeners() override { return listeners_; }
  std::array<Listener, 2> listeners_{};
};
constinit Listening amplifier, processor, settings;
constinit Told waveforms;
}  // namespace
AUDIO_NODE(l92a, amplifier);
AUDIO_NODE(krov, processor);
AUDIO_NODE(edtc, settings);
AUDIO_NODE(lpem, waveforms);

namespace {
TEST(AudioNodeBase, PropertyChangesNotifyListenersInRegistrationOrder) {
  AudioNodeBase::link_nodes_to_table();
  for (const AudioNodeBase* const node : {&processor, &amplifier, &processor})
    EXPECT_EQ(node->registerPropertyChangeNotificationFrom('lpeM', 500), IoStatus::ok);
  EXPECT_EQ(settings.registerPropertyChangeNotificationFrom('lpeM', 500), IoStatus::error) << "no room";
  EXPECT_EQ(settings.registerPropertyChangeNotificationFrom('none', 500), IoStatus::bad_argument);
  EXPECT_EQ(settings.registerPropertyChangeNotificationFrom('l92a', 500), IoStatus::error);

  EXPECT_EQ(waveforms.setProperty32(501, 1), IoStatus::ok);
  EXPECT_EQ(waveforms.setProperty(500, bytes_of(u64{2})), IoStatus::bad_argument);
  EXPECT_EQ(heard, "");
  EXPECT_EQ(waveforms.setProperty32(500, 3), IoStatus::ok);
  EXPECT_EQ(heard, "krov hears lpeM500=3; l92a hears lpeM500=3; ");
  u32 value = 0;
  EXPECT_EQ(waveforms.getProperty32(500, value), IoStatus::ok);
  EXPECT_EQ(value, 3u);
}
}  // namespace
