#include "kit/objects/serialize.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "kit/formats/xml.h"
#include "kit/objects/unserialize.h"

namespace {
using std::string_view_literals::operator""sv;

std::string_view text_of(std::span<const std::byte> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
Ref<ZLKObject> read(std::string_view bytes) { return ZLKUnserializeBinary(std::as_bytes(std::span(bytes))); }

Ref<ZLKDictionary> everything() {
  const auto inner = ZLKArray::create();
  for (ZLKNumber* const value : {ZLKTrue(), ZLKFalse()}) inner->setObject(value);
  inner->setObject(ZLKNumber::withNumber(~u64{0}));
  const auto dictionary = ZLKDictionary::create();
  dictionary->setObject("a<b", inner);
  dictionary->setObject("data", ZLKData::withBytesNoCopy(std::as_bytes(std::span("\1\2"sv))));
  dictionary->setObject("", ZLKString::withCStringNoCopy("x&y"));
  dictionary->setObject("empty", ZLKDictionary::create());
  return dictionary;
}

TEST(Serialize, WritesTheHostsFormat) {
  const auto one = ZLKDictionary::create();
  one->setObject("a", ZLKNumber::withNumber(1));
  auto empty = ZLKSerialize::binarySerializer(), pair = ZLKSerialize::binarySerializer(),
       twice = ZLKSerialize::binarySerializer(0, ZLKSerialize::kReferences);
  ASSERT_TRUE(ZLKDictionary::create()->serialize(empty));
  EXPECT_EQ(text_of(empty.bytes()), "\xD3\0\0\0\0\0\0\x81"sv);
  ASSERT_TRUE(one->serialize(pair));
  EXPECT_EQ(text_of(pair.bytes()), "\xD3\0\0\0\1\0\0\x81\1\0\0\x09\x61\1\0\0\x40\0\0\x84\1\0\0\0\0\0\0\0"sv);

  const auto text = ZLKString::withCString("abcd");
  const auto array = ZLKArray::create();
  array->setObject(text);
  array->setObject(text);
  ASSERT_TRUE(array->serialize(twice));
  EXPECT_EQ(text_of(twice.bytes()),
            "\xD3\0\0\0\2\0\0\x82\4\0\0\x09"
            "abcd\1\0\0\x8C"sv);
  const auto back = read(text_of(twice.bytes()));
  ASSERT_TRUE(back);
  EXPECT_TRUE(back->isEqualTo(*array));
}

TEST(Serialize, CanBeReadBack) {
  auto output = ZLKSerialize::binarySerializer();
  ASSERT_TRUE(everything()->serialize(output));
  const auto back = ZLKUnserializeBinary(output.bytes());
  ASSERT_TRUE(back);
  EXPECT_TRUE(back->isEqualTo(*everything()));

  std::vector<std::byte> memory(output.bytes().size());
  auto exact = ZLKSerialize::binarySerializerWithBuffer(memory);
  ASSERT_TRUE(everything()->serialize(exact));
  EXPECT_TRUE(std::ranges::equal(memory, output.bytes()));
  auto too_small = ZLKSerialize::binarySerializerWithBuffer(std::span(memory).first(memory.size() - 1));
  EXPECT_FALSE(everything()->serialize(too_small));
}

// A placeholder for an object that can't be written must be counted as an object, since references contain the numbers
// of objects.
TEST(Serialize, ReferencesAreCorrectAfterAnUnserializableObject) {
  const auto text = ZLKString::withCString("abcd");
  const auto array = ZLKArray::create();
  array->setObject(make<ZLKObject>());
  for (int twice = 0; twice < 2; ++twice) array->setObject(text);
  auto output =
      ZLKSerialize::binarySerializer(0, ZLKSerialize::kAllowPlaceholders | ZLKSerialize::kReferences);
  ASSERT_TRUE(array->serialize(output));
  const auto back = _ZLKDynamicCast<ZLKArray>(read(text_of(output.bytes())));
  ASSERT_TRUE(back);
  EXPECT_TRUE(back->getObject(0)->isEqualTo(*ZLKString::withCString("ZLKObject is not serializable")));
  EXPECT_TRUE(back->getObject(2)->isEqualTo(*text));
}

TEST(Serialize, FailsIfRepeatedObjectsMakeTheOutputTooLarge) {
  auto objects = ZLKArray::create();
  for (int i = 0; i < 31; ++i) {
    const auto outer = ZLKArray::create();
    for (int twice = 0; twice < 2; ++twice) outer->setObject(objects);
    objects = outer;
  }
  for (const u32 options : {0u, +ZLKSerialize::kAllowPlaceholders}) {
    auto output = ZLKSerialize::binarySerializer(0, options);
    EXPECT_FALSE(objects->serialize(output));
  }
}

TEST(Unserialize, RejectsInvalidData) {
  const struct {
    std::string_view what, bytes;
  } cases[] = {
      {"nothing", ""},
      {"another signature", "\xD4\0\0\0\0\0\0\x81"sv},
      {"an unknown type", "\xD3\0\0\0\0\0\0\x85"sv},
      {"a number of 24 bits", "\xD3\0\0\0\x18\0\0\x84\1\0\0\0\0\0\0\0"sv},
      {"a symbol without its end",
       "\xD3\0\0\0\2\0\0\x88"
       "ab\0\0"sv},
      {"text behind the end",
       "\xD3\0\0\0\xFF\xFF\0\x89"
       "ab\0\0"sv},
      {"a reference to nothing", "\xD3\0\0\0\1\0\0\x82\1\0\0\x8C"sv},
      {"an array in itself", "\xD3\0\0\0\1\0\0\x82\0\0\0\x8C"sv},
      {"an array in its last member", "\xD3\0\0\0\1\0\0\x82\1\0\0\x82\0\0\0\x8C"sv},
      {"half a tag", "\xD3\0\0\0\0\0"sv},
  };
  for (const auto& [what, bytes] : cases) EXPECT_FALSE(read(bytes)) << what;

  // Arrays that are nested too deeply: each array is the first element (`first`) or the only element (`only`) of the
  // previous one, or contains a reference to the previous one (`known`).
  std::string first("\xD3\0\0\0", 4), only = first, known = first + std::string("\2\0\0\x82\0\0\0\2", 8);
  for (u32 i = 0; i < 4000; ++i) {
    first += "\1\0\0\2"sv;
    only += "\1\0\0\x82"sv;
    known += "\1\0\0\2"sv;
    for (const u32 byte : {i + 1, (i + 1) >> 8, 0u, 0x8Cu}) known += static_cast<char>(byte);
  }
  for (const std::string_view deep : {first, only, known}) EXPECT_FALSE(read(deep));
}

// A dictionary has two equal keys, each of which consists of 30 nested arrays. Each array contains the next one twice,
// the second time as a reference. A comparison of the keys would therefore take billions of steps.
TEST(Unserialize, RejectsDictionaryKeysThatAreTooSlowToCompare) {
  constexpr u32 kArray = 0x0200'0002, kReference = 0x8C00'0000, kNumber = 0x0400'0040, kHeight = 30;
  std::vector<u32> words = {0xD3, 0x8100'0002};
  for (u32 tower = 0; tower < 2; ++tower) {
    const u32 first = 1 + tower * (kHeight + 2);
    for (u32 i = 0; i < kHeight; ++i) words.push_back(kArray);
    words.insert(words.end(), {kNumber, 0, 0});
    for (u32 i = kHeight; i > 0; --i) words.push_back(kReference | (first + i));
    words.insert(words.end(), {kNumber | (tower ? 0x8000'0000 : 0), 0, 0});
  }
  EXPECT_FALSE(ZLKUnserializeBinary(std::as_bytes(std::span(words))));
}

TEST(Unserialize, SurvivesDamagedData) {
  auto output = ZLKSerialize::binarySerializer(0, ZLKSerialize::kReferences);
  ASSERT_TRUE(everything()->serialize(output));
  std::minstd_rand random(1);
  for (int i = 0; i < 20'000; ++i) {
    std::vector<std::byte> bytes(output.bytes().begin(), output.bytes().end());
    for (int damage = 0; damage < 2; ++damage) bytes[4 + random() % (bytes.size() - 4)] = std::byte(random());
    bytes.resize(4 + random() % bytes.size());
    ZLKUnserializeBinary(bytes);
  }
}

TEST(Xml, AlwaysEndsWithTheClosingTag) {
  ZLKXmlSerialize xml;
  const auto body = [&] {
    const std::string_view text = xml.getBytes();
    EXPECT_EQ(text.size() + 1, xml.getLength());
    const auto start = text.find("<plist version=\"1.0\">") + 21;
    return text.substr(start, text.size() - start);
  };
  EXPECT_EQ(body(), "</plist>");
  ASSERT_TRUE(everything()->serialize(xml));
  EXPECT_EQ(body(),
            "<dict><key>a&lt;b</key><array><true/><false/><integer>0xffffffffffffffff</integer></array>"
            "<key>data</key><data>AQI=</data><key></key><string>x&amp;y</string><key>empty</key><dict></"
            "dict></dict>"
            "</plist>");
}
}  // namespace
