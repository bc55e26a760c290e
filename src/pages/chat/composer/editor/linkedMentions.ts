/*
 * Translates between chips that carry a link and the references that are sent along with a
 * message. Going out, referenceOf parses the link by its kind and adds the label and the range in
 * the text; coming back, mentionOf builds the link again from the reference. The label isn't part
 * of that way back, so the caller supplies it.
 */
import {
  browserTabHref,
  desktopWindowHref,
  parseBrowserTabReferenceHref,
  parseDesktopWindowReferenceHref,
  parsePluginHref,
  parseSessionHref,
  pluginHref,
  sessionHref,
} from '@marnu/maker-shared/references/hrefs'
import type { AgentInputReference, TextRange } from '@marnu/maker-shared/userContent'

/** What a message names by a link instead of a path. */
const LINKED_KINDS = ['session', 'browser-tab', 'desktop-window', 'plugin'] as const
export type LinkedKind = (typeof LINKED_KINDS)[number]

/**
 * Takes any value, since the attributes of a node are untyped, and narrows it for referenceOf.
 */
export const isLinked = (kind: unknown): kind is LinkedKind => LINKED_KINDS.some((one) => one === kind)

interface LinkedMention {
  readonly kind: LinkedKind
  readonly path: string
  readonly label: string
}

/** What the agent is told of it. Null for a link that names nothing. */
export function referenceOf({ kind, path, label }: LinkedMention, range: TextRange): AgentInputReference | null {
  if (kind === 'browser-tab') {
    const tab = parseBrowserTabReferenceHref(path)
    // A link that can't be parsed gives null, which passes straight through.
    return tab && { kind, ...tab, title: label, ...range }
  }
  if (kind === 'desktop-window') {
    const window = parseDesktopWindowReferenceHref(path)
    return window && { kind, ...window, title: label, ...range }
  }
  if (kind === 'plugin') {
    const ghostKey = parsePluginHref(path)
    return ghostKey === null ? null : { kind, ghostKey, name: label, ...range }
  }
  const target = parseSessionHref(path)
  if (!target) return null
  const { sessionId, messageClientId } = target
  // One chip kind covers both: the link alone decides whether a whole session or a single message
  // is meant. For a message the label is sent as its text.
  return messageClientId === null
    ? { kind: 'session', sessionId, title: label, ...range }
    : { kind: 'message', sessionId, messageClientId, text: label, ...range }
}

/** The same way back. Undefined for what the composer can't name. */
export function mentionOf(reference: AgentInputReference): Omit<LinkedMention, 'label'> | undefined {
  switch (reference.kind) {
    case 'session':
    // Both become a session chip, and the link keeps the difference.
    case 'message':
      return { kind: 'session', path: sessionHref(reference) }
    case 'browser-tab':
      return { kind: 'browser-tab', path: browserTabHref(reference) }
    case 'desktop-window':
      return { kind: 'desktop-window', path: desktopWindowHref(reference) }
    case 'plugin':
      return { kind: 'plugin', path: pluginHref(reference.ghostKey) }
    default:
      return undefined
  }
}
