import { isNumber } from './numbers'
import type { PageFields } from './protocol'

const TRUNCATED = '\n\n[...TRUNCATED - page too large]'

/** What a name in a snapshot stands for. */
export interface SnapshotRef {
  readonly role: string
  readonly name?: string
  /** Which of several with the same role and name, from 0. */
  readonly nth?: number
  /** The thing itself carries the name, in `MARK`. */
  readonly domMarker?: boolean
}
export type SnapshotRefs = ReadonlyMap<string, SnapshotRef>

export interface SnapshotOptions {
  /** Only what can be clicked or written in, as a flat list. */
  readonly interactive?: boolean
  /** Without containers that say nothing. */
  readonly compact?: boolean
  /** From 0, the top. */
  readonly maxDepth?: number
}

/** As a request names them. */
export const optionsIn = ({ interactive, compact, maxDepth }: PageFields): SnapshotOptions => ({
  interactive: interactive === true,
  compact: compact === true,
  ...(isNumber(maxDepth) && maxDepth >= 0 && { maxDepth }),
})

export interface BuiltSnapshot {
  readonly snapshot: string
  readonly refs: SnapshotRefs
}

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '))
export const INTERACTIVE_ROLES = words(
  'button checkbox combobox link listbox menuitem menuitemcheckbox menuitemradio option radio searchbox slider spinbutton switch tab textbox treeitem',
)
const CONTENT_ROLES = words(
  'alert alertdialog article blockquote cell code columnheader dialog figure gridcell heading img listitem main meter navigation progressbar region rowheader status',
)
const STRUCTURAL_ROLES = words(
  'application directory document generic grid group list menu menubar none presentation row rowgroup table tablist toolbar tree treegrid',
)
/** Whose text is what stands in them. */
export const FIELD_ROLES = words('textbox searchbox spinbutton combobox')

const EMPTY = '(empty)'
const NOTHING_INTERACTIVE = '(no interactive elements)'

interface ElementLine {
  readonly indent: string
  readonly depth: number
  readonly role: string
  readonly name: string
  readonly rest: string
}

/** Nothing for a line that is no element, such as the address of a link. */
function readLine(line: string): ElementLine | undefined {
  const [, indent = '', said = ''] = /^( *)- (.*)$/.exec(line) ?? []
  // What would mean something else in YAML stands in quotes.
  const quoted = /^'((?:[^']|'')*)'(.*)$/s.exec(said)
  const plain = quoted ? `${quoted[1]?.replaceAll("''", "'")}${quoted[2]}` : said
  const [, role, name = '', rest = ''] = /^([\w-]+)(?: "((?:[^"\\]|\\.)*)")?(.*)$/s.exec(plain) ?? []
  if (role === undefined) return undefined
  return { indent, depth: depthOf(line), role: role.toLowerCase(), name: unescaped(name), rest }
}

const depthOf = (line: string): number => Math.floor((/^ */.exec(line)?.[0].length ?? 0) / 2)
const unescaped = (name: string) => name.replace(/\\(.)/g, '$1')
const quote = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`

/** Counts things that look the same. */
export class RefTracker {
  readonly #refs = new Map<string, SnapshotRef & { readonly nth: number }>()
  readonly #counts = new Map<string, number>()

  add(ref: string, role: string, name: string, domMarker = false): number {
    const key = keyOf(role, name)
    const nth = this.#counts.get(key) ?? 0
    this.#counts.set(key, nth + 1)
    this.#refs.set(ref, { role, ...(name && { name }), nth, ...(domMarker && { domMarker }) })
    return nth
  }

  /** Whatever is the only one of its kind needs no number. */
  refs(): SnapshotRefs {
    return new Map(
      [...this.#refs].map(([ref, { nth, ...about }]) => [
        ref,
        this.#counts.get(keyOf(about.role, about.name ?? '')) === 1 ? about : { ...about, nth },
      ]),
    )
  }
}

const keyOf = (role: string, name: string) => `${role} ${name}`

/** Names the things of a page that has none for them. */
export function buildRoleSnapshot(text: string, options: SnapshotOptions = {}): BuiltSnapshot {
  const tracker = new RefTracker()
  let count = 0
  return build(text, options, tracker, (line) => {
    const { indent, role, name, rest } = line
    if (!INTERACTIVE_ROLES.has(role) && !(CONTENT_ROLES.has(role) && name)) return undefined
    const ref = `e${++count}`
    const nth = tracker.add(ref, role, name)
    const mark = nth ? ` [nth=${nth}]` : ''
    const shownRest = options.interactive && !rest.includes('[') ? '' : rest
    return `${options.interactive ? '' : indent}- ${role}${name && ` ${quote(name)}`} [ref=${ref}]${mark}${shownRest}`
  })
}

/** The names stand there already. */
export function buildAiSnapshot(text: string, options: SnapshotOptions = {}): BuiltSnapshot {
  const refs = new Map<string, SnapshotRef>()
  const built = build(text, options, new RefTracker(), ({ role, name, rest }) => {
    const ref = refIn(rest)
    if (ref) refs.set(ref, { role, ...(name && { name }) })
    return options.interactive ? `- ${role}${name && ` ${quote(name)}`}${rest}` : undefined
  })
  return { ...built, refs }
}

const refIn = (text: string): string | undefined => /\[ref=([\w-]{1,50})\]/.exec(text)?.[1]

function build(
  text: string,
  { interactive, compact, maxDepth = Number.POSITIVE_INFINITY }: SnapshotOptions,
  tracker: RefTracker,
  rewrite: (line: ElementLine) => string | undefined,
): BuiltSnapshot {
  const kept = text.split('\n').flatMap((line) => {
    if (depthOf(line) > maxDepth) return []
    const element = readLine(line)
    if (!element) return interactive ? [] : [line]
    if (interactive && !INTERACTIVE_ROLES.has(element.role)) return []
    if (compact && saysNothing(element)) return []
    return [rewrite(element) ?? line]
  })
  const snapshot = kept.join('\n').trim() ? kept.join('\n') : interactive ? NOTHING_INTERACTIVE : EMPTY
  return { snapshot: compact && kept.length ? compactSnapshotTree(snapshot) || EMPTY : snapshot, refs: tracker.refs() }
}

/** A container that has neither a name nor a text, and that nobody would click. */
const saysNothing = ({ role, name, rest }: ElementLine): boolean =>
  STRUCTURAL_ROLES.has(role) && !name && !/: ./.test(rest) && !rest.includes('[cursor=pointer]')

/** Keeps what has a name or a text, and what such things lie in. */
export function compactSnapshotTree(text: string): string {
  const lines = text.split('\n')
  const leadsToRef = (at: number) => {
    const depth = depthOf(lines[at] ?? '')
    for (let next = at + 1; next < lines.length; next++) {
      const line = lines[next] ?? ''
      if (depthOf(line) <= depth) return false
      if (line.includes('[ref=')) return true
    }
    return false
  }
  return lines
    .filter((line, at) => line.includes('[ref=') || (line.includes(':') && !line.endsWith(':')) || leadsToRef(at))
    .join('\n')
}

export const HIDDEN = '[hidden]'

/** Takes out what stands in fields: what the page's reader may not see, or all of it. */
export function hideFieldTexts(text: string, isHidden: (value: string) => boolean): string {
  return text
    .split('\n')
    .map((line) => {
      const element = readLine(line)
      const value = element && FIELD_ROLES.has(element.role) && /^[^:]*: (.+)$/.exec(element.rest)?.[1]
      if (!value || !isHidden(plainValue(value))) return line
      return `${line.slice(0, line.length - value.length)}${HIDDEN}`
    })
    .join('\n')
}

function plainValue(value: string): string {
  if (!value.startsWith('"')) return value
  try {
    return String(JSON.parse(value))
  } catch {
    return value
  }
}

export interface SnapshotStats {
  readonly lines: number
  readonly chars: number
  readonly refs: number
  readonly interactive: number
}

export const statsOf = (snapshot: string, refs: SnapshotRefs): SnapshotStats => ({
  lines: snapshot.split('\n').length,
  chars: snapshot.length,
  refs: refs.size,
  interactive: [...refs.values()].filter(({ role }) => INTERACTIVE_ROLES.has(role)).length,
})

/** The text of a page as far as its reader wants it. */
export function cutSnapshot(whole: string, refs: SnapshotRefs, wanted: unknown) {
  const maxChars = isNumber(wanted) && wanted >= 1 ? Math.floor(wanted) : undefined
  const isTooLong = maxChars !== undefined && whole.length > maxChars
  const snapshot = isTooLong ? `${whole.slice(0, maxChars)}${TRUNCATED}` : whole
  return { snapshot, stats: statsOf(snapshot, refs), ...(isTooLong && { truncated: true }) }
}
