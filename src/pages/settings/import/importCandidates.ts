/*
 * Turns the flat list of past sessions into what the import page shows. Grouping gathers project
 * sessions under a normalised folder and leaves the others as groups of one; filtering narrows the
 * flat list by agent, placement and words. Both read their input without changing it, and they do
 * not depend on each other's order.
 */
import type { PastSession } from '@marnu/maker-shared/channels'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { foldCase, keywordsOf } from '@marnu/maker-shared/textMatches'

export interface CandidateGroup {
  readonly type: 'dialogue' | 'project'
  readonly key: string
  readonly items: readonly PastSession[]
  readonly updatedAtMs: number
}

/** As the list of sessions will show them: what belongs to a project together, the newest first. */
export function groupImportCandidates(candidates: readonly PastSession[]): readonly CandidateGroup[] {
  const dialogues: CandidateGroup[] = []
  const projects = new Map<string, PastSession[]>()
  for (const candidate of candidates) {
    // Without a usable folder the key is an empty string, which is falsy, so such a session
    // becomes a dialogue even though its bucket says project.
    const project = candidate.sidebarBucket === 'project' && projectKeyOf(candidate.projectDir)
    const known = project && projects.get(project)
    if (known) known.push(candidate)
    else if (project) projects.set(project, [candidate])
    else {
      const { key } = candidate
      dialogues.push({ type: 'dialogue', key: `dialogue:${key}`, items: [candidate], updatedAtMs: timeOf(candidate) })
    }
  }
  const grouped = [...projects].map(([key, items]): CandidateGroup => {
    const sorted = items.toSorted((a, b) => timeOf(b) - timeOf(a))
    // The items are sorted already, so the first one carries the time of the whole group.
    return { type: 'project', key, items: sorted, updatedAtMs: sorted[0] ? timeOf(sorted[0]) : 0 }
  })
  // The sort is stable, so at equal times dialogues stay before projects.
  return [...dialogues, ...grouped].sort((a, b) => b.updatedAtMs - a.updatedAtMs)
}

/**
 * Trailing separators go, so that `/work/site/` and `/work/site` share one key. The lookbehind
 * wants another character before them, which keeps a bare `/` whole.
 */
const projectKeyOf = (folder: string) => projectFolderOf(folder).replace(/(?<=[^/\\])[/\\]+$/, '')

/**
 * An unreadable date parses to NaN, which would upset the comparisons; as 0 it sorts last.
 */
const timeOf = ({ updatedAt }: PastSession) => Date.parse(updatedAt) || 0

export const SOURCES = ['all', 'claude', 'codex', 'pi'] as const
export const PLACEMENTS = ['all', 'project', 'dialogue'] as const

export interface CandidateFilter {
  readonly source: (typeof SOURCES)[number]
  readonly placement: (typeof PLACEMENTS)[number]
  /** Words of the title or of the folder. */
  readonly query: string
}

export const NO_FILTER: CandidateFilter = { source: 'all', placement: 'all', query: '' }

export function filterCandidates(
  candidates: readonly PastSession[],
  { source, placement, query }: CandidateFilter,
): readonly PastSession[] {
  const words = keywordsOf(query)
  return candidates.filter(({ agent, sidebarBucket, title, projectDir }) => {
    // The filter says `claude` where the sessions say `claude-code`; the other names are the same
    // on both sides.
    if (source !== 'all' && agent !== (source === 'claude' ? 'claude-code' : source)) return false
    if (placement !== 'all' && placement !== (sidebarBucket === 'project' ? 'project' : 'dialogue')) return false
    // The line break keeps the end of the title and the start of the folder from forming a word
    // together. Without words the text is not built, and `every` on the empty list lets the
    // session pass.
    const text = words.length ? foldCase(`${title}\n${projectDir}`) : ''
    return words.every((word) => text.includes(word))
  })
}

/** An imported one only when it has gone on since. */
export const canBeImported = ({ sessionId, hasNews }: PastSession) => sessionId === null || hasNews
