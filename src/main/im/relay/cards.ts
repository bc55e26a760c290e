/*
 * Shows an agent's questions as chat messages with buttons and carries the presses back to
 * `questions`. `output` writes a card through the relay and files it in `cards` under the id of
 * that operation. `press` finds the card by this id, turns the button's position back into its
 * real id and payload, and hands them on. `questions` gets a place in the chat only while the
 * session has an active task.
 */
import type { InteractionDecisionMessage } from '@marnu/slack-hook-protocol/tasks'
import { HOOK_FEATURE_TELEGRAM_CARD_OPS, type RelayProvider } from '@marnu/slack-hook-protocol/values'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { RELAY_CONTEXT } from '../core/conversations'
import { createQuestions, type QuestionsDeps } from '../core/questions'
import type { InteractiveCard, InteractiveCardButton, RichOutput } from '../types'
import type { RelayConnection } from './connection'
import { writeMessage } from './messageOps'
import type { Tasks } from './tasks'

interface Card {
  readonly requestId: string
  readonly messageId: string
  /**
   * Replaced with each update, so a press is judged by the buttons written last.
   */
  buttons: readonly InteractiveCardButton[]
}

interface CardDeps extends Pick<QuestionsDeps, 'records' | 'workingDirOf' | 't'> {
  readonly provider: RelayProvider
  readonly connection: () => RelayConnection | undefined
  readonly tasks: Pick<Tasks, 'activeIn'>
  readonly mayAllow: NonNullable<QuestionsDeps['mayAllow']>
  readonly setWaitsFor: (sessionId: string, waitsFor: string) => void
  readonly log: Logger
}

/** Shows in the chat what a task's turn asks, where the relay can. Elsewhere it waits for the desk. */
export function createCards({ provider, connection, tasks, mayAllow, setWaitsFor, log, ...deps }: CardDeps) {
  /** By the id with which each was sent. */
  const cards = new Map<string, Card>()
  // Sends whose cards may not be filed yet. `press` waits for them before it calls a card unknown.
  const underWay = new Set<Promise<unknown>>()

  // Buttons travel as their positions: three of them go out as "0", "1" and "2", while their real
  // ids and payloads stay here. A null `messageId` posts a new message, any other edits that one.
  const write = (requestId: string, { title, body, buttons }: InteractiveCard, messageId: string | null) =>
    writeMessage(connection(), {
      ...{ requestId, messageId, op: messageId === null ? 'send' : 'edit' },
      text: [title && `**${title}**`, body].filter(Boolean).join('\n\n'),
      buttons: buttons.map(({ label }, place) => ({ id: String(place), label })),
    })

  const output: RichOutput = {
    kind: 'rich-card',
    maxTextChars: 4000,
    async sendInteractiveCard(requestId, card) {
      const sending = write(requestId, card, null).then(({ opId, messageId }) => {
        cards.set(opId, { requestId, messageId, buttons: card.buttons })
        return { messageId: opId }
      })
      // This promise includes the filing in `cards`, so once it has settled the card can be found,
      // unless the send failed.
      underWay.add(sending)
      return sending.finally(() => underWay.delete(sending))
    },
    async updateInteractiveCard(opId, card) {
      const known = cards.get(opId)
      if (!known) return
      // The new buttons count before the edit has reached the chat, so a late press on an old
      // button is looked up among the new ones. A card without buttons is forgotten: later presses
      // and updates find nothing.
      known.buttons = card.buttons
      if (!card.buttons.length) cards.delete(opId)
      await write(known.requestId, card, known.messageId)
    },
    // Plain text bypasses `cards`, as it has nothing to press or update.
    sendText: (requestId, text) => write(requestId, { body: text, buttons: [] }, null),
    sendMarkdownText: (requestId, text) => output.sendText(requestId, text),
    startStreamingText: () => Promise.reject(new Error('the relay posts answers itself')),
    patchMarkdownCard: async () => {},
    sendFile: async () => ({ ok: false, reason: 'SEND_FAIL' }),
  }
  const place = { channel: provider, botContextId: RELAY_CONTEXT, scopeKey: '' }
  const questions = createQuestions({
    ...deps,
    ...{ mayAllow, log },
    connector: { channel: provider, botContextId: () => RELAY_CONTEXT, output, describe: () => ({}) },
    conversations: {
      async of(sessionId) {
        // On X everybody would read what the agent is about to do.
        if (provider === 'x' || !connection()?.has(HOOK_FEATURE_TELEGRAM_CARD_OPS)) return undefined
        // The id of the user's message serves as the user here. Without an active task the result
        // is undefined.
        const task = tasks.activeIn(sessionId)
        return task && { ...place, userId: task.userMessageId }
      },
    },
    onShown: async ({ sessionId }, waitsFor) => setWaitsFor(sessionId, waitsFor),
  })
  return {
    async press({ requestId, interactionId, buttonId }: InteractionDecisionMessage): Promise<void> {
      // Whoever is quick presses before the relay's word that the card has arrived is read.
      if (!cards.has(interactionId)) await Promise.allSettled(underWay)
      const card = cards.get(interactionId)
      // The pattern matters because `Number('')` is 0: without it an empty id would press the
      // first button. Anything but one to three digits becomes -1, and that, like a position past
      // the end, finds no button.
      const button = card?.buttons[/^\d{1,3}$/.test(buttonId) ? Number(buttonId) : -1]
      if (!card || card.requestId !== requestId || !button) {
        return void log.info('a button was pressed that is not there', { requestId, interactionId })
      }
      const { id, payload = {} } = button
      // Not awaited, so `press` resolves before the answer has counted, and a rejection ends in
      // the log.
      questions
        .press({
          ...{ channelName: 'telegram', senderId: requestId, chatId: requestId, messageId: interactionId },
          ...{ buttonId: id, payload },
        })
        .catch((error) => log.warn('an answer from the chat does not count', { error: errorText(error) }))
    },
    dispose(): void {
      questions.dispose()
      cards.clear()
    },
  }
}

export type Cards = ReturnType<typeof createCards>
