# Installs what packages.txt names and this machine lacks. Sourced by run and test.
prepare_machine()
{
    local missing sudo=()
    missing=$(grep -v '^#' "$1/packages.txt" | while read -r package; do
        [ -z "$package" ] && continue
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || echo "$package"
    done)
    [ -z "$missing" ] && return 0

    [ "$(id -u)" -eq 0 ] || sudo=(sudo)
    echo "Installing: $(echo $missing)"
    "${sudo[@]}" apt-get update -qq
    # shellcheck disable=SC2086
    "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

# Configures (once) and builds the release preset.
build_release()
{
    ( cd "$1" && { [ -f build/release/build.ninja ] || cmake --preset release >&2; } && cmake --build --preset release "${@:2}" )
}
