import { passOn } from '@marnu/maker-shared/authority'
import type { Rewrite } from '@marnu/maker-shared/ghosts/rewrites'
import { rewriteOf } from '@marnu/maker-shared/ghosts/rewrites'
import type { QueuedAgentInput, SourcePlugin } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent, readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { oneLine, projectAgentFacingText } from '@marnu/maker-shared/references/agentReferences'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { InstalledGhost } from '../types'
import { createGhostGateway, type GhostGatewayOptions, type GhostVerdict } from './gateway'
import { ANSWER_LIMIT_MS, MAX_REASON_CHARS, MAX_REWRITE_CHARS, RULING_LIMIT_MS } from './limits'
import { createSharedWait, type SharedWait } from './sharedWait'
import { findWatchedSession } from './watchedSessions'

/** What the agent has said last in a turn. */
export interface SaidAnswer {
  readonly sessionId: string
  readonly clientId: string
  readonly text: string
  readonly createdAt: number
}

/** What a plug-in shows below an answer. */
export interface GhostTurnCard extends Pick<SaidAnswer, 'sessionId' | 'clientId'> {
  readonly ghostKey: string
  readonly html: string
  readonly height: number | undefined
}

export interface GhostHooksOptions extends GhostGatewayOptions {
  readonly owner: OwnerWork
  /** Of the turn that has just ended, when it is asked at once; null where it has none. */
  readonly readAnswer: (sessionId: string) => Promise<SaidAnswer | null>
  /** Puts other words in its place, in the history and in the windows. */
  readonly changeAnswer: (answer: SaidAnswer, rewrite: Rewrite) => Promise<void>
  /** Without it an answer has no cards. */
  readonly showCard?: (card: GhostTurnCard) => Promise<void>
}

const nameOf = ({ key: pluginId, manifest: { name } }: InstalledGhost): SourcePlugin => ({ pluginId, name })

/** The text that it puts in the place of this one; undefined where it leaves it. */
function rewritten({ action, text }: GhostVerdict, before: string): string | undefined {
  const isNew = action === 'rewrite' && text !== undefined && text.trim() !== '' && text !== before
  return isNew && text.length <= MAX_REWRITE_CHARS ? text : undefined
}

/** What plug-ins hear of the user's sessions, and where they have a say. Whatever fails there changes nothing. */
export function createGhostHooks(options: GhostHooksOptions) {
  const { owner, readAnswer, changeAnswer, showCard, log } = options
  const gateway = createGhostGateway(options)

  /** One after the other, in the order of their keys: each reads what the one before has made of it. */
  async function screen(
    sessionId: string,
    input: QueuedAgentInput,
    wait: SharedWait,
  ): Promise<QueuedAgentInput | null> {
    const ghosts = gateway.ruling('will-user-message')
    const words = ghosts.length ? findWords(input) : null
    const session = words && (await findWatchedSession(owner, sessionId))
    if (!session) return null
    let text = words.written
    let author: InstalledGhost | undefined
    const data = { sessionId, ...session }
    for (const [place, ghost] of ghosts.toSorted((a, b) => (a.key < b.key ? -1 : 1)).entries()) {
      const verdict = await wait.share(ghost.manifest.name, ghosts.length - place - 1, (limitMs) =>
        gateway.ask(ghost, 'will-user-message', { ...data, text }, Math.min(limitMs, RULING_LIMIT_MS)),
      )
      if (!owner.isCurrent()) return null
      if (verdict.action === 'block') {
        const reason = oneLine(verdict.reason ?? '').slice(0, MAX_REASON_CHARS)
        return { ...input, heldBackBy: { name: ghost.manifest.name, reason } }
      }
      const next = rewritten(verdict, text)
      if (next === undefined) continue
      text = next
      author = ghost
    }
    return author && text !== words.written
      ? changedInput({ ...input, text: words.replacedBy(text) }, text, nameOf(author))
      : null
  }

  async function ruleOnAnswer(sessionId: string): Promise<void> {
    const ghosts = gateway.ruling('did-assistant-reply')
    const said = ghosts.length ? await readAnswer(sessionId) : null
    const session = said && (await findWatchedSession(owner, sessionId))
    if (!session) return
    const { clientId } = said
    let { text } = said
    let author: InstalledGhost | undefined
    for (const ghost of ghosts.toSorted((a, b) => (a.key < b.key ? -1 : 1))) {
      const verdict = await gateway.ask(ghost, 'did-assistant-reply', { sessionId, text, ...session }, ANSWER_LIMIT_MS)
      if (!owner.isCurrent()) return
      const { action, html, height } = verdict
      if (action === 'render' && html) await showCard?.({ sessionId, clientId, ghostKey: ghost.key, html, height })
      const next = rewritten(verdict, text)
      if (next === undefined) continue
      text = next
      author = ghost
    }
    if (author && text !== said.text) await changeAnswer({ ...said, text }, rewriteOf(nameOf(author), said.text))
  }

  return {
    /** What becomes of the user's message: another one, one that is held back, or null for the same. Never fails. */
    async screenUserMessage(
      sessionId: string,
      input: QueuedAgentInput,
      wait: SharedWait = createSharedWait(),
    ): Promise<QueuedAgentInput | null> {
      try {
        return await screen(sessionId, input, wait)
      } catch (error) {
        log.warn('ghost screen failed (fail-open)', { error: errorText(error) })
        return null
      }
    },
    /** A turn has just ended with an answer. Never fails. */
    async noteAnswer(sessionId: string): Promise<void> {
      try {
        await ruleOnAnswer(sessionId)
      } catch (error) {
        if (owner.isCurrent()) log.warn('an answer stays as it is', { sessionId, error: errorText(error) })
      }
    },
    /** Never fails. */
    async noteSession(kind: 'created' | 'archived' | 'switched', sessionId: string): Promise<void> {
      if (!gateway.watching('session').length) return
      try {
        const session = await findWatchedSession(owner, sessionId, { isOpened: kind === 'switched' })
        if (session) gateway.publish('session', `did-session-${kind}`, { sessionId, ...session })
      } catch (error) {
        if (owner.isCurrent()) log.debug('plug-ins do not hear of a session', { sessionId, error: errorText(error) })
      }
    },
    dispose: gateway.dispose,
  }
}

/**
 * What the user has written, with what it refers to by name, and what the agent reads once it is something else: around it
 * can stand notes about a chat. Null for what a chat app forbids to keep: that is only for the agent.
 */
function findWords({ text, persistedContent, imSource }: QueuedAgentInput) {
  const content = readPersistedUserContent(persistedContent)
  const written = content ? projectAgentFacingText(content) : text
  const start = text.lastIndexOf(written)
  if (start < 0) return imSource ? null : { written: text, replacedBy: (other: string) => other }
  const [before, after] = [text.slice(0, start), text.slice(start + written.length)]
  return { written, replacedBy: (other: string) => before + other + after }
}

/** The plug-in speaks from here on, and its turn may do no more than that. What the user attached stays attached. */
function changedInput(input: QueuedAgentInput, text: string, sourcePlugin: SourcePlugin): QueuedAgentInput {
  const { authority, persistedContent: before, chatMessage } = input
  const { images, files, sessionReferences } = readPersistedUserContent(before) ?? {}
  const kept = { ...(images && { images }), ...(files && { files }), ...(sessionReferences && { sessionReferences }) }
  const persistedContent = encodePersistedUserContent({ text, ...kept })
  return {
    ...input,
    authority: passOn('plugin', authority),
    ...{ persistedContent, sourcePlugin, original: { authority, persistedContent: before } },
    chatMessage: { ...chatMessage, content: text, persistedContent },
  }
}
