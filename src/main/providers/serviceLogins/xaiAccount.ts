import type { CustomProviderModel } from '@marnu/maker-shared/channels/providers'
import { isRecord, type JsonRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import type { HeaderMap } from '../../accounts/types'
import { timeLimit } from '../../foundation/timeLimit'
import { MAX_MODEL_LIST_BYTES } from '../limits'
import { readModelList } from '../probe/modelList'
import { RefusedTokenError } from './loginRequests'
import type { LoginTools } from './types'

/** The account's own server answers only programs that it knows. */
export const ACCOUNT_HEADERS = { 'x-xai-token-auth': 'xai-grok-cli' }
const XAI_ACCOUNT_USER_URL = 'https://cli-chat-proxy.grok.com/v1/user'
const XAI_ACCOUNT_MODELS_URL = 'https://cli-chat-proxy.grok.com/v1/models'
const HTTP_TIMEOUT_MS = 15_000

/** The models of the account behind the login; null when it isn't the login of this moment any more. */
export async function fetchXaiModels(
  proof: HeaderMap,
  tools: Pick<LoginTools, 'fetch'>,
  isCurrent: () => boolean,
): Promise<readonly CustomProviderModel[] | null> {
  const headers = { accept: 'application/json', ...proof, ...ACCOUNT_HEADERS }
  const user = await fetchJson(tools, 'user', XAI_ACCOUNT_USER_URL, headers)
  if (!isCurrent()) return null
  const { id, email } = readUser(user)
  const named = { ...headers, 'x-userid': id, ...(email && { 'x-email': email }) }
  const list = await fetchJson(tools, 'models', XAI_ACCOUNT_MODELS_URL, named)
  return isCurrent() ? readModelList(list) : null
}

async function fetchJson(
  { fetch }: Pick<LoginTools, 'fetch'>,
  step: 'user' | 'models',
  address: string,
  headers: HeaderMap,
): Promise<JsonRecord> {
  const name = `xAI account model discovery ${step}`
  const ask = async () => {
    const response = await fetch(address, { headers, redirect: 'error', signal: timeLimit(HTTP_TIMEOUT_MS) })
    return { response, text: await readBodyWithLimit(response.body, MAX_MODEL_LIST_BYTES, `${name} is too long`) }
  }
  const { response, text } = await ask().catch((cause) =>
    Promise.reject(new Error(`${name} request failed`, { cause })),
  )
  const { ok, status } = response
  if (status === 401) throw new RefusedTokenError(`${name} was refused (HTTP 401)`, text)
  if (!ok) throw new Error(`${name} failed (HTTP ${status})`)
  const body = parseJson(text)
  if (Array.isArray(body)) return { data: body }
  if (isRecord(body)) return body
  throw new Error(`${name} returned invalid JSON`)
}

function readUser(document: JsonRecord): { readonly id: string; readonly email: string | undefined } {
  const user = isRecord(document.user) ? document.user : document
  const id = [user.userId, user.user_id, user.id, user.sub].map(textOf).find(Boolean)
  if (!id) throw new Error('xAI account model discovery names no user')
  return { id, email: textOf(user.email) }
}
