#include "common/md5.h"

#include <md5.h>

Md5Digest md5(std::initializer_list<std::span<const u8>> parts) {
  MD5_CTX hash;
  MD5Init(&hash);
  for (const auto part : parts) MD5Update(&hash, part.data(), part.size());
  Md5Digest digest;
  MD5Final(digest.data(), &hash);
  return digest;
}
