#!/bin/sh
# Installs the library in an empty folder, builds the README's host against that copy with
# pkg-config and with CMake, and runs both. Usage: run.sh BUILD_FOLDER
set -eu
here=$(realpath "$(dirname "$0")")
folder=$(mktemp --directory)
trap 'rm -r "$folder"' EXIT

cmake --install "$1" --prefix "$folder"
cd "$folder"

PKG_CONFIG_PATH=$(dirname "$(find . -name lx.pc)")
export PKG_CONFIG_PATH
cc -std=c99 -o camera "$here/camera.c" "$here/../../examples/host.c" \
  $(pkg-config --cflags --libs lx)
LD_LIBRARY_PATH=$(pkg-config --variable=libdir lx) ./camera

cmake -S "$here" -B build -G Ninja -D CMAKE_PREFIX_PATH="$folder"
cmake --build build
build/camera
