/*
 * Makes the function through which Discord's REST interface is called with the bot's token. Each
 * request ends in parsed JSON, in a wait and another attempt after status 429, or in an error:
 * `FinalError` for a refused token, `DiscordError` for other refusals. Aborting `signal` ends a
 * running request as well as a wait.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { timeLimit } from '../../foundation/timeLimit'
import { FinalError } from '../socket'
import type { ImHost } from '../types'

const BASE = 'https://discord.com/api/v10'
const REQUEST_MS = 30_000
const MAX_WAIT_S = 60
/** A hundred messages with all that belongs to them. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024

/** An answer that says no. `code` is Discord's own, 0 without one. */
export class DiscordError extends Error {
  override readonly name = 'DiscordError'
  readonly status: number
  readonly code: number
  constructor(status: number, code: number, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export type DiscordRest = ReturnType<typeof createDiscordRest>

export function createDiscordRest({ network, t }: Pick<ImHost, 'network' | 't'>, token: string, signal: AbortSignal) {
  return async function ask<T>(method: string, path: string, body?: object | FormData): Promise<T> {
    for (let attempt = 1; ; attempt++) {
      // A form gets no content type here, because `fetch` has to add the boundary itself.
      const isForm = body instanceof FormData
      const response = await network.fetch(BASE + path, {
        method,
        headers: { authorization: `Bot ${token}`, ...(body && !isForm && { 'content-type': 'application/json' }) },
        ...(body && { body: isForm ? body : JSON.stringify(body) }),
        signal: AbortSignal.any([signal, timeLimit(REQUEST_MS)]),
      })
      const text = await readBoundedText(response, MAX_ANSWER_BYTES)
      // Success without a body, as after a 204, gives an empty object.
      if (response.ok) return (text ? JSON.parse(text) : {}) as T
      const { code, message, retry_after } = parseJsonRecord(text) ?? {}
      // With a code of its own it is about something else, such as a press that is too old.
      if (response.status === 401 && !code) throw new FinalError(t('im.failure.token'))
      // Only a 429 leads to a repeat; without a usable `retry_after` it waits one second.
      const pause = response.status === 429 ? Number(retry_after) || 1 : 0
      // With `retry_after` 0.5 it waits 600 ms, with 90 it fails at once. The fifth attempt is the
      // last.
      if (!pause || pause > MAX_WAIT_S || attempt === 5) {
        throw new DiscordError(response.status, Number(code) || 0, `${method} failed: ${message ?? response.status}`)
      }
      await wait(pause * 1000 + 100, undefined, { signal })
    }
  }
}
