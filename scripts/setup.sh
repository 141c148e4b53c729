# Sourced by the project's commands: installs what is missing and builds. Each step costs next to
# nothing when it has nothing to do.

set -euo pipefail
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
cd "$root"
python=$root/.venv/bin/python

DEBIAN_PACKAGES=(g++ g++-12 cmake ninja-build ccache mold python3-dev python3-venv doctest-dev libicu-dev libre2-dev
                 libdeflate-dev libsimdjson-dev libssl-dev libxbyak-dev nlohmann-json3-dev unicode-data zlib1g-dev)

fail() {
  echo "$*" >&2
  exit 1
}

install_debian_packages() {
  command -v dpkg-query >/dev/null || return 0 # On other systems CMake names what it cannot find.
  local missing sudo=
  missing=$(comm -23 <(printf '%s\n' "$@" | sort) \
    <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' "$@" 2>/dev/null | sed -n 's/^installed //p' | sort) | xargs)
  [ -n "$missing" ] || return 0
  if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null && sudo -v || fail "Packages are missing. Ask an administrator to run: apt-get install $missing"
    sudo=sudo
  fi
  echo "Installing $missing"
  $sudo apt-get update -qq
  $sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

# Tests and benchmarks use PostgreSQL's clients, and make clusters of their own. Debian's package would also create a
# cluster for the system and start it, so that is switched off while it is installed.
install_postgresql() {
  ! compgen -G '/usr/lib/postgresql/*/bin/initdb' >/dev/null || return 0
  command -v dpkg-query >/dev/null || return 0
  local setting=/etc/postgresql-common/createcluster.d/quorvane.conf sudo=
  [ "$(id -u)" = 0 ] || sudo=sudo
  install_debian_packages postgresql-common
  $sudo install -D -m 644 /dev/stdin $setting <<<'create_main_cluster = false'
  install_debian_packages postgresql
  $sudo rm $setting
}

# Makes .venv, unless the Python on the PATH has made it already. What another Python has built is of no use either.
make_environment() {
  local identify='import sys; print(sys.base_prefix, sys.version)'
  [ ! -x .venv/bin/pip ] || [ "$("$python" -c "$identify" 2>/dev/null)" != "$(python3 -c "$identify")" ] || return 0
  python3 -c 'import sys; sys.exit(sys.version_info < (3, 10))' || fail "Quorvane needs Python 3.10 or newer as python3."
  rm -rf .venv build
  python3 -m venv .venv
  echo "$root/build/release" >"$("$python" -c 'import site; print(site.getsitepackages()[0])')/quorvane.pth"
}

# Installs the list that pyproject.toml has, on one line, under the given name.
install_python_packages() {
  local wanted stamp=.venv/installed-$1
  wanted=$(grep "^$1 = " pyproject.toml | grep -o '"[^"]*"' | tr -d '"')
  [ "$(cat "$stamp" 2>/dev/null)" != "$wanted" ] || return 0
  echo "Installing" $(sed 's/[;>=].*//' <<<"$wanted" | uniq)
  "$python" -m pip install --quiet --disable-pip-version-check -r /dev/stdin <<<"$wanted"
  echo "$wanted" >"$stamp"
}

# Builds the given targets, or all, of a preset of CMakePresets.json.
build() {
  local preset=$1
  shift
  [ -f "build/$preset/build.ninja" ] || cmake --preset "$preset" --log-level=WARNING >/dev/null
  if [ -t 1 ]; then
    ninja -C "build/$preset" "$@"
  else
    # A log gets every 20th step instead of all, and whatever else ninja and the compiler have to say.
    NINJA_STATUS='[%f/%t] ' ninja -C "build/$preset" "$@" 2>&1 |
      grep --line-buffered -vE '^\[([0-9]*[1-9]|[0-9]*[13579]0|0)/|^ninja: (Entering|no work)' >&2 ||
      [ "${PIPESTATUS[0]}" = 0 ]
  fi
}

install_debian_packages "${DEBIAN_PACKAGES[@]}"
make_environment
install_python_packages dependencies
# Debian and Ubuntu all have this version, whatever their default; with another, new warnings would stop the build.
export CXX=${CXX:-$(command -v g++-12 || echo g++)}
