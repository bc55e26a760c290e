import { createHash } from 'node:crypto'
import { type DbClient, repeatAfterLoss } from '../../localDb'
import type { ImSecrets } from '../types'
import type { IlinkLogin } from './ilink/qrLogin'
import { createDataKey, isDataKey } from './tasks/contextToken'
import { readActiveBinding } from './tasks/taskStore'

const DATA_KEY = 'data-key'

export interface BindingDeps {
  readonly db: DbClient
  readonly secrets: ImSecrets
  readonly now?: () => number
}

export interface Binding {
  readonly bindingEpoch: string
  /** For the store of messages. */
  readonly dataKey: string
}

/**
 * What a connection starts with. An account that logs in again goes on with its messages, another one begins anew. Nothing
 * when the secrets can't be used.
 */
export async function openBinding(
  deps: BindingDeps,
  login: Pick<IlinkLogin, 'ilinkBotId' | 'userId'>,
): Promise<Binding | undefined> {
  const { db, secrets, now = Date.now } = deps
  const dataKey = readKey(secrets)
  if (!dataKey) return undefined
  const bindingEpoch = epochOf(login)
  const active = await readActiveBinding(db)
  if (active?.bindingEpoch !== bindingEpoch) {
    const expectedActiveEpoch = active?.bindingEpoch ?? null
    const activation = { bindingEpoch, expectedActiveEpoch, initialCursor: '', now: now() }
    await repeatAfterLoss(() => db.tx('wechatActivateBindingEpoch', activation))
  }
  await removeEarlierBindings(db)
  return { bindingEpoch, dataKey }
}

/** All messages and answers go. End the connection first. */
export async function removeBinding(deps: BindingDeps): Promise<void> {
  const { db, secrets, now = Date.now } = deps
  const active = await readActiveBinding(db)
  if (active) {
    const { bindingEpoch } = active
    await repeatAfterLoss(() => db.tx('wechatCloseBindingEpoch', { bindingEpoch, now: now() }))
  }
  await removeEarlierBindings(db)
  secrets.remove(DATA_KEY)
}

const epochOf = ({ ilinkBotId, userId }: Pick<IlinkLogin, 'ilinkBotId' | 'userId'>): string =>
  createHash('sha256')
    .update(JSON.stringify([ilinkBotId, userId]))
    .digest('hex')
    .slice(0, 32)

/** What was stored with a key that is lost is given up, and the rest goes on with a new one. */
function readKey(secrets: ImSecrets): string | undefined {
  const stored = secrets.read(DATA_KEY)
  if (stored.kind === 'error') return undefined
  if (stored.kind === 'value' && isDataKey(stored.value)) return stored.value
  const key = createDataKey()
  return secrets.write(DATA_KEY, key) ? key : undefined
}

async function removeEarlierBindings(db: DbClient): Promise<void> {
  const earlier = await db.query<{ readonly bindingEpoch: string }>(
    'SELECT binding_epoch AS bindingEpoch FROM wechat_sync_state WHERE is_active = 0',
  )
  for (const { bindingEpoch } of earlier) {
    await repeatAfterLoss(() => db.tx('wechatUnbindCleanup', { bindingEpoch }))
  }
}
