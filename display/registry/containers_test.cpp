#include "display/registry/containers.h"

#include <gtest/gtest.h>

namespace {
template <typename Kind>
Ref<OSArray> array_of(std::initializer_list<Ref<Kind>> objects) {
  const auto array = make<OSArray>();
  for (const auto& object : objects) array->append(object);
  return array;
}

TEST(Containers, AreEncodedInTheCompactForm) {
  const auto dictionary = make<OSDictionary>();
  dictionary->setObject("k", OSNumber::withNumber(0x1FF, 8));
  const struct {
    const char* name;
    Ref<OSObject> object;
    std::vector<u8> bytes;
  } cases[] = {
      {"text", OSString::withCString("ab"), {'s', 3, 0, 0, 0, 'a', 'b', 0}},
      {"number", OSNumber::withNumber(1, 64), {'n', 1, 0, 0, 0, 0, 0, 0, 0}},
      {"array",
       array_of<OSObject>({make<OSBoolean>(true), make<OSDictionary>()}),
       {'a', 2, 0, 0, 0, 'b', 1, 'd', 0, 0, 0, 0}},
      {"dictionary", dictionary, {'d', 1, 0, 0, 0, 's', 2, 0, 0, 0, 'k', 0, 'n', 0xFF, 0, 0, 0, 0, 0, 0, 0}},
  };
  for (const auto& [name, object, bytes] : cases) {
    SCOPED_TRACE(name);
    std::vector<u8> buffer(bytes.size());
    EXPECT_EQ(OSEncodeObject(buffer, object.get()), bytes.size());
    EXPECT_EQ(buffer, bytes);
    for (std::size_t room = 0; room < bytes.size(); ++room)
      EXPECT_EQ(OSEncodeObject(std::span(buffer).first(room), object.get()), 0u);
  }
  EXPECT_EQ(OSEncodeObject({}, nullptr), 0u);
  std::vector<u8> buffer(100);
  EXPECT_EQ(OSEncodeObject(buffer, array_of<OSObject>({nullptr}).get()), 0u);
}
}  // namespace
