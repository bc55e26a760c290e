import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import * as z from 'zod'
import type { Logger } from '../../foundation/types'
import type { ModelProxy, WantedModel } from '../../modelProxy/types'
import { createRunHost, type HostedTalk } from '../agents/line/runHost'
import { Talk } from '../agents/line/talk'
import type { RunTiming } from '../agents/line/types'
import { awayIdOf } from '../awayIds'
import type { PeerKey } from '../types'
import { MAX_BODY_BYTES, MAX_BODY_CHARS, MAX_SERVED, MODEL_TIMING } from './limits'

const unpack = promisify(gunzip)

export interface Admission {
  /** Ends an answer that is on its way. The other side hears the reason. */
  readonly signal?: AbortSignal
  /** Called once, with all that the request has used, as soon as it is over. */
  readonly noteUse?: (tokens: TokenCounts) => void
  /** Called when the request is over, whatever came of it. */
  readonly release?: () => void
}

export interface ModelServingOptions {
  /** Throws where this peer may not have that model now. The other side hears the message, and the error's `reason`. */
  readonly admit: (peer: PeerKey, wanted: WantedModel) => Admission | Promise<Admission>
  readonly answerOthers: ModelProxy['answerOthers']
  /** Requests that one device may have answered at the same time. */
  readonly maxOfOne?: number
  readonly log: Logger
  readonly timing?: Partial<RunTiming>
}

const modelRequest = z.object({
  agent: z.enum(AGENT_KINDS),
  sessionId: z.string().min(1).max(200),
  providerId: z.string().min(1).max(200),
  path: z.string().max(2048),
  headers: z.record(
    z.string().regex(/^[\w!#$%&'*+.^`|~-]{1,100}$/),
    z.union([z.string(), z.array(z.string()).max(20)]),
  ),
  body: z.string().max(MAX_BODY_CHARS),
})

/** Answers the model requests of agents that work on other computers, with the credentials of this one. */
export function createModelServing({ admit, answerOthers, maxOfOne, log, timing }: ModelServingOptions) {
  function serve(peer: PeerKey): HostedTalk {
    const gone = new AbortController()
    let isAsked = false
    const talk = new Talk({
      async answer(_, args, signal) {
        // Each has a run of its own, and a short one can unpack to very much: more at once would cost all memory.
        if (isAsked) throw new Error('one request was made already')
        isAsked = true
        return answer(peer, args, AbortSignal.any([signal, gone.signal]), talk)
      },
      hear() {},
    })
    return {
      talk,
      async end(reason) {
        const error = new Error(`the answer has ended: ${reason}`)
        gone.abort(error)
        talk.end(error)
      },
    }
  }

  async function answer(peer: PeerKey, args: unknown, wanted: AbortSignal, talk: Talk): Promise<null> {
    const { sessionId, body: packed, ...request } = modelRequest.parse(args)
    const body = await unpack(Buffer.from(packed, 'base64'), { maxOutputLength: MAX_BODY_BYTES })
    const model = modelOf(request.path, body)
    const { agent, providerId } = request
    const { signal: allowed, noteUse, release } = await admit(peer, { agent, providerId, model })
    let used: TokenCounts | undefined
    const signal = allowed ? AbortSignal.any([wanted, allowed]) : wanted
    try {
      signal.throwIfAborted()
      const answered = await answerOthers({
        ...{ ...request, body, model, signal, sessionId: awayIdOf(peer, sessionId) },
        noteUse: (tokens) => {
          used = tokens
        },
      })
      talk.tell('head', { status: answered.status, headers: answered.headers })
      for await (const chunk of answered.body) talk.tell('data', chunk.toString('base64'))
      return null
    } catch (error) {
      throw allowed?.aborted ? allowed.reason : error
    } finally {
      if (used) noteUse?.(used)
      release?.()
    }
  }

  const { runs: _, ...host } = createRunHost({
    ...{ begin: serve, maxRuns: MAX_SERVED, timing: { ...MODEL_TIMING, ...timing }, log },
    ...(maxOfOne !== undefined && { maxRunsOfOne: maxOfOne }),
  })
  return host
}

/** What the request itself says: by that it is answered. One that names two could get the one that was not admitted. */
function modelOf(path: string, body: Buffer): string {
  const named = /\/models\/([^/:?]+):/.exec(path)?.[1]
  const { model = named } = parseJsonRecord(body.toString('utf8')) ?? {}
  if (typeof model !== 'string' || !model || model.length > 200) throw new Error('the request names no model')
  if (named !== undefined && named !== model) throw new Error('the request names two models')
  return model
}
