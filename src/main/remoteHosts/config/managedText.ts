/*
 * Works out how the managed file reads after a host is added, changed or removed; it handles
 * strings only and leaves the disk to its callers. Text is parsed into lines, the `Host` section
 * with the id is located, and its lines are edited and printed together with the untouched rest.
 * Adding and updating share projectFields, so both write the same set of directives.
 * applyDirective and applyAuthMarker edit the array they are given in place, which is why they
 * splice it instead of returning a new one.
 */
import { SshConfigError } from './configError'
import {
  type ConfigLine,
  hasOpenQuote,
  lineEndingOf,
  lineOf,
  printLines,
  readLines,
  serializeValue,
  splitWords,
} from './configText'

// The text of the file with the hosts that were added in the settings.

/** A file without this line isn't Marnu's, and stays as it is. */
const OWNERSHIP_MARKER = '# Hosts of Marnu: its settings change this file.'
/** Tells how Marnu logs in, where the directives alone would leave it open. */
export const AUTH_MARKER_PREFIX = '# marnu-login:'

/**
 * The id is the name on the `Host` line. The authMethod is stored in a marker comment, not in a
 * directive.
 */
export interface ManagedHost {
  readonly id: string
  readonly hostname: string
  readonly port: number
  readonly user: string
  readonly authMethod: 'key' | 'agent'
  readonly identityFile?: string | undefined
}

/** The text to build on. */
export function checkOwnership(text: string, path: string): string {
  // A missing, empty or blank file may be taken over: it starts anew with the marker alone.
  if (!text.trim()) return `${OWNERSHIP_MARKER}\n`
  const isOurs = readLines(text).some((line) => line.text.trim() === OWNERSHIP_MARKER)
  if (!isOurs) throw new SshConfigError('OWNERSHIP_REQUIRED', 'the file does not carry the marker of Marnu', path)
  return text
}

/** The text with one host more. */
export function prepareManagedHostAdd(host: ManagedHost, current: string, path: string): string {
  const text = checkOwnership(current, path)
  // A `Host a b` line takes both names, so neither `a` nor `b` can be added again.
  if (sectionsOf(parse(text, path)).some(({ names }) => names.includes(host.id))) {
    throw new SshConfigError('HOST_EXISTS', `host already exists in managed SSH config: ${host.id}`, path)
  }
  const end = lineEndingOf(text)
  // Without a line end after the last line, the new `Host` would run on in it.
  const next = `${text}${/[\r\n]$/.test(text) ? '' : end}${formatHostBlock(host, end)}`
  // The result is parsed once more so that a value that makes an unreadable line throws here
  // instead of reaching the file.
  parse(next, path)
  return next
}

export function updateHostText(host: ManagedHost, text: string, path: string): string {
  const lines = parse(text, path)
  const { from, to } = onlySection(lines, host.id, path)
  const section = lines.slice(from, to)
  // The section is a copy of the lines. Directives that projectFields doesn't name stay in it as
  // the file has them.
  projectFields(section, host, lineEndingOf(text))
  return printLines([...lines.slice(0, from), ...section, ...lines.slice(to)])
}

export function removeHostText(id: string, text: string, path: string): string {
  const lines = parse(text, path)
  const { from, to } = onlySection(lines, id, path)
  // The section reaches to the next `Host` or `Match`, so comments and blank lines in between go
  // with it.
  return printLines([...lines.slice(0, from), ...lines.slice(to)])
}

function formatHostBlock(host: ManagedHost, end: string): string {
  const section = [lineOf(`Host ${serializeValue(host.id)}`, end)]
  projectFields(section, host, end)
  return printLines(section)
}

function projectFields(section: ConfigLine[], host: ManagedHost, end: string): void {
  const { hostname, user, port, identityFile } = host
  // OpenSSH would fill in what looks like one of its tokens.
  const asItIs = (text: string | undefined) => text?.replaceAll('%', '%%')
  applyDirective(section, 'HostName', asItIs(hostname), end)
  applyDirective(section, 'User', user, end)
  // Port 22 is SSH's default: no line is written for it, and an existing one is dropped.
  applyDirective(section, 'Port', port === 22 ? undefined : String(port), end)
  applyDirective(section, 'IdentityFile', asItIs(identityFile), end)
  // Without an identity file the value is undefined, so this directive goes together with
  // IdentityFile.
  applyDirective(section, 'IdentitiesOnly', identityFile && 'yes', end)
  applyAuthMarker(section, host.authMethod, end)
}

/** Sets a directive of a section once; without a value it has none any more. */
export function applyDirective(section: ConfigLine[], name: string, value: string | undefined, end: string): void {
  const keyword = name.toLowerCase()
  // OpenSSH goes by the first value, so that line is kept and later duplicates are dropped. With
  // no value, no line is the first and all of them go.
  const first = value === undefined ? undefined : section.find((line) => line.keyword === keyword)
  const kept = section.filter((line) => line.keyword !== keyword || line === first)
  section.splice(0, section.length, ...kept)
  if (value === undefined) return
  if (!first) insertLine(section, section.length, lineOf(`  ${name} ${serializeValue(value)}`, end), end)
  else if (splitWords(first.args)[0] !== value) {
    // Only a differing value rewrites the line, with its indentation and line end kept: a tab and
    // `port 2200` become a tab and `Port 2222`. An equal value leaves the line untouched, quotes
    // included.
    const before = first.text.slice(0, first.text.length - first.text.trimStart().length)
    section[section.indexOf(first)] = lineOf(`${before}${name} ${serializeValue(value)}`, first.end)
  }
}

export function applyAuthMarker(section: ConfigLine[], marker: string, end: string): void {
  const others = section.filter(({ text }) => !text.trim().startsWith(AUTH_MARKER_PREFIX))
  section.splice(0, section.length, ...others)
  // The position is sought after the old markers are gone, since removing them shifts the lines.
  // The marker goes right above IdentityFile, or to the end of the section.
  const identity = section.findIndex(({ keyword }) => keyword === 'identityfile')
  const line = lineOf(`  ${AUTH_MARKER_PREFIX} ${marker}`, end)
  insertLine(section, identity < 0 ? section.length : identity, line, end)
}

/** Behind the section's last words, not behind the blank lines that part it from the next one. */
function insertLine(section: ConfigLine[], wanted: number, line: ConfigLine, end: string): void {
  let place = wanted
  // In a section of `Host`, `Port` and two blank lines, a wanted place of 4 moves back to 2, just
  // below `Port`. It stops at 1, so that nothing gets above the `Host` line.
  while (place > 1 && !section[place - 1]?.text.trim()) place--
  const before = section[place - 1]
  // The last line of a file may have no line end; without one, the new line would be joined to it.
  if (before && !before.end) section[place - 1] = { ...before, end }
  section.splice(place, 0, line)
}

/**
 * `from` is the index of the `Host` line; `to` is the index after the section's last line.
 */
interface Section {
  readonly names: readonly string[]
  readonly from: number
  readonly to: number
}

/** The `Host` sections, each from its first line to the next section. */
function sectionsOf(lines: readonly ConfigLine[]): readonly Section[] {
  const starts = lines.flatMap(({ keyword }, index) => (keyword === 'host' || keyword === 'match' ? [index] : []))
  return starts.flatMap((from, index) => {
    const line = lines[from]
    // A `Match` ends the section before it but is not returned as one itself.
    if (line?.keyword !== 'host') return []
    return [{ names: splitWords(line.args), from, to: starts[index + 1] ?? lines.length }]
  })
}

function onlySection(lines: readonly ConfigLine[], id: string, path: string): Section {
  const [found, another] = sectionsOf(lines).filter(({ names }) => names.includes(id))
  // A section that also names other hosts is refused, since a change for one would hit them as
  // well. The same goes for an id that stands in two sections.
  if (!found || another || found.names.length > 1) {
    throw new SshConfigError('HOST_NOT_FOUND', `managed SSH host not found or ambiguous: ${id}`, path)
  }
  return found
}

function parse(text: string, path: string): readonly ConfigLine[] {
  const lines = readLines(text)
  // Blank lines and comments have no keyword and pass. A directive needs arguments, with every
  // quote closed.
  const wrong = lines.findIndex(({ keyword, args }) => keyword && (!args || hasOpenQuote(args)))
  if (wrong < 0) return lines
  throw new SshConfigError('SSH_CONFIG_SYNTAX', `line ${wrong + 1} cannot be read`, path)
}
