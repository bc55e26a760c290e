import type { FromGhostLogic, ToGhostLogic } from '@marnu/maker-shared/ghosts/pageMessages'

/** Messages that come before the logic listens. */
const MAX_EARLY = 100

type Hear = (message: object) => unknown

/** What a plug-in's logic has beyond its other pages: it talks with the host. */
export function createLogicLink(tell: (message: FromGhostLogic) => void) {
  const hearers = new Set<Hear>()
  const early: object[] = []
  const waiting = new Map<number, (answer: unknown) => void>()
  let lastId = 0

  function send(message: unknown): Promise<unknown> {
    return new Promise((resolve) => {
      const id = ++lastId
      waiting.set(id, resolve)
      try {
        tell({ type: 'send', id, message })
      } catch (error) {
        waiting.delete(id)
        resolve({ ok: false, errorCode: 'INVALID_REQUEST', message: String(error) })
      }
    })
  }

  return {
    abilities: {
      /** Registers a function that gets each message of the host. The answer takes it away again. */
      onHostMessage(hear: Hear) {
        hearers.add(hear)
        for (const message of early.splice(0)) hear(message)
        return () => hearers.delete(hear)
      },
      /** Asks the host. A refusal is an answer as well. */
      send,
      node: {
        /** Asks the plug-in's program. */
        request: ({ method, params, ...rest }: { readonly method: string; readonly params?: unknown }) =>
          send({ ...rest, type: 'node-request', method, params }),
      },
    },
    hear(text: string): void {
      const heard: ToGhostLogic = JSON.parse(text)
      if (heard.type === 'answer') {
        waiting.get(heard.id)?.(heard.answer)
        waiting.delete(heard.id)
      } else if (hearers.size) {
        // One that throws keeps the message from nobody else, and is reported like every other error.
        for (const hear of hearers) queueMicrotask(() => hear(heard.message))
      } else if (early.length < MAX_EARLY) early.push(heard.message)
    },
  }
}
