/*
 * Finds the addresses of the session and system bus and hands out one shared connection for each.
 * The first request starts connecting, and callers who come meanwhile wait for the same promise. A
 * connection found closed is dropped and replaced within the same request. On platforms other than
 * Linux there is no address, so callers get null and must cope without a bus.
 */
import { existsSync } from 'node:fs'
import { type Bus, connectBus } from './dbus'
import type { DesktopDeps } from './types'

/** The two message buses, connected when first asked for, and anew once a connection has ended. */
export interface Buses {
  session(): Promise<Bus | null>
  system(): Promise<Bus | null>
  dispose(): void
}

export function createBuses({ facts, env, log }: Pick<DesktopDeps, 'facts' | 'env' | 'log'>): Buses {
  const linux = facts.platform === 'linux'
  const session = sharedBus(() => (linux ? sessionAddress(env) : null), log)
  const system = sharedBus(() => (linux ? systemAddress(env) : null), log)
  return {
    session: session.get,
    system: system.get,
    dispose() {
      session.dispose()
      system.dispose()
    },
  }
}

function sharedBus(address: () => string | null, log: DesktopDeps['log']) {
  let current: Promise<Bus | null> | null = null
  let disposed = false
  const unusable = (error: unknown) => {
    log('warn', `the message bus can't be used: ${error}`)
    return null
  }
  const connect = async (): Promise<Bus | null> => {
    // Looked up at each attempt, so a socket that appears later is still found.
    const target = address()
    const bus = target ? await connectBus(target).catch(unusable) : null
    // After a dispose during connecting, the promise yields null and dispose has nothing to close,
    // so the new connection is closed here.
    if (bus && disposed) bus.close()
    return disposed ? null : bus
  }
  const open = async (): Promise<Bus | null> => {
    current ??= connect()
    const attempt = current
    const bus = await attempt
    if (bus?.isOpen()) return bus
    // Only the first who notices forgets the dead connection; the others share the new one.
    if (current === attempt) current = null
    return null
  }
  return {
    async get(): Promise<Bus | null> {
      if (disposed) return null
      // Must be read before open() changes it. A kept attempt may be dead and earns one more try;
      // a fresh attempt that failed just now does not.
      const hadOne = current !== null
      return (await open()) ?? (hadOne ? open() : null)
    },
    dispose() {
      disposed = true
      void current?.then((bus) => bus?.close())
    },
  }
}

function sessionAddress(env: DesktopDeps['env']): string | null {
  if (env.DBUS_SESSION_BUS_ADDRESS) return env.DBUS_SESSION_BUS_ADDRESS
  const socket = env.XDG_RUNTIME_DIR ? `${env.XDG_RUNTIME_DIR}/bus` : ''
  return socket && existsSync(socket) ? `unix:path=${socket}` : null
}

function systemAddress(env: DesktopDeps['env']): string | null {
  if (env.DBUS_SYSTEM_BUS_ADDRESS) return env.DBUS_SYSTEM_BUS_ADDRESS
  const socket = ['/run/dbus/system_bus_socket', '/var/run/dbus/system_bus_socket'].find((path) => existsSync(path))
  return socket ? `unix:path=${socket}` : null
}
