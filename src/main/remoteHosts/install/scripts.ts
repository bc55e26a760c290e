// They run on hosts, on the standard input of a bash: as an argument a script would break where the user's own shell is
// another one. All of them answer in lines that begin with a keyword.

/** Says what a host is and has. Arguments: schema, version of Node, folder of the agent, its program, version, keeper. */
export const PROBE_SCRIPT = `set -u
root="$HOME/.tovra-server/\${1:-v1}"
mkdir -p "$root" && chmod 700 "$root"
echo "INSTALL_DIR $root"
echo "MACHINE $(uname -s) $(uname -m)"
if [ "$(uname -s)" = Linux ]; then
  if ls /lib/ld-musl-* >/dev/null 2>&1 && ! ls /lib*/ld-linux-* /lib*/*/ld-linux-* >/dev/null 2>&1
  then echo "LIBC musl"; else echo "LIBC glibc"; fi
fi
node="$root/node-\${2:-}/bin/node"
if [ -x "$node" ]; then echo "NODE_CACHED \${2:-}"; else echo "NODE_MISSING"; fi
if [ -f "$root/\${3:-}/\${4:-}" ]; then echo "READY \${5:-}"; else echo "NOT_INSTALLED"; fi
if [ -f "$root/cc-manager/\${6:-}/cc-mgr" ]; then echo "MGR_READY"; else echo "MGR_MISSING"; fi
exit 0
`

/**
 * Whether the pinned pi is there: a version that only ends like it isn't. Arguments: schema, version.
 */
export const PI_PROBE_SCRIPT = `set -u
version="\${2:-}"
root="$HOME/.tovra-server/\${1:-}"
echo "INSTALL_DIR $root"
if [ -x "$root/pi/pi" ]; then
  line=$("$root/pi/pi" --version 2>/dev/null | head -n 1 || true)
  last="\${line##* }"
  if [ "$last" = "$version" ] || [ "$last" = "v$version" ]; then echo "READY $line"; exit 0; fi
fi
echo "NOT_INSTALLED"
exit 0
`

/**
 * Fetches packages, compares each with its digest and puts them in their place by one rename. What was broken off lies in a
 * folder that nobody uses. Arguments: agent, schema, version of Node, registry, version of Codex, of Claude Code. PACKAGES
 * stands above it: a line for each with its part (node or agent), folder, name, version and digest.
 */
export const INSTALL_SCRIPT = `set -u
umask 077
kind="\${1:-}" root="$HOME/.tovra-server/\${2:-v1}" node_version="\${3:-}" registry="\${npm_config_registry:-\${4:-}}"
[ -n "$registry" ] || registry=$(npm config get registry 2>/dev/null)
registry="\${registry%/}"
fail() { echo "ERROR $*"; exit 1; }
mkdir -p "$root/incoming" || fail "the folder $root can't be made"
chmod 700 "$root"
echo "INSTALL_DIR $root"
digest() {
  if command -v sha512sum >/dev/null 2>&1; then sha512sum "$1" | cut -d ' ' -f 1
  elif command -v shasum >/dev/null 2>&1; then shasum -a 512 "$1" | cut -d ' ' -f 1
  else openssl dgst -sha512 -r "$1" | cut -d ' ' -f 1; fi
}
download() {
  if command -v curl >/dev/null 2>&1; then curl -fsSL --connect-timeout 10 -o "$2" "$1"
  elif command -v wget >/dev/null 2>&1; then wget -q -T 20 -t 2 -O "$2" "$1"
  else return 1; fi
}
find "$root" -maxdepth 1 \\( -name '.install.*' -o -name .installing \\) -mmin +30 -exec rm -rf {} + 2>/dev/null
waited=0
until mkdir "$root/.installing" 2>/dev/null; do
  [ "$waited" -lt 280 ] || fail "another installation doesn't end"
  sleep 1; waited=$((waited + 1))
done
tmp=$(mktemp -d "$root/.install.XXXXXX") || { rmdir "$root/.installing"; fail "no temporary folder"; }
trap 'rm -rf "$tmp" "$root/.installing"' EXIT
trap 'exit 1' HUP INT TERM
take() {
  part="$1" folder="$2" name="$3" version="$4" wanted="$5"
  file="$tmp/$wanted.tgz"
  if [ -f "$root/incoming/$wanted.tgz" ]; then mv "$root/incoming/$wanted.tgz" "$file"
  else
    url="$registry/$name/-/\${name##*/}-$version.tgz"
    echo "DOWNLOAD $url"
    download "$url" "$file" || { echo "UNREACHABLE $url"; return 1; }
  fi
  if [ "$(digest "$file")" != "$wanted" ]; then echo "ERROR $name $version is not the package that was pinned"; return 1; fi
  mkdir -p "$tmp/$part/$folder" && tar -xzf "$file" -C "$tmp/$part/$folder" --strip-components=1 || {
    echo "ERROR $name $version can't be unpacked"; return 1; }
  rm -f "$file"
}
take_all() {
  jobs=0 pids=
  while read -r part folder name version wanted; do
    [ "$part" = "$1" ] || continue
    take "$part" "$folder" "$name" "$version" "$wanted" & pids="$pids $!"
    jobs=$((jobs + 1))
    if [ "$jobs" -ge 8 ]; then for pid in $pids; do wait "$pid" || exit 1; done; jobs=0 pids=; fi
  done <<LIST
$PACKAGES
LIST
  for pid in $pids; do wait "$pid" || exit 1; done
}
node="$root/node-$node_version"
if [ -x "$node/bin/node" ]; then echo "NODE_CACHED $node_version"
else
  echo "NODE_INSTALL $node_version"
  take_all node
  chmod -R u+rx "$tmp/node/bin"
  [ "$("$tmp/node/bin/node" --version 2>&1)" = "v$node_version" ] || fail "Node $node_version does not run on this host"
  rm -rf "$node"; mv "$tmp/node" "$node" || fail "Node can't be put in its place"
  echo "NODE_CACHED $node_version"
fi
ln -sfn "node-$node_version" "$root/node"
mkdir -p "$root/empty"
if [ -f "$root/$AGENT/$PROGRAM" ]; then echo "ALREADY_INSTALLED $VERSION"; echo "READY $VERSION"; exit 0; fi
echo "INSTALL $kind $VERSION"
take_all agent
chmod u+rx "$tmp/agent/$PROGRAM"
case "$PROGRAM" in
  *.js) said=$("$node/bin/node" "$tmp/agent/$PROGRAM" --version 2>&1) ;;
  *) said=$("$tmp/agent/$PROGRAM" --version 2>&1) ;;
esac
case " $said " in *" $VERSION "*) ;; *) fail "$kind $VERSION does not run on this host: $(echo "$said" | head -n 1)" ;; esac
mkdir -p "$(dirname "$root/$AGENT")"
rm -rf "\${root:?}/$AGENT"; mv "$tmp/agent" "$root/$AGENT" || fail "$kind can't be put in its place"
if [ "$kind" = pi ]; then
  mkdir -p "$root/pi"
  printf '#!/bin/sh\\nexec "%s" "%s" "$@"\\n' "$node/bin/node" "$root/$AGENT/$PROGRAM" > "$root/pi/pi.$$"
  chmod 700 "$root/pi/pi.$$" && mv -f "$root/pi/pi.$$" "$root/pi/pi"
fi
echo "READY $VERSION"
`

/**
 * One line without signs that some shells read themselves, so that it can be an argument: the file comes on standard input.
 * Arguments: where to, and how long it is.
 */
export const UPLOAD_SCRIPT = [
  'set -e',
  'to="$1"',
  `case "$to" in "\\$HOME/"*) to="$HOME/\${to#*/}";; esac`,
  'umask 077',
  'mkdir -p "$(dirname "$to")"',
  'tmp="$to.tmp.$$"',
  // Read as it runs: a name can hold what would be a command.
  `trap 'rm -f "$tmp"' EXIT`,
  'cat > "$tmp"',
  'got=$(wc -c < "$tmp" | tr -d " ")',
  '[ "$got" = "$2" ] || { echo "size mismatch: expected $2 got $got" >&2; exit 1; }',
  'chmod 644 "$tmp"',
  'mv -f "$tmp" "$to"',
  'trap - EXIT',
].join('; ')
