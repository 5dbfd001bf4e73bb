#!/bin/sh
# Builds the suite and starts Ortelan with the simulated cameras. Without a display the program starts on a virtual
# one, and a picture of its window is saved.
. "$(dirname "$0")/scripts/setup.sh"
install_packages
mkdir -p "$BUILD"
configure "$BUILD"
cmake --build "$BUILD" --target ortelan-demo
export PLATFORM_SETTINGS=${PLATFORM_SETTINGS:-$BUILD/settings.db} XDG_DATA_HOME=${XDG_DATA_HOME:-$BUILD/data}
export QUORLAN_LOCAL_IPV4=${QUORLAN_LOCAL_IPV4:-127.0.0.1}
if [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
  exec "$BUILD/bin/ortelan-demo" "$@"
fi
"$ROOT/scripts/picture.sh" "$BUILD/ortelan.png" "$BUILD/bin/ortelan-demo" "$@"
echo "No display: started on a virtual one; its window is in $BUILD/ortelan.png"
