#include "kit/formats/log_printer.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "kit/log.h"

ZLKLogPrinter ZLKSerialize::logPrinter(u32 options) { return ZLKLogPrinter(options); }

void ZLKLogPrinter::append(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int written = std::vsnprintf(line_ + length_, sizeof line_ - length_, format, arguments);
  va_end(arguments);
  length_ = std::min(length_ + static_cast<std::size_t>(written), sizeof line_ - 1);
}

void ZLKLogPrinter::append(const ZLKObject& object, std::size_t depth) {
  if (const auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(&object)) {
    append("{");
    if (depth >= kMaxDepth) {
      append(" ... }");
      return;
    }
    const char* separator = "";
    for (const auto& [key, value] : *dictionary) {
      append("%s", std::exchange(separator, ","));
      append(*key, depth + 1);
      append(" = ");
      append(*value, depth + 1);
    }
    append("}");
  } else if (const auto* const array = _ZLKDynamicCast<ZLKArray>(&object)) {
    append("(");
    if (depth >= kMaxDepth) {
      append(" ... )");
      return;
    }
    const char* separator = "";
    for (const auto& element : *array) {
      append("%s", std::exchange(separator, ","));
      append(*element, depth + 1);
    }
    append(")");
  } else if (&object == ZLKTrue() || &object == ZLKFalse()) {
    append(&object == ZLKTrue() ? "Yes" : "No");
  } else if (const auto* const number = _ZLKDynamicCast<ZLKNumber>(&object)) {
    append("%lld", static_cast<long long>(number->getValue()));
  } else if (const auto* const text = _ZLKDynamicCast<ZLKString>(&object)) {
    append("%s", text->getCStringNoCopy());
  } else if (const auto* const data = _ZLKDynamicCast<ZLKData>(&object)) {
    append("<");
    for (const std::byte byte : data->bytes())
      if (length_ + 3 < sizeof line_) append("%02x", static_cast<u32>(byte));
    append(">");
  } else {
    append("%s is not serializable", object.class_name());
  }
}

void ZLKLogPrinter::print_value(const ZLKObject& object) {
  length_ = 0;
  append(object, 0);
  zlk_print("%s", line_);
}

bool ZLKLogPrinter::addObject(ZLKObject& object) {
  if (!(options_ & (kTree | kTreeWithProperties))) {
    print_value(object);
    return true;
  }
  const auto* const node = _ZLKDynamicCast<ZLKDictionary>(&object);
  if (!node) {
    zlk_log_error();
    return false;
  }
  return std::exchange(is_in_tree_, true) ? print_node(*node) : print_tree(*node);
}

// Each service writes its description and adds its children to the next level.
bool ZLKLogPrinter::print_tree(const ZLKDictionary& root) {
  if (!print_node(root)) return false;
  while (!levels_.empty()) {
    if (!levels_.back().has_more_nodes()) {
      levels_.pop_back();
      unindent();
      continue;
    }
    TreeLevel& level = levels_.back();
    const Ref<ZLKObject> child = level.nodes->getObject(level.next++);
    if (!child->serialize(*this)) return false;
  }
  return true;
}

bool ZLKLogPrinter::print_node(const ZLKDictionary& node) {
  const auto text = [](const ZLKDictionary* dictionary, const char* key) {
    const auto* const value = dictionary ? _ZLKDynamicCast<ZLKString>(dictionary->getObject(key)) : nullptr;
    return value ? value->getCStringNoCopy() : "???";
  };
  const auto number = [&](const char* key) {
    const auto* const value = _ZLKDynamicCast<ZLKNumber>(node.getObject(key));
    return value ? value->getValue() : 0;
  };
  const auto* const properties = _ZLKDynamicCast<ZLKDictionary>(node.getObject("properties"));
  auto* const children = _ZLKDynamicCast<ZLKArray>(node.getObject("children"));
  const bool has_siblings = !levels_.empty() && levels_.back().has_more_nodes();
  const bool has_children = children && children->getCount();
  unindent();
  zlk_print("%s+-o %s:%p '%s' <state:0x%x retain:%d>", indent_, text(&node, "class"),
            reinterpret_cast<void*>(number("id")), text(properties, "name"),
            static_cast<u32>(number("state")), static_cast<int>(number("retain")));
  indent(has_siblings ? "| " : "  ");
  indent(has_children ? "| " : "  ");
  if (options_ & kTreeWithProperties && properties) print_properties(*properties);
  if (has_children)
    levels_.push_back({children});
  else
    unindent();
  return true;
}

void ZLKLogPrinter::print_properties(const ZLKDictionary& properties) {
  zlk_print("%s{", indent_);
  for (const auto& [key, value] : properties) {
    length_ = 0;
    append(*key, 1);
    append(" = ");
    append(*value, 1);
    zlk_print("%s  %s", indent_, line_);
  }
  zlk_print("%s}", indent_);
}

void ZLKLogPrinter::indent(const char* text) {
  if (indent_length_ < sizeof indent_ - 2) std::strcpy(indent_ + indent_length_, text);
  indent_length_ += 2;  // also counted if the text was too long to be added
}
void ZLKLogPrinter::unindent() {
  if (indent_length_ < 2) return;
  indent_length_ -= 2;
  if (indent_length_ < sizeof indent_) indent_[indent_length_] = 0;
}
