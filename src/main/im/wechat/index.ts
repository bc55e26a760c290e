import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode, errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { DbClient } from '../../localDb'
import { type Credentials, createBot, type Link } from '../bot'
import { createRecentIds } from '../recentIds'
import { FinalError, keepUp, RefusedError } from '../socket'
import type { ChunkedOutput, ImConnector, ImEvents, ImHost } from '../types'
import { openBinding, removeBinding } from './binding'
import { validateTencentIlinkBaseUrl } from './ilink/addresses'
import { WechatIlinkError } from './ilink/ilinkError'
import { WechatIlinkTransport } from './ilink/transport'
import { createWechatLogin } from './login'
import { createMailbox, type Mailbox } from './mailbox'
import { readOutboundWechatFile } from './outboundFile'
import type { CompatibilityPolicyOptions } from './policy/compatibilityPolicy'
import type { CompatibilityDecision } from './policy/manifest'
import { WechatTaskStore } from './tasks/taskStore'

export { readPolicySource } from './policy/policySource'
export { decodeVoice } from './voice'

/** Room for what marks a block of code that is cut. */
const MAX_TEXT_CHARS = 3400
const FAREWELL_MS = 2000

export interface WechatHost extends ImHost {
  /** Of the data owner. */
  readonly db: DbClient
  readonly appVersion: string
  /** Of a message that no session has taken over. */
  readonly deleteFile: (absPath: string) => Promise<unknown>
  readonly decodeVoice: (clip: Uint8Array) => Promise<Uint8Array>
  /** By which the makers can switch the connection off; else nobody can. */
  readonly policy?: Pick<CompatibilityPolicyOptions, 'source' | 'cachePath'>
}

/** The user's own WeChat. Whoever scans the code is the owner; nobody else is heard. */
export function createWechatConnector(host: WechatHost, events: ImEvents): ImConnector {
  const { db, network, secrets, appVersion, t, log } = host
  const client = { fetch: network.fetch, appVersion }
  const bindingDeps = { db, secrets }
  let mailbox: Mailbox | undefined
  const sent = createRecentIds()
  /** Who waits for a message to get there, by its id. */
  const waiting = new Map<string, () => void>()
  /** While the makers have switched it off. */
  let disabled: CompatibilityDecision | undefined
  /** Aborted when the makers decide otherwise. */
  let decided = new AbortController()

  const policy = host.policy && startPolicy(host.policy)

  async function startPolicy(options: NonNullable<WechatHost['policy']>) {
    const { WechatCompatibilityPolicy } = await import('./policy/compatibilityPolicy')
    const started = new WechatCompatibilityPolicy({ ...options, appVersion, fetch: network.fetch, log, onDecision })
    started.start()
    return started
  }

  function onDecision(decision: CompatibilityDecision): void {
    const isSame = decision.disabled === (disabled !== undefined)
    disabled = decision.disabled ? decision : undefined
    if (isSame) return
    log.info('the makers have switched the connection', { isOn: !disabled, reason: disabled?.reasonCode })
    decided.abort()
    decided = new AbortController()
  }

  const bot = createBot(host, events, {
    parse({ botToken = '', ilinkBotId = '', userId = '', baseUrl = '' }) {
      if (!botToken || !ilinkBotId || !userId) throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      return { botToken, ilinkBotId, userId, baseUrl: validateTencentIlinkBaseUrl(baseUrl).href }
    },
    botIdOf: ({ ilinkBotId = '' }) => ilinkBotId,
    verify: async () => {}, // the service has just made them
    run,
    tell: async () => {}, // to strangers the bot is silent
  })
  const login = createWechatLogin({
    ...{ client, host, onChange: events.onChange },
    onLogin: (made) => bot.common.setUp({ ...made }),
  })

  async function run({ botToken = '', ilinkBotId = '', userId = '', baseUrl = '' }: Credentials, link: Link) {
    await policy
    closeMailbox()
    const binding = bot.owner.set(userId) && (await openBinding(bindingDeps, { ilinkBotId, userId }))
    if (!binding) throw new FinalError(t('im.failure.secrets'))
    const transport = new WechatIlinkTransport(client, { botToken, baseUrl })
    const { bindingEpoch, dataKey } = binding
    const store = new WechatTaskStore(db, dataKey)
    await store.resumeTasks(bindingEpoch)
    const own = createMailbox({
      ...{ host, events, store, transport, bindingEpoch, botId: ilinkBotId, ownerId: userId },
      onSent(messageId) {
        sent.add(messageId)
        waiting.get(messageId)?.()
        waiting.delete(messageId)
      },
    })
    mailbox = own
    while (!link.signal.aborted) {
      const signal = AbortSignal.any([link.signal, decided.signal])
      if (disabled) {
        link.failed(t('im.failure.disabled'), disabled.helpUrl)
        await new Promise((resolve) => signal.addEventListener('abort', resolve))
      } else await connect(own, transport, link, signal)
    }
  }

  async function connect(own: Mailbox, transport: WechatIlinkTransport, link: Link, signal: AbortSignal) {
    const over = new AbortController()
    // A poll that fails ends no answer that is on its way.
    const until = AbortSignal.any([signal, over.signal])
    const delivering = own.deliver(until)
    let handingOver: Promise<void> | undefined
    try {
      await keepUp({
        ...{ host, signal, onPause: link.connecting },
        async connect(noteConnected) {
          try {
            await greet(transport, signal)
            link.connected()
            handingOver ??= own.keepHandingOver(until)
            for (; ; noteConnected()) await own.receive(signal)
          } catch (error) {
            if (!(error instanceof WechatIlinkError)) throw error
            // Another computer may have logged in.
            if (error.code === 'LOGIN_EXPIRED') throw new FinalError(t('im.failure.loginEnded'))
            throw new RefusedError(error.message)
          }
        },
      })
    } finally {
      over.abort()
      await Promise.all([delivering, handingOver])
      await transport
        .notifyStop(timeLimit(FAREWELL_MS))
        .catch((error) => log.warn('WeChat stop notification failed', { code: errorCode(error) ?? errorText(error) }))
    }
  }

  /** Only the poll itself tells for sure whether the service wants us. */
  async function greet(transport: WechatIlinkTransport, signal: AbortSignal): Promise<void> {
    try {
      await transport.notifyStart(signal)
    } catch (error) {
      if (!(error instanceof WechatIlinkError) || error.code === 'LOGIN_EXPIRED') throw error
      log.info('WeChat takes no notice of the start', { code: error.code })
    }
  }

  function closeMailbox(): void {
    mailbox?.close()
    mailbox = undefined
  }

  function requireMailbox(): Mailbox {
    if (!mailbox) throw new Error('WeChat is not connected')
    return mailbox
  }

  const output: ChunkedOutput = {
    kind: 'chunked-text',
    maxTextChars: MAX_TEXT_CHARS,
    hasNoTables: true,
    sendText: async (userId, text) => requireMailbox().say(userId, { text }),
    async sendFile(userId, absPath, { name } = {}) {
      try {
        await readOutboundWechatFile(absPath)
      } catch (error) {
        const code = errorCode(error)
        const isTooLarge = code === 'WECHAT_FILE_TOO_LARGE'
        return { ok: false, reason: code === 'WECHAT_FILE_EMPTY' ? 'EMPTY' : isTooLarge ? 'TOO_LARGE' : 'NOT_FOUND' }
      }
      return { ok: true, ...(await requireMailbox().say(userId, { text: '', files: [{ absPath, name }] })) }
    },
    whenSent: async (messageId) =>
      sent.has(messageId) ? undefined : new Promise((resolve) => waiting.set(messageId, resolve)),
    commitFinal: async (final) => requireMailbox().answer(final),
  }

  async function remove(): Promise<void> {
    await login.login.cancel()
    await bot.common.dispose()
    closeMailbox()
    try {
      await removeBinding(bindingDeps)
    } catch (error) {
      // It is still set up.
      await bot.common.init()
      throw error
    }
    await bot.common.remove()
  }

  return {
    ...bot.common,
    channel: 'wechat',
    output,
    describe() {
      const [ownerId, shown] = [bot.owner.id(), login.describe()]
      return { ...(ownerId && { ownerId }), ...(shown && { login: shown }) }
    },
    login: login.login,
    async createTools(getPeerId) {
      const { createWechatTools } = await import('./sendMessageTool')
      return [createWechatTools({ getPeerId, sendMessage: output.sendText, log })]
    },
    async dispose() {
      const startedPolicy = await policy
      startedPolicy?.dispose()
      await login.login.cancel()
      await bot.common.dispose()
      closeMailbox()
    },
    remove,
    // It is whoever has logged in.
    forgetOwner: remove,
  }
}
