import type { InstalledGhost } from '../types'

export interface WantedSecret {
  readonly kind: 'secret' | 'connection'
  readonly key: string
  /** Where it goes. Some secrets belong to one host only. */
  readonly host: string
  /** Of several logins; else the usual one. */
  readonly accountId?: string
}

export type SecretAnswer =
  | { readonly ok: true; readonly value: string }
  | { readonly ok: false; readonly errorCode: string; readonly message: string }

export type ReadGhostSecret = (ghost: InstalledGhost, wanted: WantedSecret) => Promise<SecretAnswer>

const PLACE = /\{\{(secret|connection):([\w.-]{1,64})\}\}/g
/** What can't be mistaken for other text in an answer. */
const SHORTEST_HIDDEN = 8
const HIDDEN = '••••••'
const BASIC = 'Basic '

export class SecretMissingError extends Error {
  readonly code: string

  constructor({ errorCode, message }: Extract<SecretAnswer, { ok: false }>) {
    super(message)
    this.code = errorCode
  }
}

/** Fills keys into the places that a plug-in has left for them, `{{secret:token}}`, and knows afterwards what they were. */
export function createSecretFilling(read: (kind: WantedSecret['kind'], key: string) => Promise<SecretAnswer>) {
  const filled = new Set<string>()

  async function fill(text: string, write: (value: string) => string = (value) => value): Promise<string> {
    const parts: string[] = []
    let end = 0
    for (const { 0: place, 1: kind, 2: key = '', index } of text.matchAll(PLACE)) {
      const answer = await read(kind as WantedSecret['kind'], key)
      if (!answer.ok) throw new SecretMissingError(answer)
      const written = write(answer.value)
      // Also as it stands in JSON, and in the name of a host.
      filled.add(answer.value).add(written).add(JSON.stringify(answer.value).slice(1, -1)).add(written.toLowerCase())
      parts.push(text.slice(end, index), written)
      end = index + place.length
    }
    return parts.join('') + text.slice(end)
  }

  return {
    has: (text: string) => text.search(PLACE) >= 0,
    /** In the query alone: a path can be kept and shown by every server on the way. */
    async address(url: string): Promise<string> {
      const query = url.indexOf('?')
      return query < 0 ? url : url.slice(0, query) + (await fill(url.slice(query), encodeURIComponent))
    },
    async header(value: string): Promise<string> {
      const text = await fill(value)
      // Others would end the header, and the client's complaint would show the key.
      if (!/^[\x20-\x7e\t]*$/.test(text)) {
        throw new SecretMissingError({
          ok: false,
          errorCode: 'SECRET_UNFIT',
          message: 'a header takes only ASCII text without line ends',
        })
      }
      // Name and key as a browser sends them. In Base64 there is no colon.
      if (!text.startsWith(BASIC) || !text.includes(':')) return text
      const encoded = Buffer.from(text.slice(BASIC.length)).toString('base64')
      filled.add(encoded)
      return BASIC + encoded
    },
    /** Some servers repeat what they were sent. An agent could read it then. */
    hide(text: string): string {
      let shown = text
      for (const value of filled) if (value.length >= SHORTEST_HIDDEN) shown = shown.replaceAll(value, HIDDEN)
      return shown
    },
    /** Whatever the server says that these bytes are. */
    hideIn(bytes: Buffer): Buffer {
      for (const value of filled) {
        const { length } = Buffer.from(value)
        if (length < SHORTEST_HIDDEN) continue
        for (let at = bytes.indexOf(value); at >= 0; at = bytes.indexOf(value, at + length)) {
          bytes.fill('*', at, at + length)
        }
      }
      return bytes
    },
  }
}
