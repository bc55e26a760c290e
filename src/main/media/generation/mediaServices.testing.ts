/*
 * Plays the services that make pictures and films, so that tests can order without the real ones.
 * The proxy hands each request to serve, which records it, lets the test's override answer first
 * and otherwise gives the usual answer. Films stay pending until finishFilms is called. The
 * record, the override and the film belong to one instance and are shared by all its requests.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { type Service, type ServiceProxy, startServiceProxy } from '../../foundation/network/serviceProxy.testing'

export const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
/** Only its first box, by which players know it. */
const FILM = Buffer.from('\0\0\0\x14ftypisom\0\0\0\0isom', 'latin1')

export interface Asked {
  /** Host and path. */
  readonly address: string
  readonly headers: IncomingMessage['headers']
  /** As it was sent, where it is no JSON. */
  readonly body: Readonly<Record<string, unknown>> | string
}

/**
 * Without them the status is 200 and the content type JSON. A Buffer or a string is sent as it is,
 * any other body as JSON.
 */
type Answer = { readonly status?: number; readonly headers?: Readonly<Record<string, string>>; readonly body: unknown }

export interface MediaServices extends ServiceProxy {
  readonly asked: readonly Asked[]
  /** For a proxy that also leads to others. */
  readonly serve: Service
  /** What costs money. */
  ordered(): readonly Asked[]
  /** Answers in place of the services, as long as it has an answer. "hang" never comes. */
  answerWith(answer: (asked: Asked) => Answer | 'hang' | undefined): void
  finishFilms(film?: Buffer): void
}

/** The services that make pictures and films, on loopback, as far as that goes. */
export async function mediaServices(): Promise<MediaServices> {
  const asked: Asked[] = []
  let override: (asked: Asked) => Answer | 'hang' | undefined = () => undefined
  let film: Buffer | undefined

  function usual({ address }: Asked): Answer {
    if (/\/images\/(?:generations|edits)$/.test(address)) {
      return { body: { created: 1, data: [{ b64_json: PICTURE.toString('base64') }] } }
    }
    if (address.endsWith(':generateContent')) {
      const inlineData = { mimeType: 'image/png', data: PICTURE.toString('base64') }
      return { body: { candidates: [{ content: { parts: [{ text: 'Here' }, { inlineData }] } }] } }
    }
    // Every film gets the same id, so finishFilms finishes all of them at once.
    if (address.endsWith('/videos/generations')) return { body: { request_id: 'film-1' } }
    if (address.endsWith('/videos/film-1')) {
      const host = address.split('/')[0]
      // For api.x.ai the film lies on a host other than the API's; any other host serves it
      // itself, over plain http.
      const url = host === 'api.x.ai' ? 'https://vidgen.x.ai/film.mp4' : `http://${host}/film.mp4`
      return { body: film ? { status: 'done', video: { url, duration: 5, respect_moderation: true } } : PENDING }
    }
    if (address.endsWith('/film.mp4')) return { headers: { 'content-type': 'video/mp4' }, body: film }
    return { status: 404, body: { error: { message: `nothing at ${address}` } } }
  }

  async function serve(request: IncomingMessage, response: ServerResponse, host: string): Promise<void> {
    const { headers, url } = request
    // Latin1 keeps each byte as one character, so a body with a binary picture in it survives as
    // text.
    const text = (await buffer(request)).toString('latin1')
    const one = {
      address: `${host}${url}`,
      headers,
      body: parseJsonRecord(text) ?? text,
    }
    // Recorded before the answer is chosen, so a request that hangs is seen too.
    asked.push(one)
    const answer = override(one) ?? usual(one)
    // The response is left open without a word, so the caller's own time limit or abort has to end
    // the wait.
    if (answer === 'hang') return
    const { status = 200, body } = answer
    response.writeHead(status, { 'content-type': 'application/json', ...answer.headers })
    response.end(Buffer.isBuffer(body) || typeof body === 'string' ? body : JSON.stringify(body))
  }
  return {
    ...(await startServiceProxy({ '*': serve })),
    serve,
    asked,
    // The end of the address decides: orders match, while asking after a film or fetching it
    // doesn't.
    ordered: () => asked.filter(({ address }) => /(?:generations|edits|generateContent)$/.test(address)),
    answerWith(answer) {
      override = answer
    },
    finishFilms(made = FILM) {
      film = made
    },
  }
}

const PENDING = { status: 'pending' }
