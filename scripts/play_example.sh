#!/bin/sh
# play_example.sh SIMULATOR: checks that $EXAMPLE, which is examples/play.c, plays a file, an address and a camera.
set -eu
folder=$(mktemp -d)
"$1" 1 320 240 >"$folder/cameras" &
simulator=$!
trap 'kill $simulator; rm -rf "$folder"' EXIT

for level in A B C; do  # writes three pictures, each filled with one grey
  printf 'FRAME\n'
  head -c 256 /dev/zero | tr '\0' $level
done | { printf 'YUV4MPEG2 W16 H16 F25:1 Cmono\n'; cat; } >"$folder/grey.y4m"
"$EXAMPLE" "*$folder/grey.y4m" | tail -1 | grep '^3: 16 x 16'
if "$EXAMPLE" "$folder/none.mp4"; then exit 1; fi

until [ -s "$folder/cameras" ]; do
  kill -0 $simulator
  sleep 0.1
done
for source in $(grep -o 'rtsp://[^ ]*' "$folder/cameras") qzSIM1; do
  "$EXAMPLE" "$source" 5 | tail -1 | grep '^5: 320 x 240'
done
