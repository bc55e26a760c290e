/*
 * Lets programs that agents run ask the user for input and receive what was typed. Variables added
 * to a program's environment come from a part created on demand, which calls ask for each
 * question. That puts the question to the session under a fresh id and leaves a taker in a map;
 * the window submits its text with the same id, and the taker keeps it for ask to return.
 */
import { randomUUID } from 'node:crypto'
import { programInputChannels } from '@marnu/maker-shared/channels'
import type { ProgramQuestion } from '../agents/programInput'
import { requireString } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

const MAX_ANSWER_LENGTH = 4096

/** Passwords and the like that programs of agents need. They go from the window to the program, and nowhere else. */
export function connectProgramInput(core: Core, { agents, records, tools }: Sessions): void {
  const { router } = core
  const log = createLogger('program-input')
  const { questions } = records
  const programInput = createOnDemand(core)('program input', programInputChannels, async () => {
    const { createProgramInput } = await import('../agents/programInput')
    // Keyed by request id. An entry lasts until ask is over; text that comes after that finds no
    // taker, and submit returns false.
    const waiting = new Map<string, (typed: string) => void>()
    const stop = router.serve(programInputChannels, {
      programInput: {
        submit(_caller, requestId, text) {
          const take = waiting.get(requireString(requestId, 'requestId', { maxLength: 100 }))
          // Without a taker the optional call skips its argument too, so the text for an unknown
          // id is not even checked. An empty text is a valid answer.
          take?.(requireString(text, 'text', { allowEmpty: true, maxLength: MAX_ANSWER_LENGTH }))
          return take !== undefined
        },
      },
    })

    async function ask(sessionId: string, question: ProgramQuestion, signal: AbortSignal): Promise<string | undefined> {
      const requestId = randomUUID()
      const { prompt: purpose, program: site, isSecret } = question
      let typed: string | undefined
      // An answer and an abort both dismiss the question. The answer sets typed first, while an
      // abort leaves it undefined, which is how the caller tells "nothing entered" from an empty
      // answer.
      const withdraw = () => void questions.dismiss(sessionId, requestId, 'server_request_resolved')
      waiting.set(requestId, (text) => {
        typed = text
        withdraw()
      })
      signal.addEventListener('abort', withdraw)
      try {
        // The result of this call is not used: the text comes through the closure and is not
        // handed to the records of questions.
        await questions.ask(sessionId, { kind: 'input_handoff', requestId, purpose, site, program: { isSecret } })
        return typed
      } finally {
        waiting.delete(requestId)
        signal.removeEventListener('abort', withdraw)
      }
    }
    const input = createProgramInput({ ask, log })
    return {
      ...input,
      async dispose() {
        // New answers are cut off before the part behind them is taken down.
        stop()
        await input.dispose()
      },
    }
  })
  tools.addVariables(async ({ sessionId, isOnHost }) => {
    // From a host no program reaches this computer's socket.
    if (!sessionId || isOnHost) return {}
    try {
      return await (await programInput()).variablesFor(sessionId, await agents.userEnvironment())
    } catch (error) {
      // The variables are left out and the error stays here, so the environment is still put
      // together without them.
      log.warn('programs of a conversation can ask nobody', { sessionId, error })
      return {}
    }
  })
}
