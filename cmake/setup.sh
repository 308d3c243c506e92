# For ./run, ./test and .ci/run: installs missing Debian packages, configures, builds and tests.

top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# first_available NAME...: the first of these packages that this release of Debian has, if any
first_available() {
    local name
    for name in "$@"; do
        if [[ $(LC_ALL=C apt-cache policy "$name") == *"Candidate: "[^\(]* ]]; then
            echo "$name"
            return
        fi
    done
}

# install_packages LIST...: what the lists name and the system lacks. A line may name several
# packages, of which the first is taken that there is.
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
        # A fresh system doesn't know yet what there is.
        # shellcheck disable=SC2086
        if compgen -G '/var/lib/apt/lists/*_Packages*' >/dev/null && [ -z "$(first_available $line)" ]; then
            echo "This system has no package $line."
        else
            lacking+=("$line")
        fi
    done < <(cd "$top" && grep -hv '^#' "$@")
    [ ${#lacking[@]} != 0 ] || return 0

    echo "Packages are missing:" "${lacking[@]}"
    local as_root=()
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || { echo "To install them needs root, and there is no sudo."; return 1; }
        echo "To install them needs root, so sudo may ask for your password."
        as_root=(sudo)
    fi
    local patient=(-o DPkg::Lock::Timeout=600) # a fresh system may be updating itself
    "${as_root[@]}" apt-get update -q "${patient[@]}"
    for line in "${lacking[@]}"; do
        # shellcheck disable=SC2086
        name=$(first_available $line)
        if [ -n "$name" ]; then missing+=("$name"); else echo "This system has no package $line."; fi
    done
    [ ${#missing[@]} != 0 ] || return 0
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -q -y "${patient[@]}" --no-install-recommends "${missing[@]}"
}

# build PRESET TARGET...
build() {
    local preset=$1
    shift
    (cd "$top" && cmake --preset "$preset" >"$top/build/$preset.log" 2>&1) ||
        { cat "$top/build/$preset.log"; return 1; }
    cmake --build "$top/build/$preset" -- "$@"
}

# run_tests PRESET OPTION...: what is built there; the options go to CTest
run_tests() {
    local preset=$1
    shift
    (cd "$top/build/$preset" && ctest --output-on-failure -j "$(nproc)" "$@")
}

mkdir -p "$top/build"
