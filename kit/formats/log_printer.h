// Writes objects to the log: a value in one line, or a service as a tree with all services below it.
//
//   auto printer = ZLKSerialize::logPrinter(ZLKLogPrinter::kTree);
//   root->serialize(printer);
#pragma once
#include "kit/objects/serialize.h"

class ZLKLogPrinter : public ZLKSerialize {
 public:
  enum Option : u32 { kTree = 0x100, kTreeWithProperties = 0x200 };

  bool addObject(ZLKObject& object) override;

 private:
  friend class ZLKSerialize;
  explicit ZLKLogPrinter(u32 options) : ZLKSerialize(options) {}

  static constexpr std::size_t kMaxDepth = 3;
  struct TreeLevel {  // a level of the tree, with the nodes that still have to be printed
    Ref<ZLKArray> nodes;
    std::size_t next = 0;
    bool has_more_nodes() const { return next < nodes->getCount(); }
  };

  [[gnu::format(printf, 2, 3)]] void append(const char* format, ...);
  void append(const ZLKObject& object, std::size_t depth);
  void print_value(const ZLKObject& object);
  bool print_tree(const ZLKDictionary& root);
  bool print_node(const ZLKDictionary& node);
  void print_properties(const ZLKDictionary& properties);
  void indent(const char* text);
  void unindent();

  char line_[128] = "";  // longer lines would be truncated in the log
  std::size_t length_ = 0;
  char indent_[128] = "";
  std::size_t indent_length_ = 0;
  std::vector<TreeLevel> levels_;
  bool is_in_tree_ = false;
};
