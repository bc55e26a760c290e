import { setTimeout as wait } from 'node:timers/promises'
import { parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import type { CDPSession } from 'playwright-core'

/** The browser tells of a connection right before its answer. Of an answer from its store it tells nothing. */
const TOLD_LATE_MS = 50

interface Watched {
  readonly sessionId: string
  readonly told: Promise<unknown>
  tell(space: unknown): void
}

interface DocumentRequest {
  readonly requestId: string
  readonly networkId: string
  readonly frameId: string
}

/**
 * Tells into which network a request has really gone. A name can have another address by the time the browser asks for
 * it; without a certificate nothing else would notice.
 */
export function watchConnections(devtools: CDPSession) {
  const watched = new Map<string, Watched>()
  /** The browser tells all that a page loads as long as anybody listens. */
  function release(networkId: string): void {
    const sessionId = watched.get(networkId)?.sessionId
    watched.delete(networkId)
    if (sessionId) devtools.send('Target.detachFromTarget', { sessionId }).catch(() => {}) // the tab is gone
  }
  devtools.on('Target.receivedMessageFromTarget', ({ message }) => {
    if (!/Network\.(?:loadingFailed|responseReceivedExtraInfo)/.test(message)) return
    const { method, params } = recordOf(parseJsonRecord(message))
    const { requestId, resourceIPAddressSpace } = recordOf(params)
    if (method === 'Network.loadingFailed') release(String(requestId))
    else if (method === 'Network.responseReceivedExtraInfo')
      watched.get(String(requestId))?.tell(resourceIPAddressSpace)
  })
  return {
    /** Lets it go, and has the answer wait. */
    async send({ requestId, networkId, frameId }: DocumentRequest): Promise<void> {
      const attached = await devtools
        .send('Target.attachToTarget', { targetId: frameId, flatten: false })
        .catch(() => undefined) // it is a frame within a page, where the browser looks by itself
      if (!attached) return void (await devtools.send('Fetch.continueRequest', { requestId }))
      const { sessionId } = attached
      let tell: Watched['tell'] = () => {}
      const told = new Promise<unknown>((resolve) => {
        tell = resolve
      })
      watched.set(networkId, { sessionId, told, tell })
      const message = JSON.stringify({ id: 1, method: 'Network.enable', params: {} })
      await Promise.all([
        devtools.send('Target.sendMessageToTarget', { sessionId, message }),
        devtools.send('Fetch.continueRequest', { requestId, interceptResponse: true }),
      ])
    },
    /** Whether the waiting answer comes from this computer or its own network. Behind a proxy nobody can tell. */
    async isPrivate(networkId: string): Promise<boolean> {
      const connection = watched.get(networkId)
      const space = await Promise.race([connection?.told, wait(TOLD_LATE_MS)])
      release(networkId)
      return typeof space === 'string' && !/^(?:public|unknown)$/i.test(space)
    },
  }
}
