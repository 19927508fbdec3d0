# Sourced by ./read and ./check: installs what is missing and builds the release preset below this folder.

build_packages=(g++ cmake ninja-build ccache libopencv-core-dev libopencv-imgproc-dev libopencv-dnn-dev
    libjsoncpp-dev libpng-dev libjpeg62-turbo-dev libtiff-dev)
test_packages=(libgtest-dev libbenchmark-dev zint)

# Packages are installed as root; anybody else goes through sudo.
install_missing() {
    local missing=() package
    for package in "$@"; do
        [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    local as_root=()
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    echo "Installing ${missing[*]}" >&2
    "${as_root[@]}" apt-get update -qq >&2 &&
        "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends \
            "${missing[@]}" >&2
}

# is_configured PRESET: not so in a checkout that was copied with its build folder.
is_configured() { grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "build/$1/CMakeCache.txt"; }

# build PRESET [cmake build arguments]; prints the log only when it fails.
build() {
    local preset=$1 log fresh=()
    shift
    mkdir -p build
    log=build/$preset.log
    is_configured "$preset" || fresh=(--fresh)
    if ! { cmake --preset "$preset" "${fresh[@]}" "${configure[@]}" && cmake --build --preset "$preset" "$@"; } >"$log" 2>&1; then
        tail -n 40 "$log" >&2
        echo "The build failed; the whole log is in $log." >&2
        return 1
    fi
}
