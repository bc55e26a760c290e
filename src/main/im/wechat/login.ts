/*
 * Asks for a QR code and polls its status until the login is confirmed, refused, expired or
 * cancelled, and keeps one state for the dialog. Each begin has its own AbortController, and
 * `ended` settles once that run is over, so cancel can abort, wait, and only then clear the state.
 * The loop reports through show, and a code typed by the user reaches it through takeCode.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { ImLogin } from '@marnu/maker-shared/im'
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../../foundation/errorCode'
import type { ImConnector, ImHost } from '../types'
import { WechatIlinkError } from './ilink/ilinkError'
import { type IlinkLogin, type QrCode, readQrStatus, requestQrCode } from './ilink/qrLogin'
import type { IlinkClient } from './ilink/requests'

/** The service mostly waits by itself until something happens. */
const PAUSE_MS = 1000
const MAX_FAILURES = 10

export interface LoginDeps {
  readonly client: IlinkClient
  readonly host: Pick<ImHost, 't' | 'log'>
  readonly onChange: () => void
  /** The user has agreed on the phone. */
  readonly onLogin: (login: IlinkLogin) => Promise<void>
}

/** Shows a QR code and follows what the phone does with it. */
export function createWechatLogin({ client, host: { t, log }, onChange, onLogin }: LoginDeps) {
  let shown: ImLogin | undefined
  let current = new AbortController()
  let ended: Promise<void> = Promise.resolve()
  let takeCode: (code: string) => void = () => {}

  function show(next: ImLogin | undefined): void {
    // Polling brings the same status again and again; onChange is called only when the state
    // differs.
    if (JSON.stringify(next) === JSON.stringify(shown)) return
    shown = next
    onChange()
  }

  async function follow(first: QrCode, signal: AbortSignal): Promise<void> {
    const { address } = first
    let code: Parameters<typeof readQrStatus>[1] = first
    // The pause sits in the loop's update step, so the first poll goes out at once and `continue`
    // pauses too. An abort during the pause throws out of the loop.
    for (let failures = 0; ; await wait(PAUSE_MS, undefined, { signal })) {
      let status: Awaited<ReturnType<typeof readQrStatus>>
      try {
        status = await readQrStatus(client, code, signal)
        failures = 0
      } catch (error) {
        const isFinal = error instanceof WechatIlinkError && !error.retryable
        // Only failures in a row count: nine and then a success start again at zero, the tenth in
        // a row ends the login.
        if (signal.aborted || isFinal || ++failures === MAX_FAILURES) throw error
        continue
      }
      switch (status.kind) {
        case 'waiting':
        case 'scanned':
          show({ state: status.kind, address })
          break
        case 'code-wanted': {
          // takeCode must be in place before show tells the dialog to ask. The abort rejects the
          // promise, otherwise cancel would wait forever for a code that nobody types.
          const typed = new Promise<string>((resolve, reject) => {
            takeCode = resolve
            signal.addEventListener('abort', () => reject(signal.reason))
          })
          show({ state: 'needs-code', address })
          code = { ...code, typedCode: await typed }
          break
        }
        case 'moved':
          code = status.code
          break
        case 'expired':
          return show({ state: 'expired' })
        case 'code-blocked':
          return show({ state: 'failed', reason: t('im.failure.codeBlocked') })
        case 'already-bound':
          return show({ state: 'failed', reason: t('im.failure.alreadyBound') })
        case 'confirmed':
          // Awaited before the state is cleared, so a login that cannot be stored ends up as a
          // failure in the dialog.
          await onLogin(status.login)
          return show(undefined)
      }
    }
  }

  async function cancel(): Promise<void> {
    current.abort()
    await ended
    show(undefined)
  }

  return {
    describe: () => shown,
    login: {
      async begin() {
        await cancel()
        const own = new AbortController()
        const { signal } = own
        current = own
        const start = async () => {
          const code = await requestQrCode(client, signal)
          show({ state: 'waiting', address: code.address })
          return code
        }
        const begun = start()
        // The catch keeps `ended` from rejecting with a failed login, which lets cancel await it
        // plainly. After an abort it stays silent, because cancel clears the state itself.
        ended = begun
          .then((code) => follow(code, signal))
          .catch((error) => {
            if (signal.aborted) return
            log.warn('the login to WeChat has failed', { error: errorText(error) })
            show({ state: 'failed', reason: t(isIpcError(error) ? 'im.failure.secrets' : 'im.failure.unreachable') })
          })
        // Returns as soon as the code is shown, while the polling goes on. If the request fails,
        // it waits until the failure is shown.
        await begun.catch(() => ended) // the dialog says it
      },
      async answer(code) {
        takeCode(code)
      },
      cancel,
    } satisfies ImConnector['login'],
  }
}
