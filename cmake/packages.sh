# The Debian packages that Plonix needs. Sourced by ./farm and ./test.

# The master uses the base library of wxWidgets, whose headers come only with those of its windows.
build_packages=(
    g++ cmake ninja-build pkg-config libboost-dev libboost-regex-dev libhwloc-dev liblzf-dev
    libzmq3-dev cppzmq-dev picojson-dev libwxgtk3.2-dev
    dpkg-dev file # for the target "package"
)
gui_packages=(libgtk-3-dev fonts-dejavu-core)
example_packages=(povray)
test_packages=(
    ccache clang-format-19 iproute2 systemd
    libgtest-dev libgmock-dev libbenchmark-dev libspdlog-dev libcereal-dev
    xvfb openbox x11-utils xdotool
)

# install_packages PACKAGE...
#
# Needs neither root nor the network if all of them are installed.
install_packages()
{
    local installed
    installed=$(dpkg-query -Wf '${db:Status-Status}\n' "$@" 2>/dev/null | grep -cx installed) || true
    ((installed < $#)) || return 0

    local root=()
    ((EUID == 0)) || root=(sudo)
    "${root[@]}" apt-get -q update
    "${root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get -qy install --no-install-recommends --no-upgrade "$@"
}
