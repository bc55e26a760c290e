import { createHash } from 'node:crypto'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { type DbClient, repeatAfterLoss } from '../../localDb'
import type { IlinkLogin } from './ilink/qrLogin'
import { createDataKey, isDataKey } from './tasks/contextToken'
import { readActiveBinding } from './tasks/taskStore'

const DATA_KEY = 'wechat-data-key'
const LOGIN_PREFIX = 'wechat-login-'

/** The owner's secrets, which tell an empty place from one that can't be read. */
export interface ChatSecrets {
  read(
    key: string,
  ): Promise<{ readonly kind: 'value'; readonly value: string } | { readonly kind: 'missing' | 'error' }>
  /** False when it could not be stored. */
  write(key: string, value: string): Promise<boolean>
  remove(key: string): Promise<unknown>
}

export interface BindingDeps {
  readonly db: DbClient
  readonly secrets: ChatSecrets
  /** Of a message that no session has taken over. One that is gone is fine. */
  readonly deleteFile: (absPath: string) => Promise<unknown>
  readonly now?: () => number
}

export interface WechatCredentials extends IlinkLogin {
  readonly bindingEpoch: string
  readonly boundAt: number
}

export type BoundAccount =
  | { readonly kind: 'unbound' }
  /** The login or the key of its messages can't be read: the user has to log in again. */
  | { readonly kind: 'credentials-missing' }
  | {
      readonly kind: 'bound'
      readonly credentials: WechatCredentials
      /** For the store of messages. */
      readonly dataKey: string
    }

/** What the connection starts with. It also removes what an earlier login has left, if that was interrupted. */
export async function readBoundAccount(deps: BindingDeps): Promise<BoundAccount> {
  await removeEarlierBindings(deps)
  const binding = await readActiveBinding(deps.db)
  if (!binding) return { kind: 'unbound' }
  const credentials = await readCredentials(deps.secrets, binding.bindingEpoch)
  const dataKey = await readKey(deps.secrets)
  return credentials && dataKey ? { kind: 'bound', credentials, dataKey } : { kind: 'credentials-missing' }
}

/**
 * Takes a new login. An account that logs in again goes on with its messages, another one begins anew. Whatever ends the app
 * in between, either the old login holds or the new one.
 */
export async function bindAccount(deps: BindingDeps, login: IlinkLogin): Promise<void> {
  const { db, secrets, now = Date.now } = deps
  const bindingEpoch = epochOf(login)
  const active = await readActiveBinding(db)
  const credentials: WechatCredentials = { ...login, bindingEpoch, boundAt: now() }
  const isStored =
    ((await readKey(secrets)) !== undefined || (await secrets.write(DATA_KEY, createDataKey()))) &&
    (await secrets.write(LOGIN_PREFIX + bindingEpoch, JSON.stringify(credentials)))
  if (!isStored) throw failure('WECHAT_SECRETS_UNAVAILABLE', 'The login could not be stored safely.')
  const expectedActiveEpoch = active?.bindingEpoch ?? null
  const activation = { bindingEpoch, expectedActiveEpoch, initialCursor: '', now: now() }
  const { activeBindingEpoch } = await repeatAfterLoss(() => db.tx('wechatActivateBindingEpoch', activation))
  if (activeBindingEpoch !== bindingEpoch) {
    await secrets.remove(LOGIN_PREFIX + bindingEpoch)
    throw failure('WECHAT_BOUND_MEANWHILE', 'Another login was completed meanwhile.')
  }
  await removeEarlierBindings(deps)
}

const epochOf = ({ ilinkBotId, userId }: IlinkLogin): string =>
  createHash('sha256')
    .update(JSON.stringify([ilinkBotId, userId]))
    .digest('hex')
    .slice(0, 32)

async function readKey(secrets: ChatSecrets): Promise<string | undefined> {
  const stored = await secrets.read(DATA_KEY)
  return stored.kind === 'value' && isDataKey(stored.value) ? stored.value : undefined
}

/** Works also when nothing of the secrets can be read. End the connection first. */
export async function unbindAccount(deps: BindingDeps): Promise<void> {
  const { db, secrets, now = Date.now } = deps
  const active = await readActiveBinding(db)
  if (active) {
    const { bindingEpoch } = active
    await repeatAfterLoss(() => db.tx('wechatCloseBindingEpoch', { bindingEpoch, now: now() }))
  }
  await removeEarlierBindings(deps)
  await secrets.remove(DATA_KEY)
}

/** The login goes first: without the rest nobody would know of it any more. */
async function removeEarlierBindings({ db, secrets, deleteFile, now = Date.now }: BindingDeps): Promise<void> {
  const earlier = await db.query<{ readonly bindingEpoch: string }>(
    'SELECT binding_epoch AS bindingEpoch FROM wechat_sync_state WHERE is_active = 0',
  )
  for (const { bindingEpoch } of earlier) {
    await secrets.remove(LOGIN_PREFIX + bindingEpoch)
    // Files of messages that stand in a session are told from the others by this.
    await repeatAfterLoss(() => db.tx('wechatCloseBindingEpoch', { bindingEpoch, now: now() }))
    const { filePaths } = await repeatAfterLoss(() => db.tx('wechatUnbindCleanup', { bindingEpoch }))
    // One that stays is swept with all that was staged long ago.
    await Promise.allSettled(filePaths.map(deleteFile))
  }
}

async function readCredentials(secrets: ChatSecrets, bindingEpoch: string): Promise<WechatCredentials | undefined> {
  const stored = await secrets.read(LOGIN_PREFIX + bindingEpoch)
  const record = stored.kind === 'value' ? parseJsonRecord(stored.value) : undefined
  if (record?.bindingEpoch !== bindingEpoch || typeof record.boundAt !== 'number') return undefined
  const [botToken, ilinkBotId, userId, baseUrl] = [
    record.botToken,
    record.ilinkBotId,
    record.userId,
    record.baseUrl,
  ].map(textOf)
  if (!botToken || !ilinkBotId || !userId || !baseUrl?.startsWith('https://')) return undefined
  return { bindingEpoch, boundAt: record.boundAt, botToken, ilinkBotId, userId, baseUrl }
}

const failure = (code: string, message: string) => Object.assign(new Error(message), { code })
