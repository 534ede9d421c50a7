#!/bin/sh
# type_names.sh: finds types with the same name but different definitions within one image. The linker does not report
# them, although a template that is used with both could work with the wrong size.
set -eu
cd "$(dirname "$0")/.."
find chip kernel common display kit hub sense neural gpu dmashim \( -name native -o -name '*_test.cpp' \) -prune -o \
  \( -name '*.cpp' -o -name '*.h' \) -type f -print | sort | xargs -s 1000000 awk '
  # The text before a brace determines what the brace opens: a namespace or type with this name, or something else
  # ("{").
  function opened_by(text,    i, folder) {
    if (text ~ /(^|[^a-zA-Z_])namespace([ \t]|$)/) {
      sub(/.*namespace[ \t]*/, "", text)
      sub(/[ \t]+$/, "", text)
      return text == "" ? "unnamed" : text
    }
    if (text ~ /extern *""[ \t]*$/) return ""
    sub(/^[ \t]*template *<.*> *(struct|class|union)/, "struct", text)
    if (text !~ /(^|[ \t])(class|struct|union|enum)[ \t]/ || text ~ /[()=]/) return "{"
    sub(/.*(class|struct|union|enum)[ \t]+/, "", text)
    gsub(/\[\[[^]]*\]\]|[^:]:[^:].*|[ \t]final.*/, "", text)
    sub(/^[ \t]+/, "", text)
    sub(/[ \t].*/, "", text)
    if (text == "" || text ~ /^:|</) return "{"
    for (i = 1; i <= depth; ++i)
      if (scope[i] == "{" || scope[i] == "unnamed") return "{"
    for (i = depth; i; --i)
      if (scope[i] != "") text = scope[i] "::" text
    folder = FILENAME
    sub(/\/.*/, "", folder)
    if (index(places[text], FILENAME " ") == 0) {
      places[text] = places[text] FILENAME " "
      folders[text] = folders[text] " " (folder == "kit" ? "display" : folder)
    }
    return text
  }
  FNR == 1 { depth = 0; before = "" }
  /^[ \t]*#/ { continued = /\\$/; next }
  continued { continued = /\\$/; next }
  {
    gsub(/\\./, "")
    gsub(/"[^"]*"/, "\"\"")
    gsub(/\047[^\047]*\047/, "0")
    sub(/\/\/.*/, "")
    while (match($0, /[{};]/)) {
      before = before " " substr($0, 1, RSTART - 1)
      mark = substr($0, RSTART, 1)
      $0 = substr($0, RSTART + 1)
      if (mark == "{") { opened = opened_by(before); scope[++depth] = opened }
      if (mark == "}" && depth) --depth
      before = ""
    }
    before = before " " $0
  }
  # Different applications are never in the same image, but each of them is combined with the kernel and common code.
  END {
    for (name in places) {
      count = split(folders[name], where, " ")
      split("", seen)
      shared = met = 0
      for (i = 1; i <= count; ++i) {
        if (where[i] == "chip" || where[i] == "kernel" || where[i] == "common") ++shared
        else if (++seen[where[i]] > met) met = seen[where[i]]
      }
      if (shared + met > 1) { print name ": " places[name]; found = 1 }
    }
    exit found
  }'
