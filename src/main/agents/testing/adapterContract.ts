/*
 * Runs one set of vitest cases against whatever agent `open` supplies, and checks it from two
 * sides: by the events its session reports, and by what the scripted model was asked and whether
 * the tool did its work. Each case opens its own agent through `begin`, which starts a session and
 * wraps it in a ReadConversation that collects events from then on. The user texts SAY, TOOL and
 * SLOW pick the model's answer. Cleanups run newest first, so a session is closed before the agent
 * that it belongs to.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { type AgentEvent, isTerminalTurnEvent } from '@marnu/maker-shared/agentEvents'
import { authorityOf } from '@marnu/maker-shared/authority'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { describe, expect, it } from 'vitest'
import { freshHome, until } from '../../../../e2e/support/app'
import type { Answer, Rule } from '../../../../e2e/support/modelServer'
import type { AgentAdapter, AgentStartOptions } from '../../engine/types'
import { nextConversationId } from '../../foundation/conversationIds'
import { closeAfterTest, dataOf, ReadConversation, readText } from './conversation'

/** An agent that answers as `contractRules` say. */
export interface ContractAgent {
  readonly adapter: AgentAdapter
  readonly start: AgentStartOptions
  /** A second model that it can change to. */
  readonly otherModel: string
  /** The mode in which it asks nobody. */
  readonly freeMode: string
  /** What the model was asked last: its name, and all that it was told of the conversation. */
  lastRequest(): { readonly model: string; readonly text: string }
  /** Whether the tool of the rules has done its work since the last call. */
  toolHasRun(): boolean
  /** Ends the agent's program as a crash would, or stops it. */
  kill(signal?: 'SIGSTOP'): void
  close(): Promise<unknown>
}

/** The answers of a model that plays the contract. `runTool` calls a tool that asks for a permission. */
export const contractRules = (runTool: Answer): readonly Rule[] => [
  { toolResult: /^/, answer: { text: 'seen' } },
  { user: 'SAY', answer: { text: ['one ', 'two ', 'three'] } },
  { user: 'TOOL', answer: runTool },
  { user: 'SLOW', answer: { text: Array.from({ length: 200 }, (_, index) => `${index} `), delayMs: 50 } },
]

/**
 * What the engine relies on, the same for every agent. `isToldOfSettings`: its program answers each change of its settings,
 * and does not just get them with the next message.
 */
export function describeAdapterContract(
  name: string,
  open: () => Promise<ContractAgent>,
  { isToldOfSettings = true } = {},
): void {
  async function converse(agent: ContractAgent, more: Partial<AgentStartOptions> = {}) {
    return new ReadConversation(await agent.adapter.startSession({ ...agent.start, ...more }))
  }

  async function begin(more?: Partial<AgentStartOptions>) {
    const agent = await open()
    // Registered before the session starts, so the agent is closed even when `startSession`
    // rejects.
    closeAfterTest(agent.close)
    return { agent, conversation: await converse(agent, more) }
  }

  // `ended` gives a turn up after 15 seconds, so a single stuck turn fails there and not at these
  // 40.
  describe(`${name} as the engine drives it`, { timeout: 40_000 }, () => {
    it('streams an answer and ends the turn once', async () => {
      const { agent, conversation } = await begin()
      const { session, events } = conversation
      expect([session.id, session.agentKind, session.isTurnRunning()]).toEqual([
        agent.start.sessionId,
        agent.adapter.kind,
        false,
      ])
      const turn = await conversation.turn('SAY')
      expect(readText(turn)).toEqual(['one two three'])
      expect(turn.at(-1)).toMatchObject({ type: 'done', source: agent.adapter.kind, data: { status: 'completed' } })
      expect(session.isTurnRunning()).toBe(false)
      expect(session.requestSessionId).toBeTruthy()
      await conversation.turn('SAY')
      expect(countEnds(events)).toBe(2)
    })

    it('asks before it runs a tool, and keeps to the answer', async () => {
      const { agent, conversation } = await begin()
      const asked: InteractionRequest[] = []
      for (const behavior of ['deny', 'allow'] as const) {
        conversation.session.setInteractionResolver(async (request) => {
          asked.push(request)
          return { kind: 'permission', behavior }
        })
        const turn = await conversation.turn('TOOL')
        // Reading the flag also clears it, so each round sees only its own turn: false after deny,
        // true after allow.
        expect(agent.toolHasRun()).toBe(behavior === 'allow')
        const begun = dataOf(turn, 'tool_use').map(({ toolUseId }) => toolUseId)
        expect(begun).toHaveLength(1)
        // A denied call must be finished too: its one id has to come back in a tool_result, as for
        // an allowed one.
        expect(dataOf(turn, 'tool_result').flatMap(({ toolUseIds }) => toolUseIds)).toEqual(begun)
      }
      expect(asked.map(({ kind }) => kind)).toEqual(['permission', 'permission'])
      expect(new Set(asked.map(({ requestId }) => requestId)).size).toBe(2)
    })

    it('uses no tool in a turn that may only answer in words, whoever allows it', async () => {
      const { agent, conversation } = await begin()
      const { session, events } = conversation
      // The resolver allows whatever is asked, so only the rights given to `send` can keep the
      // visitor's turn from running the tool. The user's turn after it shows that the limit ends
      // with its turn.
      session.setInteractionResolver(async () => ({ kind: 'permission', behavior: 'allow' }))
      const ran: boolean[] = []
      for (const speaker of ['visitor', 'user'] as const) {
        const from = events.length
        await session.send({ type: 'user', content: 'TOOL' }, { rights: authorityOf(speaker) })
        await conversation.ended(from)
        ran.push(agent.toolHasRun())
      }
      expect(ran).toEqual([false, true])
    })

    it('stops in the middle of an answer and stays usable', async () => {
      const { conversation } = await begin()
      const { session, events } = conversation
      // No turn is running yet, so this abort must report nothing. An end event from it would also
      // spoil the count of 2 below, one cancelled turn and one completed.
      await session.abort()
      expect(events).toEqual([])
      await session.send({ type: 'user', content: 'SLOW' })
      await until('some text', async () => dataOf(events, 'text').length > 1)
      expect(session.isTurnRunning()).toBe(true)
      await session.abort()
      expect((await conversation.ended(0)).at(-1)).toMatchObject({ type: 'done', data: { status: 'cancelled' } })
      expect(readText(await conversation.turn('SAY'))).toEqual(['one two three'])
      expect(countEnds(events)).toBe(2)
    })

    it('ends a turn once whose program dies, and goes on with the conversation', async () => {
      const { agent, conversation } = await begin()
      const { session, events } = conversation
      await conversation.turn('SAY')
      const from = events.length
      await session.send({ type: 'user', content: 'SLOW' })
      // Looks only at events after `from`; the text of the first turn could otherwise let the kill
      // come before the slow answer has begun.
      await until('some text', async () => dataOf(events.slice(from), 'text').length > 1)
      agent.kill()
      expect((await conversation.ended(from)).at(-1)).toMatchObject({ type: 'error' })
      expect(session.isTurnRunning()).toBe(false)
      await conversation.turn('and now')
      // The last message was 'and now', so 'SAY' can only stand in the request if the earlier
      // conversation was carried over the crash.
      expect(agent.lastRequest().text).toContain('SAY')
      // One end each for the completed turn, the killed one and the one after it.
      expect(countEnds(events)).toBe(3)
    })

    it('takes another model, effort and mode for its next turn', async () => {
      const { agent, conversation } = await begin()
      const { session } = conversation
      await conversation.turn('SAY')
      // `setEffort` may be missing, and its effect is not checked here. A handle that leaves out
      // `setModel` fails at the expectation after it.
      await session.setEffort?.('high')
      await session.setModel?.(agent.otherModel)
      expect(session.model).toBe(agent.otherModel)
      await conversation.turn('SAY')
      expect(agent.lastRequest().model).toContain(agent.otherModel)
      // No resolver is set in this case, so the tool has to run by the mode alone.
      await session.setPermissionMode?.(agent.freeMode)
      await conversation.turn('TOOL')
      expect(agent.toolHasRun()).toBe(true)
    })

    it.runIf(isToldOfSettings)('is replaced when it does not answer a change of its settings', async () => {
      const { agent, conversation } = await begin()
      const { session } = conversation
      await conversation.turn('SAY')
      // SIGSTOP halts a real process without ending it, so no exit is reported and a request to it
      // stays unanswered. Both changes must still resolve, and the next turn must run with both.
      agent.kill('SIGSTOP')
      await Promise.all([session.setModel?.(agent.otherModel), session.setPermissionMode?.(agent.freeMode)])
      await conversation.turn('TOOL')
      expect(agent.lastRequest().model).toContain(agent.otherModel)
      expect(agent.toolHasRun()).toBe(true)
    })

    it('closes for good, and another session resumes what was said', async () => {
      const { agent, conversation } = await begin()
      const { session, hasEnded } = conversation
      await conversation.turn('SAY')
      // Two closes at once must both resolve, and the cleanup of ReadConversation closes a third
      // time.
      await Promise.all([session.close({ reason: 'test' }), session.close({ reason: 'test' })])
      // Waits until the session's event stream itself ends, which `close` has to bring about.
      await hasEnded
      expect(session.isTurnRunning()).toBe(false)
      const resumeSessionId = session.requestSessionId ?? ''
      const resumed = await converse(agent, { sessionInstanceId: 'instance-2', resumeSessionId })
      await resumed.turn('and now')
      expect(agent.lastRequest().text).toContain('SAY')
      expect(resumed.session.requestSessionId).toBe(resumeSessionId)
    })

    it('goes on elsewhere with what it has kept, under an id of its own', async () => {
      const { agent, conversation } = await begin()
      await conversation.turn('SAY')
      const packedId = conversation.session.requestSessionId ?? ''
      await conversation.session.close({ reason: 'test' })
      const folder = fs.mkdtempSync(path.join(freshHome(), 'packed-'))
      expect(await agent.adapter.packConversation?.(packedId, folder)).toBe(true)
      // An id that was never used gives false and does not throw.
      expect(await agent.adapter.packConversation?.(randomUUID(), folder)).toBe(false)

      const other = await open()
      closeAfterTest(other.close)
      const sdkSessionId = nextConversationId(packedId)
      const { workingDir } = other.start
      // Packed under the old id and unpacked under the new one, so both are passed: `packedId`
      // finds the data in the folder, `sdkSessionId` is what `resumeSessionId` names next.
      expect(await other.adapter.unpackConversation?.({ folder, packedId, sdkSessionId, workingDir })).toBe(true)
      const resumed = await converse(other, { resumeSessionId: sdkSessionId })
      expect(readText(await resumed.turn('and now'))).toEqual(['ok'])
      expect(other.lastRequest().text).toContain('SAY')
      expect(resumed.session.requestSessionId).toBe(sdkSessionId)
    })
  })
}

/**
 * An error that ends a turn counts here as well as a done.
 */
const countEnds = (events: readonly AgentEvent[]) => events.filter(isTerminalTurnEvent).length
