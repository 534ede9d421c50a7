#include "sense/touch/raw/glass/score.h"

#include <gtest/gtest.h>

#include "sense/touch/contacts/blobs.h"
#include "soc/sense/touch_glass.h"

namespace {
float score(const std::vector<soc::Finger>& fingers, double second = 1) {
  const TouchGrid grid{.rows = 8, .columns = 6};
  soc::TouchGlass glass{.rows = 8, .columns = 6, .noise = 0.01};
  TouchContacts contacts = {};
  TouchFrame frame{image_of(grid, glass.measure(fingers).data()),
                   image_of(grid, glass.measure(fingers, second).data())};
  find_blobs(grid, {.min_peak = 120}, frame.signal, contacts);
  EXPECT_GE(contacts.blob_count, 3);
  return touch_score(frame, contacts.blobs[kFirstBlob]);
}

TEST(ScoreTest, IsLowerForFingersThanForPalms) {
  constexpr float kAccepted = 0.025f, kReleased = 0.3f;
  const float finger = score({{10, 15}}), large_finger = score({{11, 14, 2}});
  EXPECT_LT(finger, kAccepted);
  EXPECT_LT(large_finger, kAccepted);
  std::vector<soc::Finger> palm;
  for (double y = 2; y < 30; y += 3)
    for (double x = 2; x < 22; x += 3) palm.push_back({x, y, 0.4});
  EXPECT_GT(score(palm), kReleased);
  EXPECT_GT(score({{10, 15}}, 0), kReleased) << "the second measurement sees nothing";
}
}  // namespace
