# For ./run and ./test: installs missing Debian packages, configures and builds.

top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# install_packages LIST...: what the lists name and the system lacks. Of several packages in one line
# the first is taken that this release of Debian has.
install_packages() {
    local -A installed
    local lacking=() missing=() name line
    while read -r name; do
        installed[$name]=1
    done < <(dpkg-query -W -f '${db:Status-Abbrev}${Package}\n' | sed -n 's/^ii *//p')
    while read -r line; do
        for name in $line; do
            [ -z "${installed[$name]:-}" ] || continue 2
        done
        lacking+=("$line")
    done < <(cd "$top" && grep -hv '^#' "$@")
    [ ${#lacking[@]} != 0 ] || return 0

    local as_root=()
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || { echo "Packages are missing: ${lacking[*]}"
            echo "To install them needs root, and there is no sudo."; return 1; }
        echo "Some packages are missing. To install them needs root, so sudo may ask for your password."
        as_root=(sudo)
    fi
    "${as_root[@]}" apt-get update -q
    for line in "${lacking[@]}"; do
        for name in $line; do
            if apt-cache policy "$name" | grep -q '^  Candidate: [^(]'; then
                missing+=("$name")
                continue 2
            fi
        done
        echo "This system has no package $line."
    done
    [ ${#missing[@]} != 0 ] || return 0
    echo "Installing Debian packages:" "${missing[@]}"
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -q -y --no-install-recommends "${missing[@]}"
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
