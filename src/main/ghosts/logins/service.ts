import type { GhostIdentityDeclaration, GhostOauthDeclaration } from '@marnu/maker-shared/ghosts/manifest'
import { isRecord, parseJson, recordOf, textOf } from '@marnu/maker-shared/records'
import { timeLimit } from '../../foundation/timeLimit'
import { claimsOf } from '../../foundation/tokenClaims'
import type { AskNamedHost } from '../network'
import { readBodyCapped } from '../network/readBodyCapped'
import {
  AVATAR_TYPES,
  EXPIRY_MARGIN_MS,
  MAX_AVATAR_BYTES,
  MAX_IDENTITY_LENGTH,
  MAX_SERVICE_ANSWER_BYTES,
  TOKEN_LIMIT_MS,
} from './limits'

export interface OauthClient {
  readonly id: string
  readonly secret: string | null
}

export interface TokenBundle {
  readonly accessToken: string
  readonly refreshToken: string | null
  /** In milliseconds; null for a token that lasts. */
  readonly expiresAt: number | null
  readonly grantedScope: string | null
  /** As far as the answer says whose it is. */
  readonly identity: string | null
}

/** The service takes the refresh token no more: only the user can begin a new login. */
export class LoginEndedError extends Error {}

interface ServiceAccess {
  readonly ask: AskNamedHost
  readonly hosts: readonly string[]
  readonly signal: AbortSignal
}

async function readAnswer({ ask, hosts, signal }: ServiceAccess, url: string, init: object, cap: number) {
  const limited = AbortSignal.any([signal, timeLimit(TOKEN_LIMIT_MS)])
  const { response, release } = await ask({ url, hosts, signal: limited, ...init })
  try {
    const read = await readBodyCapped(response, cap)
    const isWhole = 'bytes' in read && !read.truncated
    const type = (response.headers.get('content-type') ?? '').split(';')[0]?.trim().toLowerCase() ?? ''
    return { isFine: response.ok, status: response.status, type, bytes: isWhole ? read.bytes : undefined }
  } finally {
    await release()
  }
}

/** Gets tokens for a code, or for a refresh token. */
export async function requestTokens(
  access: ServiceAccess,
  { tokenUrl }: Pick<GhostOauthDeclaration, 'tokenUrl'>,
  { id, secret }: OauthClient,
  fields: Readonly<Record<string, string>>,
): Promise<TokenBundle> {
  const body = new URLSearchParams({ ...fields, client_id: id, ...(secret && { client_secret: secret }) }).toString()
  const headers = new Headers({ accept: 'application/json', 'content-type': 'application/x-www-form-urlencoded' })
  const answer = await readAnswer(access, tokenUrl, { method: 'POST', headers, body }, MAX_SERVICE_ANSWER_BYTES)
  const record = parseJson(answer.bytes?.toString() ?? '')
  const tokens = readTokenBundle(record, fields.refresh_token ?? null, Date.now())
  if (answer.isFine && tokens) return tokens
  const { error, error_description: description } = recordOf(record)
  // Some services repeat what they were sent.
  const sent = [fields.refresh_token, fields.code, fields.code_verifier, secret].filter((value) => value)
  const said = textOf(description) ?? textOf(error) ?? `HTTP ${answer.status}`
  const words = sent
    .reduce<string>((text, value) => text.replaceAll(value ?? '', '…'), said)
    .slice(0, MAX_IDENTITY_LENGTH)
  // GitHub has a name of its own for it.
  throw error === 'invalid_grant' || error === 'bad_refresh_token' ? new LoginEndedError(words) : new Error(words)
}

/** Null for an answer without a token. A service that gives no new refresh token means that the old one goes on. */
export function readTokenBundle(answer: unknown, sentRefreshToken: string | null, now: number): TokenBundle | null {
  const { access_token, refresh_token, expires_in, scope, id_token } = recordOf(answer)
  if (typeof access_token !== 'string' || !access_token) return null
  const life = typeof expires_in === 'number' && Number.isFinite(expires_in) ? expires_in * 1000 : null
  const { email, name } = claimsOf(id_token)
  return {
    accessToken: access_token,
    refreshToken: typeof refresh_token === 'string' && refresh_token ? refresh_token : sentRefreshToken,
    expiresAt: life === null ? null : now + Math.max(0, life - EXPIRY_MARGIN_MS),
    grantedScope: typeof scope === 'string' && scope ? scope : null,
    identity: (textOf(email) ?? textOf(name))?.slice(0, MAX_IDENTITY_LENGTH) ?? null,
  }
}

export interface GhostIdentity {
  readonly label: string | null
  readonly display: string | null
  readonly avatarUrl: string | null
}

/** An address of a picture can be long. */
const MAX_VALUE_LENGTH = 2048
const NOBODY: GhostIdentity = { label: null, display: null, avatarUrl: null }

/** Whose account it is, in the service's words. Never fails: a login is good without a name. */
export async function fetchGhostOauthIdentity(
  access: ServiceAccess,
  { url, labelPath, displayTemplate, avatarPath }: GhostIdentityDeclaration,
  accessToken: string,
): Promise<GhostIdentity> {
  const headers = new Headers({ authorization: `Bearer ${accessToken}`, accept: 'application/json' })
  const answer = await readAnswer(access, url, { headers }, MAX_SERVICE_ANSWER_BYTES).catch(() => undefined)
  const said = answer?.isFine ? parseJson(answer.bytes?.toString() ?? '') : undefined
  if (said === undefined) return NOBODY
  return {
    label: valueAt(said, labelPath),
    display: displayTemplate ? fillTemplate(said, displayTemplate) : null,
    avatarUrl: avatarPath ? valueAt(said, avatarPath) : null,
  }
}

function valueAt(answer: unknown, path: string): string | null {
  const found = path.split('.').reduce<unknown>((value, name) => {
    const isThere = (isRecord(value) || Array.isArray(value)) && Object.hasOwn(value, name)
    return isThere ? (value as Record<string, unknown>)[name] : undefined
  }, answer)
  const text = typeof found === 'number' ? String(found) : textOf(found)
  return text && text.length <= MAX_VALUE_LENGTH ? text : null
}

function fillTemplate(answer: unknown, template: string): string | null {
  let isWhole = true
  const text = template.replace(/\{([^{}]*)\}/g, (_, path: string) => {
    const value = valueAt(answer, path)
    isWhole &&= value !== null
    return value ?? ''
  })
  return isWhole && text && text.length <= MAX_IDENTITY_LENGTH ? text : null
}

/** A small picture as a data address; null where there is none, or another thing. */
export async function fetchGhostOauthAvatar(access: ServiceAccess, url: string): Promise<string | null> {
  const headers = new Headers({ accept: 'image/*' })
  const answer = await readAnswer(access, url, { headers }, MAX_AVATAR_BYTES).catch(() => undefined)
  if (!answer?.isFine || !answer.bytes?.length || !AVATAR_TYPES.includes(answer.type)) return null
  return `data:${answer.type};base64,${answer.bytes.toString('base64')}`
}
