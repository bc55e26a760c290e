import { BrowserTabNotFoundError } from './errors'

/** What agents call a tab by. */
export interface TabNames {
  readonly targetId: string
  /** "t1" and so on; a number is never given twice. */
  readonly tabId: string
  readonly label?: string
  readonly suggestedTargetId: string
}

type Found =
  | { readonly ok: true; readonly targetId: string }
  | { readonly ok: false; readonly reason: 'not_found' }
  | { readonly ok: false; readonly reason: 'ambiguous'; readonly matches: readonly string[] }

/** By any of its names, or by the beginning of its id where that is clear. */
export function resolveTabTarget(input: string, tabs: readonly TabNames[]): Found {
  const wanted = input.trim()
  if (!wanted) return { ok: false, reason: 'not_found' }
  const named = tabs.find((tab) => [tab.targetId, tab.suggestedTargetId, tab.tabId, tab.label].includes(wanted))
  if (named) return { ok: true, targetId: named.targetId }
  const start = wanted.toLowerCase()
  const matches = tabs.map(({ targetId }) => targetId).filter((id) => id.toLowerCase().startsWith(start))
  const [only] = matches
  if (matches.length > 1) return { ok: false, reason: 'ambiguous', matches }
  return only === undefined ? { ok: false, reason: 'not_found' } : { ok: true, targetId: only }
}

export function requireTabTarget(input: string, tabs: readonly TabNames[]): string {
  const found = resolveTabTarget(input, tabs)
  if (found.ok) return found.targetId
  if (found.reason === 'not_found') throw new BrowserTabNotFoundError(input)
  throw new Error(`several tabs begin with "${input.trim()}": ${found.matches.join(', ')}`)
}

const MAX_LABEL_CHARS = 80

/** The names of one session's tabs. Its numbers only grow, also over restarts of the browser. */
export class TabRegistry {
  readonly #tabs = new Map<string, { readonly tabId: string; label?: string }>()
  #nextTabNumber = 1

  nameOf(targetId: string): TabNames {
    const known = this.#tabs.get(targetId) ?? { tabId: `t${this.#nextTabNumber++}` }
    this.#tabs.set(targetId, known)
    const { tabId, label } = known
    return { targetId, tabId, ...(label !== undefined && { label }), suggestedTargetId: label ?? tabId }
  }

  /** A label names one tab at most: another one that had it loses it. */
  label(targetId: string, wanted: string): void {
    const label = wanted.trim().replace(/\s+/g, ' ').slice(0, MAX_LABEL_CHARS)
    if (!label) return
    this.nameOf(targetId)
    for (const [id, tab] of this.#tabs) {
      if (id === targetId) tab.label = label
      else if (tab.label === label) delete tab.label
    }
  }

  forget(targetId: string): void {
    this.#tabs.delete(targetId)
  }
}
