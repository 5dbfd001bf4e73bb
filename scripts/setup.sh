# Functions that run.sh, test.sh and bench.sh share: they install packages, configure the build and run programs.
set -eu
ROOT=$(cd "$(dirname "$0")" && pwd)
BUILD=${BUILD_DIR:-$ROOT/build}
export CCACHE_BASEDIR=${CCACHE_BASEDIR:-$(dirname "$ROOT")} CCACHE_NOHASHDIR=1

install_packages() {
  missing=
  for package in $(cat "$ROOT/scripts/packages.txt"); do
    state=$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null || true)
    [ "$state" = installed ] || missing="$missing $package"
  done
  [ -z "$missing" ] && return
  echo "Installing:$missing"
  as_root=
  [ "$(id -u)" = 0 ] || as_root=sudo
  $as_root apt-get -o DPkg::Lock::Timeout=600 update -qq
  DEBIAN_FRONTEND=noninteractive $as_root apt-get -o DPkg::Lock::Timeout=600 install -y -qq --no-install-recommends $missing >/dev/null
}

# configure FOLDER [OPTIONS...] configures a build in this folder.
configure() {
  folder=$1
  shift
  mkdir -p "$folder"
  cmake -S "$ROOT" -B "$folder" -G Ninja "$@" >"$folder/configure.log" 2>&1 || {
    cat "$folder/configure.log"
    return 1
  }
}

# Runs a program in a network of its own, which has no connection but loopback.
alone() {
  if unshare -rn true 2>/dev/null; then
    unshare -rn sh -c 'ip link set lo up; exec "$@"' sh "$@"
  else
    "$@"
  fi
}
