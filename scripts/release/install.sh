#!/usr/bin/env bash
# Installs Brivora for the user who runs it. It asks nothing and leaves the shell's start-up files alone.
#   curl -fsSL ADDRESS/install.sh | BRIVORA_INSTALL_URL=ADDRESS/install.sh bash
# Options: --channel stable|beta|dev, --version VERSION, --branch BRANCH. BRIVORA_INSTALL_ROOT names another place than ~/.brivora.
set -eu
# Whoever may write to a release decides what its owner runs.
umask go-w

fail() {
  printf '%s\n' "$1" >&2
  exit 1
}

# What comes over an open network could be anybody's.
fetch() {
  local protocol
  case $1 in
    https://*) protocol='=https' ;;
    http://*@*) fail "Brivora is not fetched from $1" ;;
    http://localhost[:/]* | http://127.0.0.1[:/]* | http://\[::1\][:/]*) protocol='=http' ;;
    *) fail "Brivora must come over https, not from $1" ;;
  esac
  # A host that falls silent must not hold this up for ever.
  curl -fsSL --connect-timeout 30 --speed-limit 1 --speed-time 60 --proto "$protocol" --proto-redir '=https' "$1" -o "$2" || fail "$1 could not be fetched"
}

sha256() {
  if command -v sha256sum >/dev/null 2>&1; then sha256sum <"$1"; else shasum -a 256 <"$1"; fi | cut -d ' ' -f 1
}

# The whole text has to be there before any of it runs.
main() {
  local channel='' branch='' version=''
  while [ $# -gt 0 ]; do
    case $1 in
      --yes | --no-modify-path) ;;
      --channel | --branch | --version)
        [ $# -gt 1 ] || fail "$1 needs a value"
        case $1 in
          --channel) channel=$2 ;;
          --branch) branch=$2 ;;
          --version) version=$2 ;;
        esac
        shift
        ;;
      *) fail "Unknown option: $1" ;;
    esac
    shift
  done
  [ -n "$channel$branch$version" ] || channel=stable

  local system machine
  case $(uname -s) in
    Linux) system=linux ;;
    Darwin) system=darwin ;;
    *) fail 'Brivora runs on Linux and macOS' ;;
  esac
  case $(uname -m) in
    x86_64 | amd64) machine=x64 ;;
    arm64 | aarch64) machine=arm64 ;;
    *) fail "Brivora has no release for $(uname -m)" ;;
  esac

  local number='[0-9]+\.[0-9]+\.[0-9]+' wanted
  case $channel in
    '' | stable | beta | dev) ;;
    *) fail "Unknown channel: $channel" ;;
  esac
  wanted=${version:-${BRIVORA_EXPECTED_CLI_VERSION:-}}
  wanted=${wanted#v}
  if [ "$channel" = dev ]; then
    wanted=dev
  elif [ -n "$wanted" ]; then
    [[ $wanted =~ ^$number(-[0-9A-Za-z.-]+)?$ ]] || fail "$wanted is no version"
    wanted=${wanted//./\\.}
  elif [ "$channel" = beta ]; then
    wanted="$number-beta(\\.[0-9]+)?"
  else
    wanted=$number
  fi

  local root=${BRIVORA_INSTALL_ROOT:-$HOME/.brivora}
  local installer=${BRIVORA_INSTALL_URL:-https://download.corvask.example/install.sh}
  local base=${BRIVORA_DOWNLOAD_BASE_URL:-${installer%/*}}
  base=${base%/}
  mkdir -p "$root/cli"
  # What installers that were killed have left may be what fills the disk. Younger ones may still be at work.
  find "$root/cli/" -maxdepth 1 -name '.new.*' -mtime +0 -exec rm -rf {} + 2>/dev/null || true
  # Beside the releases, where it only needs a new name to be one.
  work=$(mktemp -d "$root/cli/.new.XXXXXX")
  trap 'rm -rf "$work"' EXIT
  trap 'exit 1' HUP INT TERM

  fetch "$base/SHA256SUMS" "$work/sums"
  local line digest archive
  line=$(grep -E "^[0-9a-f]{64}  brivora-cli-$wanted-$system-$machine\.tar\.gz$" "$work/sums" | tail -n 1)
  [ -n "$line" ] ||
    fail "$base has no such release for $system-$machine"
  digest=${line%% *}
  archive=${line##* }
  [ "${BRIVORA_EXPECTED_CLI_ARTIFACT_SHA256:-$digest}" = "$digest" ] || fail "$archive is not the release that was asked for"
  printf 'Fetching %s ...\n' "$archive"
  fetch "$base/$archive" "$work/archive"
  [ "$(sha256 "$work/archive")" = "$digest" ] || fail "$archive has another checksum than it should"
  mkdir "$work/release"
  local problem
  # A full disk has tar complain of each of thousands of files.
  problem=$(tar -xzf "$work/archive" -C "$work/release" 2>&1) ||
    fail "$archive could not be unpacked:
$(printf '%s\n' "$problem" | head -n 3)"
  local identity=${BRIVORA_EXPECTED_CLI_CONTENT_IDENTITY:-}
  [ -z "$identity" ] || grep -q "\"$identity\"" "$work/release/share/brivora/release.json" ||
    fail "$archive is not the release that was asked for"

  set -- --root "$root" --unpacked "$work/release" --installer "$installer" --sha256 "$digest"
  [ -z "$channel" ] || set -- "$@" --channel "$channel"
  [ -z "$branch" ] || set -- "$@" --branch "$branch"
  [ -z "$version" ] || set -- "$@" --version "$version"
  "$work/release/bin/node" "$work/release/share/brivora/programs/activate-release.mjs" "$@"
  case :$PATH: in
    *":$root/bin:"*) ;;
    *) printf 'Start it with "%s" server start, or put %s on your PATH.\n' "$root/bin/brivora" "$root/bin" ;;
  esac
}

main "$@"
