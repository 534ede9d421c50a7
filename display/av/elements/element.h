// An ability of a display: a timing, a colour mode or an audio format. The host reads elements as dictionaries and
// refers to them by their identifiers.
#pragma once
#include "kit/objects/collections.h"

class PYXAVElement : public ZLKObject {
  KIT_CLASS(PYXAVElement, ZLKObject);

 public:
  enum class Type : u32 { timing = 0, colour = 1, audio = 2, channel_layout = 3, vendor_block = 4 };

  virtual Ref<ZLKDictionary> copyDictionary() const;
  bool serialize(ZLKSerialize& output) override { return copyDictionary()->serialize(output); }
  virtual bool isReal() const { return !is_virtual_; }  // false if the display is only assumed to support it

  u64 id() const { return id_; }
  void set_id(u64 id) { id_ = id; }
  u32 score() const { return score_; }  // a higher score is better
  void set_score(u32 score) { score_ = score; }
  bool is_virtual() const { return is_virtual_; }
  void set_virtual(bool is_virtual) { is_virtual_ = is_virtual; }

 private:
  u64 id_ = 0;  // 0: not assigned yet
  u32 score_ = 0;
  bool is_virtual_ = false;
};
