/*
 * Gives tests devices that run the real line client against the test cloud, with a script in place
 * of the app. joinCloud builds the client with its tokens and network but leaves it unstarted;
 * scriptedDevice adds the script, which notes what arrives and answers it, and then starts it. The
 * frame handler has to be in place before the start, so that no frame is missed.
 */
import { randomUUID } from 'node:crypto'
import net from 'node:net'
import type { Person, TestCloud } from '../../cloud/testing'
import type { Logger } from '../../foundation/types'
import type { DeviceLinkClient, LinkHello, RemoteInvokeResult, RemoteRequest } from '../types'
import { createDeviceLinkClient, type LineOptions } from '.'

const silent: Logger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

/** A device that a test plays, such as a phone: it uses the real line, but has no app behind it. */
export interface ScriptedDevice {
  readonly client: DeviceLinkClient
  readonly deviceId: string
  readonly hello: LinkHello
  /** All that was pushed to it. */
  readonly pushes: { readonly from: string; readonly channel: string; readonly payload: unknown }[]
  /** What it was asked, in order. */
  readonly asked: RemoteRequest[]
  /** How often its sign-in was renewed. */
  readonly renewals: () => number
  whenOnline(): Promise<void>
}

interface ScriptedOptions extends Partial<Omit<LineOptions, 'tokens'>> {
  readonly deviceId?: string
  readonly platform?: string
  /** Answers the requests of others. Without it nobody is let in. */
  readonly answer?: (request: RemoteRequest, from: string) => unknown
}

/** A device that stands on the real line: what it does there is up to the test. */
export function joinCloud(
  cloud: TestCloud,
  person: Person,
  { deviceId = randomUUID(), platform = 'linux', answer, ...line }: ScriptedOptions = {},
) {
  // Each call issues a fresh token for the same person and device; the client sees it only once it
  // is stored in token.
  const issue = () => cloud.state.issueAccess(person, undefined, deviceId)
  let token = issue()
  let renewals = 0
  const renew = async () => {
    renewals++
    token = issue()
    return token
  }
  const client = createDeviceLinkClient({
    network: {
      async connect(url) {
        const { hostname, port } = new URL(url)
        // Node throws when a socket's error has no listener, so a connection refused or cut on
        // purpose would end the test run. The line has to notice the loss by itself.
        return net.connect({ host: hostname, port: Number(port), noDelay: true }).on('error', () => {})
      },
    },
    tokens: { ready: async () => ({ value: token, renew }) },
    url: () => `${cloud.urls[person.realm]?.replace(/^http/, 'ws')}/api/device-link/ws`,
    // Other devices are told that this one can be worked on only if there is an answer function to
    // do it.
    hello: () => ({ deviceName: 'Phone', platform, appVersion: '1.0.0', remoteControlEnabled: answer !== undefined }),
    log: silent,
    ...line,
  })
  return { client, deviceId, renewals: () => renewals }
}

export function scriptedDevice(cloud: TestCloud, person: Person, options: ScriptedOptions = {}): ScriptedDevice {
  // The id is chosen here and passed on, so the token and the returned device carry the same one.
  const { answer, platform = 'ios', deviceId = randomUUID() } = options
  const hello: LinkHello = { controllerName: 'Phone', platform, appVersion: '1.0.0' }
  const { client, renewals } = joinCloud(cloud, person, { ...options, platform, deviceId })
  const pushes: ScriptedDevice['pushes'] = []
  const asked: RemoteRequest[] = []
  client.onFrame(async ({ kind, id = '', src, payload }) => {
    if (kind === 'push') pushes.push({ from: src, ...(payload as { channel: string; payload: unknown }) })
    if (kind === 'link-open') {
      const refused = { ok: false, error: { code: 'REMOTE_DISABLED', message: 'nobody is let in' } } as const
      client.answerLinkOpen(src, id, answer ? { ok: true, result: null } : refused)
    }
    if (kind !== 'invoke' || !answer) return
    // Noted before the answer is worked out, so asked keeps the order of arrival and also shows
    // requests that never get an answer.
    asked.push(payload as RemoteRequest)
    // Calling answer within then turns a synchronous throw into a rejection, so both end as an
    // INTERNAL error for the asker.
    const settled = await Promise.resolve()
      .then(() => answer(payload as RemoteRequest, src))
      .then(
        (result): RemoteInvokeResult => ({ ok: true, result }),
        (error: Error): RemoteInvokeResult => ({ ok: false, error: { code: 'INTERNAL', message: error.message } }),
      )
    client.answerInvoke(src, id, settled)
  })
  client.start()
  return {
    ...{ client, deviceId, hello, pushes, asked },
    renewals,
    whenOnline: () =>
      new Promise((resolve) => {
        // Runs on each status change and once right away, so a device that is online already
        // resolves too. It never rejects: a device that stays offline ends in the test's timeout.
        const look = () => {
          if (client.getStatus() !== 'online') return
          stop()
          resolve()
        }
        const stop = client.onStatusChange(look)
        look()
      }),
  }
}
