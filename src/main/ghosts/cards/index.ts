/*
 * Takes cards from plug-ins, cleans, stores and pushes them to the page, and answers the page when
 * it lists cards, presses a button or reports a height. A card below a tool call needs that call
 * to have been noted first, when it started; a card below an answer comes in through
 * `showBelowMessage`. Both go through `show`, which limits how often one place is drawn, and then
 * `write`. Buttons are looked up in the stored html, so what the page sends is no more than a
 * choice among them.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { ghostPageChannels } from '@marnu/maker-shared/channels'
import { type GhostCard, ghostCardId, limitCardHeight } from '@marnu/maker-shared/ghosts/cards'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { refusal } from '../runtime/slots'
import type { GhostCalls, GhostRuntime, GhostSlots, InstalledGhost, InstalledGhosts } from '../types'
import { projectGhostCardActions } from './cardActions'
import { type CardRow, createCardStore } from './cardStore'
import { cleanCard } from './cleanCard'
import { CARD_EVERY_MS, MAX_CARD_ID_CHARS, MAX_KNOWN_CALLS } from './limits'

export interface GhostCardsOptions {
  readonly installed: Pick<InstalledGhosts, 'find'>
  readonly slots: GhostSlots
  readonly calls: Pick<GhostCalls, 'onStarted'>
  readonly runtime: Pick<GhostRuntime, 'spawn' | 'send'>
  readonly owner: Pick<OwnerWork, 'db' | 'push'>
  readonly router: Pick<Router, 'serve'>
  /** Puts the plug-in's own words into the session's queue. */
  readonly say: (sessionId: string, ghost: InstalledGhost, text: string) => Promise<void>
  /** Lets the plug-in act once, because the user has clicked. */
  readonly issueUserActionToken?: (ghostKey: string, sessionId: string) => string | null
  readonly log: Logger
  readonly now?: () => number
}

/**
 * Straight from the plug-in, hence `unknown`: `cleanCard` checks the html and `limitCardHeight`
 * takes the height.
 */
interface CardContent {
  readonly html: unknown
  readonly height?: unknown
}

/** A call whose card the plug-in may show and change, also after it has answered. */
interface KnownCall {
  readonly ghostKey: string
  readonly sessionId: string
  /** Under which the conversation shows the call. */
  readonly placeId: string
}

type Shown = { readonly ok: true; readonly cardId: string } | ReturnType<typeof refusal>

/** Cards that plug-ins show below the calls of their tools, and below answers. */
export function createGhostCards(options: GhostCardsOptions) {
  const { installed, slots, calls, runtime, owner, router, say, issueUserActionToken, log } = options
  const store = createCardStore(owner, options.now ?? Date.now)
  // By call id, in the order of arrival, which the removal of the oldest relies on.
  const known = new Map<string, KnownCall>()
  /** Cards that a plug-in has just shown, and what it shows there next. */
  const resting = new Map<string, { next?: CardContent; readonly isOver: Promise<Shown | undefined> }>()
  const ending = new AbortController()

  /** One that changes all the time is drawn now and then, and ends with its last state. */
  async function show(ghost: InstalledGhost, sessionId: string, placeId: string, content: CardContent): Promise<Shown> {
    const id = ghostCardId(sessionId, placeId)
    // The plug-in is part of the key, so two of them at one place do not overwrite each other's
    // waiting content. Which of them has the place is decided by the store.
    const place = `${ghost.key} ${id}`
    const rest = resting.get(place)
    if (rest) {
      // Replaces what waited before. All callers during one pause share `isOver`, and so get the
      // answer for the last content, not for their own.
      rest.next = content
      return (await rest.isOver) ?? { ok: true, cardId: id }
    }
    const pause: { next?: CardContent; isOver: Promise<Shown | undefined> } = { isOver: Promise.resolve(undefined) }
    pause.isOver = wait(CARD_EVERY_MS, undefined, { signal: ending.signal, ref: false })
      .then(() => {
        // Must go before `show` is called again. Otherwise that call would find this pause and
        // wait for the very promise it is meant to settle.
        resting.delete(place)
        return pause.next && show(ghost, sessionId, placeId, pause.next)
      })
      .catch(() => refusal('UNAVAILABLE', 'The data owner leaves.'))
    // Set before anything is awaited, so that calls made at the same moment find the pause. Of 50
    // at once, the first is written now and the fiftieth after `CARD_EVERY_MS`; the 48 between are
    // dropped.
    resting.set(place, pause)
    return write(ghost, { id, sessionId, ...content })
  }

  async function write(
    { key, manifest }: InstalledGhost,
    { id, sessionId, html: given, height }: CardContent & Pick<CardRow, 'id' | 'sessionId'>,
  ): Promise<Shown> {
    // Links to the outside need exactly `true` in the manifest.
    const clean = cleanCard(given, manifest.card?.externalLinks === true)
    if (!clean.ok) {
      log.warn('a card of a plug-in is not shown', { ghost: key, sessionId, reason: clean.reason })
      return refusal('INVALID_REQUEST', clean.reason)
    }
    const row = { id, ghostKey: key, sessionId, html: clean.html, height: limitCardHeight(height) }
    try {
      // A false answer stops the card, but a thrown error does not: it is logged, and the card is
      // still pushed, though it may be gone from a later `list`.
      if (!(await store.upsertGhostCard(row))) return refusal('CONFLICT', 'Another plug-in shows a card there.')
    } catch (error) {
      log.warn('a card of a plug-in was not stored', { ghost: key, sessionId, error: errorText(error) })
    }
    const { animatedHtml } = clean
    // The moving version goes along with the push alone. The row given to the store has the still
    // html.
    const card: GhostCard = { ...row, ghostName: manifest.name, ...(animatedHtml && { animatedHtml }) }
    owner.push(ghostPageChannels.ghostCards.onChanged, card)
    return { ok: true, cardId: id }
  }

  slots.add('tool-card', async ({ ghost, message }): Promise<Shown> => {
    const { callId, html, height } = message
    if (!ghost.manifest.card) return refusal('PERMISSION_DENIED', 'The manifest of the plug-in declares no "card".')
    const call = typeof callId === 'string' ? known.get(callId) : undefined
    // An unknown call and one of another plug-in get the same answer, so a plug-in does not learn
    // that the id exists.
    if (!call || call.ghostKey !== ghost.key) {
      return refusal('NOT_FOUND', 'No conversation shows such a call of the plug-in.')
    }
    return show(ghost, call.sessionId, call.placeId, { html, height })
  })

  const stopServing = router.serve(ghostPageChannels.ghostCards, {
    async list(_caller, wanted) {
      const rows = await store.listOf(requireString(wanted, 'sessionId', { maxLength: 128 }))
      // What a plug-in has shown goes with it: nobody would answer its buttons.
      return rows.flatMap((row) => {
        const ghost = installed.find(row.ghostKey)
        return ghost?.enabled && ghost.manifest.card ? { ...row, ghostName: ghost.manifest.name } : []
      })
    },
    async press(_caller, wantedCard, wantedAction) {
      const row = await store.find(requireString(wantedCard, 'cardId', { maxLength: MAX_CARD_ID_CHARS }))
      const ghost = row && installed.find(row.ghostKey)
      if (!row || !ghost?.enabled || !ghost.manifest.card)
        throwIpcError('NOT_FOUND', 'the card has no plug-in any more')
      // Read from the cleaned html in the store, so a button that the card no longer has, or has
      // disabled, cannot be pressed.
      const action = projectGhostCardActions(row.html, false).find(({ id }) => id === wantedAction)
      if (!action || action.disabled) throwIpcError('INVALID_PARAMS', 'the card has no such button')
      const { sessionId, id: cardId } = row
      // A button with a prompt ends here: its words go to the session, and the plug-in is neither
      // started nor told.
      if (action.prompt?.trim()) return say(sessionId, ghost, action.prompt)
      // The plug-in may not be running, so it is started before `send`, which can still answer
      // false.
      const spawned = await runtime.spawn(ghost.key)
      if (!spawned.ok) throwIpcError('UNSUPPORTED_CAPABILITY', spawned.reason)
      const token = issueUserActionToken?.(ghost.key, sessionId)
      const message = { type: 'card-action', cardId, sessionId, action: action.id, ...(token && { token }) }
      if (!runtime.send(ghost.key, message)) throwIpcError('UNSUPPORTED_CAPABILITY', 'the plug-in is not running')
    },
    keepHeight(_caller, wantedCard, height) {
      // Other values are dropped without an error, and the page does not learn whether storing
      // worked.
      if (typeof height !== 'number' || !Number.isFinite(height)) return
      store
        .keepHeight(requireString(wantedCard, 'cardId', { maxLength: MAX_CARD_ID_CHARS }), limitCardHeight(height))
        .catch((error) => log.warn('the height of a card was not stored', { error: errorText(error) }))
    },
  })

  const stopFollowing = calls.onStarted(({ callId, ghostKey, sessionId, toolUseId }) => {
    // Without a session or a `toolUseId` there is no place for a card, so a later `tool-card` for
    // this call is answered with `NOT_FOUND`.
    if (!sessionId || !toolUseId || !installed.find(ghostKey)?.manifest.card) return
    known.set(callId, { ghostKey, sessionId, placeId: toolUseId })
    // One goes for each one too many: the 501st call pushes out the first. Setting a known id
    // again does not make it younger.
    const [oldest] = known.keys()
    if (known.size > MAX_KNOWN_CALLS && oldest) known.delete(oldest)
  })

  return {
    /** The card of a plug-in that has read an answer. */
    showBelowMessage: (ghost: InstalledGhost, sessionId: string, messageClientId: string, content: CardContent) =>
      show(ghost, sessionId, messageClientId, content),
    dispose() {
      // Ends the running pauses, so callers that still wait get the `UNAVAILABLE` refusal and
      // their last content is not written.
      ending.abort()
      stopServing()
      stopFollowing()
    },
  }
}
