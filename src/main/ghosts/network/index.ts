/*
 * Answers the `network-request` message of plug-ins. The handler counts the running requests of
 * each plug-in, `request` has `parseRequest` check the message, fills keys into headers and query,
 * hands all to `ask`, and reads the body up to a cap. What comes back passes the same `secrets`
 * object that filled the keys, since only that one knows what to hide. Two counts outlive a
 * request: `running` by plug-in, and `largeAnswers` for all plug-ins together. Both are given back
 * in `finally` blocks, so that a failure frees its place too.
 */
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { createLogger } from '../../foundation/logger'
import { timeLimit } from '../../foundation/timeLimit'
import type { GhostSlotRequest, GhostSlots, InstalledGhost } from '../types'
import { createSecretFilling, type ReadGhostSecret, SecretMissingError } from './fillSecrets'
import {
  LARGE_ANSWER_BYTES,
  MAX_ANSWER_BYTES,
  MAX_HEADER_LENGTH,
  MAX_HEADERS,
  MAX_LARGE_ANSWERS,
  MAX_REQUEST_BYTES,
  MAX_REQUESTS_AT_ONCE,
  MAX_URL_LENGTH,
  REQUEST_LIMIT_MS,
} from './limits'
import { type BodyGate, readBodyCapped } from './readBodyCapped'
import { type AskNamedHost, type GhostAnswer, GhostRequestError } from './requests'

export type { ReadGhostSecret, SecretAnswer, WantedSecret } from './fillSecrets'
export { type AskNamedHost, createNamedHostRequests, GhostRequestError } from './requests'

export interface GhostNetworkDeps {
  readonly slots: GhostSlots
  readonly ask: AskNamedHost
  /**
   * Asked once for each place in a request, with the host of the address that the plug-in gave,
   * not with that of a later redirect.
   */
  readonly readSecret: ReadGhostSecret
  /** Of the plug-in's connections: the user has named them. */
  readonly connectionHosts: (ghost: InstalledGhost) => readonly string[]
}

const refuse = (errorCode: string, message: string) => ({ ok: false, errorCode, message }) as const

const METHODS = new Set(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS'])
/** They would lead to another host than the one that was looked at, belong to the connection, or make an echo unreadable. */
const OWN_HEADERS = new Set([
  ...['host', 'accept-encoding', 'connection', 'content-length', 'expect', 'keep-alive', 'te', 'trailer'],
  ...['transfer-encoding', 'upgrade'],
])
/**
 * Takes the name in lower case, as the set holds it: `parseRequest` lowers it first.
 */
const isOwnHeader = (name: string) => OWN_HEADERS.has(name) || name.startsWith('proxy-')
/**
 * Tested on a type without parameters: `application/problem+json` is text, `image/png` is not and
 * goes out as Base64.
 */
const TEXTUAL = /^text\/|[/+](?:json|xml|javascript|x-www-form-urlencoded|graphql)$/

/** Lets plug-ins ask the hosts that they have named, with keys that they never see. */
export function addNetworkSlot({ slots, ask, readSecret, connectionHosts }: GhostNetworkDeps): void {
  const log = createLogger('ghosts')
  const running = new Map<string, number>()
  let largeAnswers = 0

  async function request({ ghost, message, signal: stopped }: GhostSlotRequest) {
    const wanted = parseRequest(message)
    if (!wanted.ok) return wanted
    const { url, method, headers: given, body, accountId, isBinary } = wanted
    // Aborted by either cause. The `catch` below tells them apart by looking at `stopped` first.
    const signal = AbortSignal.any([stopped, timeLimit(REQUEST_LIMIT_MS)])
    // An address that can't be parsed gives an empty host here. `ask` is what refuses it.
    const { hostname: host = '' } = URL.parse(url) ?? {}
    // One for each request, so that the values to hide are just those that this request has filled
    // in.
    const secrets = createSecretFilling((kind, key) =>
      readSecret(ghost, { kind, key, host, ...(accountId && { accountId }) }),
    )
    const gate = largeGate()
    let answer: GhostAnswer | undefined
    try {
      const headers = new Headers()
      for (const [name, value] of given) headers.append(name, await secrets.header(value))
      // `secretHeaders` is taken from the values as given: once they are filled, the places can't
      // be found any more.
      answer = await ask({
        ...{ url: await secrets.address(url), method, headers, body, signal },
        secretHeaders: given.flatMap(([name, value]) => (secrets.has(value) ? [name] : [])),
        hosts: ghost.manifest.network?.hosts ?? [],
        ownHosts: connectionHosts(ghost),
      })
      const { response } = answer
      const read = await readBodyCapped(response, MAX_ANSWER_BYTES, gate)
      // Returning here still runs the `finally` below, which closes the unread answer.
      if ('gateBusy' in read) return refuse('BUSY', 'too many large answers are being read: try again in a moment')
      const isText = !isBinary && TEXTUAL.test(typeOf(response))
      // Before the bytes are turned into text: in a Base64 body the key could no longer be found.
      const bytes = secrets.hideIn(read.bytes)
      return {
        ok: true,
        status: response.status,
        url: secrets.hide(answer.url),
        headers: Object.fromEntries([...response.headers].map(([name, value]) => [name, secrets.hide(value)])),
        body: bytes.toString(isText ? 'utf8' : 'base64'),
        encoding: isText ? 'utf8' : 'base64',
        truncated: read.truncated,
      }
    } catch (error) {
      // Hidden here too, because a refusal can name a host that a server has made out of the key.
      if (error instanceof GhostRequestError || error instanceof SecretMissingError) {
        return refuse(error.code, secrets.hide(error.message))
      }
      // Has to come before the next line: a stop aborts `signal` as well and would be told as a
      // timeout.
      if (stopped.aborted) return refuse('CANCELLED', 'the plug-in was stopped')
      if (signal.aborted) return refuse('TIMEOUT', `no answer within ${REQUEST_LIMIT_MS / 1000} seconds`)
      // Its text could repeat what was sent.
      log.warn('a request of a plug-in failed', { ghostKey: ghost.key, host, errorType: (error as Error).name })
      return refuse('UNREACHABLE', `the answer of ${host} broke off`)
    } finally {
      gate.release()
      await answer?.release()
    }
  }

  // One gate for one request. `isHeld` remembers whether this request has taken a place, so that
  // `release` is harmless after a small or refused answer and gives a place back only once.
  function largeGate(): BodyGate & { release(): void } {
    let isHeld = false
    return {
      thresholdBytes: LARGE_ANSWER_BYTES,
      // Looks and counts without an `await` between, so two answers can't take the same last
      // place. With three of four taken the next one gets in, and the one after it is refused.
      // Call it once per gate: a second place would not be given back.
      tryAcquire() {
        isHeld = largeAnswers < MAX_LARGE_ANSWERS
        if (isHeld) largeAnswers++
        return isHeld
      },
      release() {
        if (isHeld) largeAnswers--
        isHeld = false
      },
    }
  }

  slots.add('network-request', async (asked) => {
    const { key } = asked.ghost
    const count = running.get(key) ?? 0
    if (count >= MAX_REQUESTS_AT_ONCE) {
      return refuse('BUSY', `at most ${MAX_REQUESTS_AT_ONCE} requests at once`)
    }
    // Counted before the first `await`, so that requests sent in one go see each other.
    running.set(key, count + 1)
    try {
      // The `await` matters: without it the `finally` would free the place while the request still
      // runs.
      return await request(asked)
    } finally {
      // Read anew, since other requests have come and gone meanwhile and `count` is stale. At zero
      // the entry goes, so the map holds only plug-ins with something under way.
      const left = (running.get(key) ?? 1) - 1
      if (left) running.set(key, left)
      else running.delete(key)
    }
  })
}

/** Without a word of the server's, it is taken for text. */
const typeOf = ({ headers }: Response): string =>
  (headers.get('content-type') ?? 'text/').split(';', 1)[0]?.trim().toLowerCase() ?? ''

function parseRequest(message: GhostSlotRequest['message']) {
  const { url, method = 'GET', headers = {}, body, encoding = 'utf8', account, answer } = message
  const wrong = (what: string) => refuse('INVALID_REQUEST', what)
  // Only the length and that it is a text. Scheme, port and host are looked at by `ask`.
  if (typeof url !== 'string' || !url || url.length > MAX_URL_LENGTH) return wrong('url must be an https address')
  // `fetch` itself leaves some methods, such as `patch`, in lower case.
  const verb = typeof method === 'string' ? method.toUpperCase() : ''
  if (!METHODS.has(verb)) return wrong(`method must be one of ${[...METHODS].join(', ')}`)
  if (!isRecord(headers)) return wrong('headers must be an object of texts')
  const pairs = Object.entries(headers)
  if (pairs.length > MAX_HEADERS) return wrong(`at most ${MAX_HEADERS} headers`)
  const texts: (readonly [string, string])[] = []
  for (const [name, value] of pairs) {
    // A value with line ends passes here and is refused by `secrets.header`, once it is filled.
    if (!/^[\w!#$%&'*+.^`|~-]{1,128}$/.test(name) || typeof value !== 'string' || value.length > MAX_HEADER_LENGTH) {
      return wrong(`header ${JSON.stringify(name.slice(0, 64))} has no usable name or value`)
    }
    if (isOwnHeader(name.toLowerCase())) return wrong(`header "${name}" is set by the app`)
    texts.push([name, value])
  }
  if (body !== undefined && typeof body !== 'string') return wrong('body must be a text, or Base64 with its encoding')
  if (encoding !== 'utf8' && encoding !== 'base64') return wrong('encoding must be "utf8" or "base64"')
  // An empty body counts as none and is let through.
  if (body && (verb === 'GET' || verb === 'HEAD')) return wrong(`${verb} has no body`)
  // Before any of it is decoded: no character takes less than a byte, or in Base64 less than three quarters of one.
  if (body && body.length > MAX_REQUEST_BYTES * 1.4) return wrong(`body has more than ${MAX_REQUEST_BYTES} bytes`)
  const bytes = body ? Buffer.from(body, encoding) : undefined
  // The exact count. A text of 9 million characters is under the rough limit above, about 11.7
  // million, but over the 8388608 bytes allowed.
  if (bytes && bytes.length > MAX_REQUEST_BYTES) return wrong(`body has more than ${MAX_REQUEST_BYTES} bytes`)
  return {
    ...({ ok: true, url, method: verb, headers: texts, body: bytes } as const),
    accountId: textOf(account),
    isBinary: answer === 'base64',
  }
}
