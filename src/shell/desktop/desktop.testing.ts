import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type Buses, createBuses } from './buses'
import { type Bus, connectBus, type MethodHandler } from './dbus'
import type { DesktopDeps, DialogPage } from './types'

// For tests: a message bus of their own, on which they play the desktop's part.

export const hasBusDaemon = existsSync('/usr/bin/dbus-daemon')

export interface TestBus {
  readonly address: string
  /** The buses as the services under test see them; both are this one. */
  readonly buses: Buses
  /** Another process of the desktop, as it were, that owns a name and answers calls to one object. */
  play(name: string, path: string, handler: MethodHandler): Promise<Bus>
  stop(): Promise<void>
}

/**
 * The policy lets each connection own any name and send to anyone, so a test can take the names of
 * real desktop services.
 */
const CONFIG = `<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen>
<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`

export async function startTestBus(): Promise<TestBus> {
  const folder = await temporaryFolder()
  const config = path.join(folder, 'bus.conf')
  await writeFile(config, CONFIG)
  const daemon: ChildProcess = spawn('/usr/bin/dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address'])
  // The daemon prints its address once it listens; waiting for the first output therefore also
  // waits until it can be reached.
  const [line] = daemon.stdout ? await once(daemon.stdout, 'data') : []
  const address = String(line).trim()
  const env = { DBUS_SESSION_BUS_ADDRESS: address, DBUS_SYSTEM_BUS_ADDRESS: address }
  // The default platform of testDeps is linux, without which createBuses would ignore both
  // addresses.
  const buses = createBuses(testDeps({ env }))
  const actors: Bus[] = []
  return {
    address,
    buses,
    async play(name, objectPath, handler) {
      const bus = await connectBus(address)
      if (!bus) throw new Error('no connection to the test bus')
      actors.push(bus)
      // The handler is in place before the name is requested, so a call sent as soon as the name
      // has an owner finds it.
      bus.serve(objectPath, handler)
      await bus.call({
        destination: 'org.freedesktop.DBus',
        path: '/org/freedesktop/DBus',
        interface: 'org.freedesktop.DBus',
        member: 'RequestName',
        signature: 'su',
        body: [name, 0],
      })
      return bus
    },
    async stop() {
      buses.dispose()
      for (const bus of actors) bus.close()
      // Listening starts before the kill, so the exit can't be missed. The folder goes last, when
      // the daemon no longer runs.
      const ended = once(daemon, 'exit')
      daemon.kill()
      await ended
      await rm(folder, { recursive: true })
    },
  }
}

export function temporaryFolder(): Promise<string> {
  // Makes a new folder for each call; the caller has to remove it.
  return mkdtemp(path.join(tmpdir(), 'desktop-'))
}

export type TestDeps = Partial<Omit<DesktopDeps, 'paths'>> & { readonly root?: string }

/** A desktop with nothing on it; what a test needs is added. */
export function testDeps({ root = '/nowhere', ...deps }: TestDeps = {}): DesktopDeps {
  // Rejects, so a test that falls back to the page unexpectedly fails with this message unless the
  // code under test catches it.
  const refuse = async (): Promise<never> => {
    throw new Error('no page is open')
  }
  // The given fields come last and replace whole defaults, not parts of them: facts with just a
  // platform would lose the version and locale. Paths can be changed through root alone.
  return {
    facts: { platform: 'linux', version: '1.0.0', packaged: true, locale: 'en-US' },
    paths: {
      userData: path.join(root, 'data'),
      logs: path.join(root, 'logs'),
      crashDumps: path.join(root, 'dumps'),
      app: root,
      workers: root,
      resources: root,
      temp: tmpdir(),
      home: root,
      desktop: root,
      downloads: root,
      config: path.join(root, 'config'),
    },
    applicationName: 'Marnu',
    env: {},
    log: () => {},
    showDialogPage: (_page: DialogPage) => refuse(),
    pageClipboard: { writeText: refuse, readText: refuse, writePng: refuse },
    pageAppearance: { isDark: () => null, onDarkChange: () => () => {} },
    pageLook: async () => '',
    ...deps,
  }
}
