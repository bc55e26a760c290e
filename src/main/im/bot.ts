import { setTimeout as wait } from 'node:timers/promises'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { ImConnectorStatus } from '@marnu/maker-shared/im'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import { discardFiles } from './files'
import { createOwner } from './owner'
import { FinalError } from './socket'
import type { ImConnector, ImEvents, ImHost, ImInboundMessage, StagedFile } from './types'

const CREDENTIALS_KEY = 'credentials'
const OFFLINE_KEY = 'offline'
const STRANGER_PAUSE_MS = 24 * 60 * 60_000
const MAX_STRANGERS = 500
const HAND_OVER_TRIES = 4
const HAND_OVER_PAUSE_MS = 1000

export type Credentials = Readonly<Record<string, string>>

/** One connection, from the order to connect to its end. */
export interface Link {
  /** Aborted when the bot is switched off, set up anew, or its data owner leaves. */
  readonly signal: AbortSignal
  connected(): void
  /** Tried again by itself. */
  connecting(): void
  /** `reason` is for people, who may read more at `helpAddress`. */
  failed(reason: string, helpAddress?: string): void
}

export interface Platform {
  /** Throws an `IpcError` for what can't be right. The answer is what is kept. */
  parse(given: Credentials): Credentials
  /** Names the account; another one gets another owner. */
  botIdOf(credentials: Credentials): string
  /** Tries them before they replace others. Fails with a `FinalError` or an `IpcError` where the user has to do something. */
  verify(credentials: Credentials): Promise<void>
  /** Resolves when the connection is over for good. Keeps itself up until `link.signal` is aborted. */
  run(credentials: Credentials, link: Link): Promise<void>
  /** A private answer to somebody who is not the owner. */
  tell(userId: string, text: string): Promise<unknown>
}

/** A message with files that nobody else has yet. */
export interface StagedMessage extends ImInboundMessage {
  readonly attachments: readonly StagedFile[]
}

type Common = Omit<ImConnector, 'channel' | 'output' | 'describe' | 'login'>

/** What holds for every bot: its credentials, its switch, its owner, and what strangers hear. */
export function createBot(host: ImHost, events: ImEvents, platform: Platform) {
  const { secrets, t, log } = host
  const owner = createOwner(secrets, () => events.onChange())
  const strangers = new BoundedMap<string, number>(MAX_STRANGERS)
  let status: ImConnectorStatus = { kind: 'idle' }
  let botId = ''
  let current: AbortController | undefined
  let ended: Promise<void> = Promise.resolve()

  function setStatus(next: ImConnectorStatus): void {
    if (JSON.stringify(next) === JSON.stringify(status)) return
    status = next
    events.onChange()
  }
  const secretsFail = () => setStatus({ kind: 'error', reason: t('im.failure.secrets'), code: 'secret-unavailable' })

  const reasonOf = (error: unknown) => (error instanceof FinalError ? error.message : t('im.failure.unreachable'))

  /** Undefined: they can't be read. */
  function readCredentials(): Credentials | null | undefined {
    const reading = secrets.read(CREDENTIALS_KEY)
    if (reading.kind === 'missing') return null
    return reading.kind === 'value' ? (parseJsonRecord(reading.value) as Credentials | undefined) : undefined
  }

  async function disconnect(): Promise<void> {
    current?.abort()
    current = undefined
    await ended
  }

  async function connect(credentials: Credentials): Promise<void> {
    await disconnect()
    const own = new AbortController()
    const { signal } = own
    current = own
    botId = platform.botIdOf(credentials)
    const report = (next: ImConnectorStatus) => !signal.aborted && setStatus(next)
    report({ kind: 'connecting' })
    ended = platform
      .run(credentials, {
        signal,
        connected: () => report({ kind: 'connected', appId: botId }),
        connecting: () => report({ kind: 'connecting' }),
        failed: (reason, helpAddress) => report({ kind: 'error', reason, ...(helpAddress && { helpAddress }) }),
      })
      .catch((error) => {
        log.error('the bot has stopped listening', { error: errorText(error) })
        report({ kind: 'error', reason: reasonOf(error) })
      })
  }

  const common: Common = {
    botContextId: () => botId,
    getStatus: () => status,
    async init() {
      const credentials = readCredentials()
      if (credentials === undefined) return secretsFail()
      if (credentials === null) return setStatus({ kind: 'idle' })
      botId = platform.botIdOf(credentials)
      const offline = secrets.read(OFFLINE_KEY)
      if (offline.kind === 'error') return secretsFail()
      if (offline.kind === 'value') return setStatus({ kind: 'offline', appId: botId })
      await connect(credentials)
    },
    dispose: disconnect,
    async setUp(given) {
      const credentials = platform.parse(given)
      try {
        await platform.verify(credentials)
      } catch (error) {
        if (isIpcError(error)) throw error
        throwIpcError('INVALID_PARAMS', reasonOf(error))
      }
      const isOther = platform.botIdOf(credentials) !== botId
      const isKept =
        secrets.write(CREDENTIALS_KEY, JSON.stringify(credentials)) &&
        secrets.remove(OFFLINE_KEY) &&
        ((!isOther && owner.id() !== undefined) || owner.await())
      if (!isKept) {
        secretsFail()
        throwIpcError('PRECONDITION_FAILED', t('im.failure.secrets'))
      }
      if (isOther) host.notes.write('')
      await connect(credentials)
    },
    async goOnline() {
      const credentials = readCredentials()
      if (credentials === undefined || !secrets.remove(OFFLINE_KEY)) return secretsFail()
      if (credentials === null) return setStatus({ kind: 'idle' })
      await connect(credentials)
    },
    async goOffline() {
      const isKept = secrets.write(OFFLINE_KEY, '1')
      // It stops in any case; without the note it would be back with the next start.
      await disconnect()
      if (isKept) setStatus({ kind: 'offline', appId: botId })
      else secretsFail()
    },
    async remove() {
      await disconnect()
      const isGone = [secrets.remove(CREDENTIALS_KEY), secrets.remove(OFFLINE_KEY), owner.forget()].every(Boolean)
      botId = ''
      if (isGone) setStatus({ kind: 'idle' })
      else secretsFail()
    },
    async forgetOwner() {
      if (!owner.await()) secretsFail()
      events.onChange()
    },
  }

  const noteOwnerName = (name: string | undefined) => void (name && owner.noteName(name) && events.onChange())

  return {
    common,
    owner,
    describeOwner() {
      const [ownerId, ownerName, ownerCode] = [owner.id(), owner.name(), owner.code()]
      return { ...(ownerId && { ownerId }), ...(ownerName && { ownerName }), ...(ownerCode && { ownerCode }) }
    },
    noteOwnerName,
    /** True for a message of the owner. Others hear once a day whose bot this is, and may send the code. */
    async admit(userId: string, text: string, name?: string): Promise<boolean> {
      const isNew = owner.claim(userId, text)
      if (isNew) events.onChange()
      if (owner.isOwner(userId)) {
        noteOwnerName(name)
        if (!isNew && !owner.isCode(text)) return true
        await platform
          .tell(userId, t('im.owner.welcome'))
          .catch((error) => log.info('the new owner was not welcomed', { error: errorText(error) }))
        return false
      }
      if (Date.now() - (strangers.get(userId) ?? 0) < STRANGER_PAUSE_MS) return false
      strangers.set(userId, Date.now())
      await platform
        .tell(userId, t(owner.id() === undefined ? 'im.owner.askForCode' : 'im.owner.stranger'))
        .catch((error) => log.info('a stranger got no answer', { error: errorText(error) }))
      return false
    },
    /** For platforms that send a message once only: it is tried again, and its writer hears when all that was in vain. */
    async handOver(message: StagedMessage): Promise<void> {
      const { signal } = current ?? {}
      for (let attempt = 1, goesOn = true; goesOn; attempt++) {
        try {
          return await events.onMessage(message)
        } catch (error) {
          log.warn('a message has not reached its session', { attempt, error: errorText(error) })
        }
        goesOn =
          attempt < HAND_OVER_TRIES &&
          (await wait(attempt * HAND_OVER_PAUSE_MS, true, { signal, ref: false }).catch(() => false)) // the bot is off
      }
      await discardFiles(message.attachments)
      await platform.tell(message.userId, t('im.turn.notTaken'))
    },
  }
}

export type Bot = ReturnType<typeof createBot>
