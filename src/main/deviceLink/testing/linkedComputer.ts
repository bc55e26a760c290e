/*
 * Starts a device link for tests around a given client, with simple defaults for what a test
 * leaves out. It uses a router of its own, whose one window notes each push, or that of an app
 * which is there already. The link pushes through that router, `ask` sends requests in as the
 * window would, and `told` reads the notes back. Settings live in memory, as long as the computer
 * does.
 */
import os from 'node:os'
import path from 'node:path'
import type { PushChannel, RequestChannel } from '@marnu/maker-shared/channels'
import type { MessageBox } from '../../../shell/types'
import { type Caller, createRouter, type Router } from '../../foundation/router'
import { createDeviceLink } from '..'
import type { AskDirectory } from '../controller/directory'
import { type LetGuestIn, NO_LONGER_SHARED } from '../guests'
import type { LinkSettings } from '../protocol'
import type { DeviceLinkClient } from '../types'
import type { MemoryClient } from './memoryLine'

/** A router with one window, which takes notes. */
export function createOneWindow() {
  const heard: { readonly channel: string; readonly payload: unknown }[] = []
  const window = {
    isAlive: () => true,
    on: () => () => {},
    push: (channel: string, payload: unknown) => void heard.push({ channel, payload }),
  }
  // The bridge takes a listener and never calls it, so requests get in only through
  // `router.dispatch`.
  const shell = { bridge: { onCall: () => () => {} }, windows: { all: () => [window] } }
  const router = createRouter(shell as unknown as Parameters<typeof createRouter>[0])
  return { router, heard, caller: { kind: 'window', window } as unknown as Caller }
}

/**
 * `Client` keeps the exact type of the client, so that a test with a `MemoryClient` can still cut
 * and mend it on the result.
 */
export interface ComputerOptions<Client extends DeviceLinkClient = DeviceLinkClient> {
  readonly client: Client
  /** Of an app that is there already. */
  readonly at?: {
    readonly router: Router
    readonly caller: Caller
    /**
     * Has to be the list that the app's window writes to, because `told` reads nothing else.
     */
    readonly heard: { channel: string; payload: unknown }[]
  }
  readonly settings?: Partial<LinkSettings>
  readonly letGuestIn?: LetGuestIn
  /** The answer to each question of the app. */
  readonly answerBox?: (box: MessageBox) => Promise<number>
  readonly knownDevicesFile?: string
  readonly beginningsFile?: string
  readonly askDirectory?: AskDirectory
  readonly ownerDir?: string
  readonly onShutOut?: (deviceId: string | null) => Promise<unknown>
}

/** A computer of the account as its own window sees it. */
export function startLinkedComputer<Client extends DeviceLinkClient>(options: ComputerOptions<Client>) {
  // Without an answer from the test, each question gets 0 at once and nothing waits for a user.
  const { client, answerBox = async () => 0 } = options
  const { router, caller, heard } = options.at ?? createOneWindow()
  // Each change puts a new object here and leaves the old one as it was, so settings that were
  // read earlier keep their values.
  let settings: LinkSettings = {
    ...{ remoteControlEnabled: true, keepAwake: false, disabledControlDeviceIds: [], revokedControllers: [] },
    ...options.settings,
  }
  const link = createDeviceLink({
    router,
    captureOwner: () => ({
      isCurrent: () => true,
      push: (channel, payload) => router.push(channel, payload),
      // A getter, so that capturing the owner works and only touching the database throws.
      get db(): never {
        throw new Error('linked devices keep nothing in the database')
      },
    }),
    letGuestIn: options.letGuestIn ?? (async () => NO_LONGER_SHARED),
    dialogs: { showMessageBox: answerBox },
    text: (key, values) => `${key} ${JSON.stringify(values)}`,
    hello: () => ({ controllerName: 'Laptop', platform: 'linux', appVersion: '1.0.0' }),
    // Leads into a folder that isn't expected to exist. A test that wants something to outlast a
    // restart gives its own path to both runs.
    knownDevicesFile: () => options.knownDevicesFile ?? path.join(os.tmpdir(), 'marnu-no-such-folder', 'known.json'),
    ownerDir: () => options.ownerDir ?? path.join(os.tmpdir(), 'marnu-no-such-folder'),
    beginningsFile: options.beginningsFile ?? path.join(os.tmpdir(), 'marnu-no-such-folder', 'begun.json'),
    onShutOut: options.onShutOut ?? (async () => {}),
    askDirectory: options.askDirectory ?? (async () => ({ devices: [] })),
    line: {
      open: async () => client,
      settings: {
        read: () => settings,
        async change(patch) {
          // `patch` gets the current settings and returns just what changes: `{
          // remoteControlEnabled: false }` leaves `keepAwake` and the lists alone.
          settings = { ...settings, ...patch(settings) }
        },
        async setKeepAwake(keepAwake) {
          settings = { ...settings, keepAwake }
        },
      },
    },
  })
  // With remote control off the link isn't begun, and `begun` is `false` instead of what `begin`
  // returns.
  const begun = settings.remoteControlEnabled && link.begin()
  return {
    ...{ router, client, link, begun, end: link.dispose },
    /** Asks as the window does. */
    async ask<F extends (...args: never[]) => unknown>(
      channel: RequestChannel<F>,
      ...args: Parameters<F>
    ): Promise<Awaited<ReturnType<F>>> {
      // The types come from the channel alone; the answer is cast and not checked.
      return (await router.dispatch(caller, channel.name, args)) as Awaited<ReturnType<F>>
    },
    // Oldest first, and read anew with each call. The payload is wrapped because `flatMap`
    // flattens one level: a payload that is itself a list stays one entry.
    told: <P>(channel: PushChannel<P>): readonly P[] =>
      heard.flatMap((push) => (push.channel === channel.name ? [push.payload as P] : [])),
  }
}

export type LinkedComputer = ReturnType<typeof startLinkedComputer<MemoryClient>>
