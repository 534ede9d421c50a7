#!/bin/sh
# comment_names.sh: finds names in comments that do not exist, for example because a parameter was renamed. It checks
# `name`, name() and Type::name. The name of a member must occur near the type's definition, and a plain lower-case word
# near the comment: in the same file, in its header or source, or in a header that one of these includes. Other names
# may be anywhere. Lines of example code are ignored.
set -eu
cd "$(dirname "$0")/.."
mistakes=$(find [a-z]* -path build -prune -o \( -name '*.cpp' -o -name '*.h' -o -name '*.inc' -o -name '*.S' \) -print |
  sort | awk '
  function add(word) { exists[word]; exists[file, word] }
  function is_near(file, word,    base, near, included, i, j) {
    if (word == "main()") return 1  # defined by each image
    base = file
    sub(/\.[a-zA-Z]+$/, "", base)
    near[1] = file
    near[2] = base ".h"
    near[3] = base ".cpp"
    for (i in near) {
      if ((near[i], word) in exists) return 1
      split(includes[near[i]], included, " ")
      for (j in included)
        if ((included[j], word) in exists) return 1
    }
    return 0
  }
  function is_member(type, word,    definition, i) {
    if (type == "std") return 1
    if (!(type in definitions)) return word in exists
    split(definitions[type], definition, " ")
    for (i in definition)
      if (is_near(definition[i], word)) return 1
    return 0
  }
  {
    file = $0
    for (number = 1; (getline line < file) > 0; ++number) {
      if (line ~ /^#include "/) {
        split(line, part, "\"")
        includes[file] = includes[file] " " part[2]
      }
      comment = ""
      if (start = index(line, "//")) {
        comment = substr(line, start + 2)
        line = substr(line, 1, start - 1)
      }
      sub(/(class|struct) \[\[[^]]*\]\]/, "struct", line)
      count = split(line, word, /[^a-zA-Z0-9_]+/)
      for (i = 1; i <= count; ++i) {
        add(word[i])
        if (word[i] ~ /^(class|struct|union|enum|namespace)$/ && line ~ /{ *$/)
          definitions[word[i + 1]] = definitions[word[i + 1]] " " file
      }
      for (i = split(line, part, "("); i > 1; --i)
        if (match(part[i - 1], /[a-zA-Z0-9_]+$/)) add(substr(part[i - 1], RSTART) "()")
      if (comment ~ /^   .*[;{}]/) continue
      gsub(/"[^"]*"/, "", comment)
      while (match(comment, /`[^`]*`|[a-zA-Z_][a-zA-Z0-9_:]*(\(\)|::[a-zA-Z0-9_]+(\(\))?)/)) {
        name = substr(comment, RSTART, RLENGTH)
        comment = substr(comment, RSTART + RLENGTH)
        gsub(/`/, "", name)
        sub(/\(.*/, "()", name)
        if (name ~ /^[a-zA-Z_][a-zA-Z0-9_:.]*(\(\))?$/) names[file ":" number] = names[file ":" number] " " name
      }
    }
    close(file)
  }
  END {
    for (place in names) {
      split(place, at, ":")
      for (i = split(names[place], mentioned, " "); i; --i) {
        name = mentioned[i]
        count = split(name, part, /[:.]+/)
        if (name ~ /::/) {
          sub(/\(\)/, "", part[count])
          found = is_member(part[count - 1], part[count])
        }
        else if (name ~ /^[a-z]+(\(\))?$/) found = is_near(at[1], name)
        else found = part[count] in exists
        if (!found) print place ": " name " does not exist"
      }
    }
  }' | sort -u)
[ -z "$mistakes" ] || { echo "$mistakes"; exit 1; }
