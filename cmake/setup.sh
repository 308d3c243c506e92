# For ./run and ./test: installs missing Debian packages, configures and builds.

top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# install_packages LIST...: those that the lists name and the system lacks
install_packages() {
    local missing
    missing=$(comm -23 <(cd "$top" && grep -hv '^#' "$@" | sort -u) \
        <(dpkg-query -W -f '${db:Status-Abbrev}${Package}\n' | sed -n 's/^ii *//p' | sort -u))
    [ -n "$missing" ] || return 0
    echo "Installing Debian packages:" $missing
    local as_root=()
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || { echo "This needs root, and there is no sudo."; return 1; }
        echo "This needs root, so sudo may ask for your password."
        as_root=(sudo)
    fi
    "${as_root[@]}" apt-get update -q
    # shellcheck disable=SC2086
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $missing
}

# build PRESET TARGET...
build() {
    local preset=$1
    shift
    (cd "$top" && cmake --preset "$preset" >"$top/build/$preset.log" 2>&1) ||
        { cat "$top/build/$preset.log"; return 1; }
    cmake --build "$top/build/$preset" -- "$@"
}

mkdir -p "$top/build"
