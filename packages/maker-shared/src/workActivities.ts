import type { CommandIntent } from './toolCalls/commandIntents'
import type { ToolDescriptor } from './toolCalls/toolDescriptors'

export type ToolExploration =
  { readonly kind: 'read'; readonly readKey?: string } | { readonly kind: 'search' } | { readonly kind: 'list' }

/** What a call looked at, when it only looked. */
export function explorationForDescriptor(
  descriptor: ToolDescriptor,
  intent: CommandIntent | undefined,
  allowCommand: boolean,
): ToolExploration | undefined {
  if (descriptor.kind === 'file' && descriptor.action === 'read') return readOf(descriptor.filePath)
  if (descriptor.kind === 'search') return { kind: 'search' }
  if (descriptor.kind !== 'command' || !allowCommand) return undefined
  const { action, path, target } = intent ?? descriptor.intent ?? {}
  if (action === 'read') return readOf(path ?? target, descriptor.cwd)
  return action === 'search' || action === 'list' ? { kind: action } : undefined
}

export interface RecentActivity {
  readonly exploration?: ToolExploration
  /** Something changed: a file that is read again is worth a line again. */
  readonly resetsReads: boolean
}

/** The last activities, oldest first; of the reads of one file only the latest counts. */
export function recentWorkActivities<Activity extends RecentActivity>(
  activities: readonly Activity[],
  limit: number,
): readonly Activity[] {
  const taken: Activity[] = []
  const seen = new Set<string>()
  for (const activity of activities.toReversed()) {
    if (taken.length >= limit) break
    if (activity.resetsReads) seen.clear()
    const readKey = activity.exploration?.kind === 'read' ? activity.exploration.readKey : undefined
    if (readKey && seen.has(readKey)) continue
    if (readKey) seen.add(readKey)
    taken.push(activity)
  }
  return taken.reverse()
}

/** One name for one file, however the agent wrote its path. */
function normalizeReadPath(path: string | undefined, cwd = ''): string | undefined {
  if (!path?.trim()) return undefined
  const isAbsolute = /^([a-z]:)?[\\/]/i.test(path)
  const parts: string[] = []
  for (const part of `${isAbsolute ? '' : `${cwd}/`}${path}`.replaceAll('\\', '/').split('/')) {
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  }
  return parts.join('/')
}

function readOf(path: string | undefined, cwd?: string): ToolExploration {
  const readKey = normalizeReadPath(path, cwd)
  return { kind: 'read', ...(readKey && { readKey }) }
}
