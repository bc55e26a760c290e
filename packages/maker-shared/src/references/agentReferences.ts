import { isGhostKey } from '../ghosts/identity'
import { isRecord, parseJsonRecord } from '../records'
import type { AgentInputReference, BotHostSnapshot, PersistedUserContent } from '../userContent'
import { agentTextOf } from '../userTextParts'
import { isDesktopWindow, isPluginResource, isWebAddress, sessionHref } from './hrefs'
import { writeSessionLink } from './sessionLinks'

// What a message refers to: other tasks, tabs, windows, resources and bots. Each stands in the text as a stretch of its
// own, which the agent reads as a description and which is no word of the user.

type ReferenceKind = AgentInputReference['kind']
type Fields = Readonly<Record<string, unknown>>

interface KindRule {
  readonly name: string
  /** What must be there, by the name under which the agent is told it. */
  readonly ids: Readonly<Record<string, string>>
  readonly isSound?: (fields: Fields) => boolean
  readonly label: (fields: Fields) => unknown
}

const KINDS: Readonly<Record<ReferenceKind, KindRule>> = {
  session: { name: 'task', ids: { session_id: 'sessionId' }, label: ({ title }) => title },
  message: {
    name: 'message',
    ids: { session_id: 'sessionId', message_client_id: 'messageClientId' },
    label: ({ text }) => text,
  },
  project: { name: 'project', ids: { working_dir: 'workingDir' }, label: ({ name }) => name },
  'browser-tab': {
    name: 'browser tab',
    ids: { tab_id: 'tabId', url: 'url' },
    isSound: ({ url }) => isWebAddress(String(url)),
    label: ({ title, url }) => title ?? url,
  },
  'desktop-window': {
    name: 'desktop window',
    ids: { app: 'appName', pid: 'pid', window_id: 'windowId' },
    isSound: ({ pid, windowId }) => isDesktopWindow(Number(pid), Number(windowId)),
    label: ({ title, appName }) => title ?? appName,
  },
  'plugin-resource': {
    name: 'resource',
    ids: { plugin_id: 'ghostId', tool: 'tool', resource_id: 'resourceId' },
    isSound: ({ ghostId, tool, resourceId }) => isPluginResource(String(ghostId), String(tool), String(resourceId)),
    label: ({ label }) => label,
  },
  plugin: {
    name: 'plug-in to use',
    // As the tools call it that lead to plug-ins.
    ids: { ghost_id: 'ghostKey' },
    isSound: ({ ghostKey }) => isGhostKey(ghostKey),
    label: ({ name }) => name,
  },
  bot: { name: 'bot', ids: { bot_id: 'botId' }, label: ({ name }) => name },
}

/** Those that are well formed, in the order of the text and apart from each other. */
export function readAgentInputReferences(value: unknown, text: string): readonly AgentInputReference[] {
  let free = 0
  return (Array.isArray(value) ? value : []).filter((reference): reference is AgentInputReference => {
    if (!isRecord(reference) || !isWellFormed(reference)) return false
    const { start, end } = reference as { start: number; end: number }
    if (!Number.isInteger(start) || !Number.isInteger(end) || start < free || end <= start || end > text.length) {
      return false
    }
    free = end
    return true
  })
}

function isWellFormed(reference: Fields): boolean {
  const { kind } = reference
  const rule = typeof kind === 'string' && Object.hasOwn(KINDS, kind) && KINDS[kind as ReferenceKind]
  if (!rule) return false
  const hasIds = Object.values(rule.ids).every((field) => {
    const id = reference[field]
    return typeof id === 'number' || (typeof id === 'string' && id !== '')
  })
  return hasIds && (rule.isSound?.(reference) ?? true)
}

type WrittenText = Pick<PersistedUserContent, 'text' | 'quotesEncoded'> & { readonly agentReferences?: unknown }

/** The user's message as the agent reads it. */
export const projectAgentFacingText = (written: WrittenText): string => project(written, formatReference)

/** Only what the user has typed. */
export const projectLiteralUserText = (written: WrittenText): string => project(written, () => '').trim()

/** On paper: what is referred to by its name. */
export const projectReadableText = (written: WrittenText): string =>
  project(written, (reference) => describeAgentInputReference(reference) ?? formatReference(reference))

/** For the clipboard: whoever pastes it into a message refers to the same again. */
export const projectCopiedText = (written: WrittenText): string =>
  project(written, (reference) =>
    reference.kind === 'session' || reference.kind === 'message'
      ? writeSessionLink({ href: sessionHref(reference), title: describeAgentInputReference(reference) ?? '' })
      : formatReference(reference),
  )

/** The same of a stored message; null when it is not in the form that the composer writes. */
export function projectPersistedAgentFacingUserText(content: unknown): string | null {
  const stored = typeof content === 'string' ? parseJsonRecord(content) : isRecord(content) ? content : null
  if (typeof stored?.text !== 'string') return null
  const { text, quotesEncoded, agentReferences } = stored
  return projectAgentFacingText({ text, quotesEncoded: quotesEncoded === true, agentReferences })
}

function project(written: WrittenText, format: (reference: AgentInputReference) => string): string {
  const { text, quotesEncoded = false } = written
  const literal = (start: number, end?: number) => agentTextOf({ text: text.slice(start, end), quotesEncoded })
  let place = 0
  let projected = ''
  for (const reference of readAgentInputReferences(written.agentReferences, text)) {
    projected += literal(place, reference.start) + format(reference)
    place = reference.end
  }
  return projected + literal(place)
}

/** The line that stands for a reference in lists, or null. */
export function describeAgentInputReference(reference: AgentInputReference): string | null {
  return oneLine(KINDS[reference.kind].label({ ...reference })) || null
}

/** As in: [task "Fix the parser" (session_id: 42)] */
function formatReference(reference: AgentInputReference): string {
  const { name, ids } = KINDS[reference.kind]
  const label = describeAgentInputReference(reference)
  const fields: Fields = { ...reference }
  const facts = Object.entries(ids).map(([told, field]) => `${told}: ${oneLine(fields[field])}`)
  const host = reference.kind === 'bot' && readBotHostSnapshot(reference.hostSnapshot)
  if (host) {
    facts.push(`availability: ${host.availability}`, `activity: ${host.activity}`)
    facts.push(`active_delegations: ${host.activeDelegations}`, ...(host.reason ? [`reason: ${host.reason}`] : []))
  }
  return `[${name}${label ? ` "${quoted(label)}"` : ''} (${facts.join(', ')})]`
}

/** Others have written it: it must neither end its quotes nor name a file, which Claude Code would read without asking. */
const quoted = (label: string) => label.replaceAll('"', "'").replace(/(?<!\w)@/g, '＠')

const AVAILABILITIES = ['ready', 'degraded', 'failed', 'unverified', 'unavailable'] as const
const ACTIVITIES = ['working', 'idle', 'unknown'] as const
const MAX_DELEGATIONS = 10_000
const MAX_REASON_CHARS = 240

export function readBotHostSnapshot(value: unknown): BotHostSnapshot | null {
  if (!isRecord(value)) return null
  const availability = AVAILABILITIES.find((known) => known === value.availability)
  const activity = ACTIVITIES.find((known) => known === value.activity)
  const activeDelegations = Number.isSafeInteger(value.activeDelegations) ? Number(value.activeDelegations) : -1
  if (!availability || !activity || activeDelegations < 0 || activeDelegations > MAX_DELEGATIONS) return null
  const reason = typeof value.reason === 'string' && oneLine(value.reason).slice(0, MAX_REASON_CHARS)
  return { availability, activity, activeDelegations, ...(reason && { reason }) }
}

export const oneLine = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).replace(/\s+/g, ' ').trim() : ''
