# Installs what packages.txt names and this machine lacks. Sourced by run and test. Its second part is only for
# tests.
prepare_machine()
{
    local left_out='/^# Only for tests/,$d'
    [ "${2-}" = tests ] && left_out=''
    install_packages $(sed -e "$left_out" -e '/^#/d' "$1/packages.txt" | while read -r package; do
        [ -z "$package" ] && continue
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || echo "$package"
    done)
}

# Installs the DICOM nodes that tests talk to. Some Node.js bring their own npm, beside which Debian's can't be
# installed: so these two aren't in packages.txt.
prepare_peers()
{
    local peers="$1/tests/peers" missing=()
    command -v node >/dev/null || missing+=(nodejs)
    command -v npm >/dev/null || missing+=(npm)
    install_packages "${missing[@]}"
    [ "$peers/node_modules/.package-lock.json" -nt "$peers/package-lock.json" ] && return 0
    npm ci --prefix "$peers" --ignore-scripts --no-audit --no-fund --loglevel=error >/dev/null && return 0
    echo "npm can't install what $peers/package-lock.json names. Its reason stands above. Behind a proxy it" \
        "needs HTTPS_PROXY, and NODE_EXTRA_CA_CERTS for the file with the proxy's certificate." >&2
    return 1
}

install_packages()
{
    local sudo=()
    [ $# -eq 0 ] && return 0
    if [ "$(id -u)" -ne 0 ]; then
        sudo=(sudo)
        if ! command -v sudo >/dev/null || ! sudo -v; then
            echo "These packages are missing, and an administrator has to install them: $*" >&2
            return 1
        fi
    fi
    echo "Installing: $*"
    "${sudo[@]}" apt-get update -qq
    "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends "$@" >/dev/null
}

# Configures (once) and builds the release preset.
build_release()
{
    ( cd "$1" && { [ -f build/release/build.ninja ] || cmake --preset release >&2; } && cmake --build --preset release "${@:2}" )
}
