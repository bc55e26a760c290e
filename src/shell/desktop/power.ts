/*
 * Reports sleep, screen lock and idle time from D-Bus services. Signals of the login service come
 * in through listen, which starts at creation, and reach the registered listeners through tell;
 * lock changes pass through setLocked first. Questions about idle time and the lock don't use that
 * state but ask the services anew, and a failed call to a service gives null or false instead of
 * an error. The session path is searched for once and shared by the signals and the questions.
 */
import type { PowerEvent, ShellPower } from '../types'
import type { Buses } from './buses'
import { dictionary, readProperty } from './busValues'
import type { Bus } from './dbus'
import { keepAwake } from './keepAwake'
import type { DesktopDeps } from './types'

const login = { destination: 'org.freedesktop.login1', path: '/org/freedesktop/login1' }
const managerInterface = 'org.freedesktop.login1.Manager'
const sessionInterface = 'org.freedesktop.login1.Session'

export interface Power extends ShellPower {
  dispose(): void
}

export function createPower(deps: DesktopDeps, buses: Buses): Power {
  const { env, log } = deps
  const listeners = new Map<PowerEvent, Set<() => void>>()
  let locked = false
  let idleUnit: Promise<IdleUnit> | null = null

  const tell = (event: PowerEvent) => {
    // A copy, so that a listener added during the round waits for the next event.
    for (const listener of [...(listeners.get(event) ?? [])]) listener()
  }
  /** The request to lock and the lock itself are reported apart; listeners hear of one change. */
  const setLocked = (now: boolean) => {
    if (locked === now) return
    locked = now
    tell(now ? 'lock-screen' : 'unlock-screen')
  }

  /** The path of the user's desktop session at the login service. */
  let session: Promise<string | null> | null = null
  const findSession = (bus: Bus) => {
    // The promise is stored, not the path: callers at the same time share one search, and a search
    // that found null isn't repeated either.
    session ??= sessionPath(bus, env.XDG_SESSION_ID)
    return session
  }

  async function listen(): Promise<void> {
    const bus = await buses.system()
    if (!bus) return
    // Registered before the session is searched for, so sleep is reported even where no session is
    // found. The value is true before sleep and false after waking.
    bus.listen({ sender: login.destination, interface: managerInterface, member: 'PrepareForSleep' }, ([starts]) =>
      tell(starts ? 'suspend' : 'resume'),
    )
    const path = await findSession(bus)
    if (!path) return
    const own = { sender: login.destination, path }
    bus.listen({ ...own, interface: sessionInterface, member: 'Lock' }, () => setLocked(true))
    bus.listen({ ...own, interface: sessionInterface, member: 'Unlock' }, () => setLocked(false))
    const changed = { ...own, interface: 'org.freedesktop.DBus.Properties', member: 'PropertiesChanged' }
    bus.listen(changed, ([, properties]) => {
      const hint = dictionary(properties).get('LockedHint')
      if (typeof hint === 'boolean') setLocked(hint)
    })
  }

  async function idleSeconds(): Promise<number | null> {
    const bus = await buses.session()
    if (!bus) return loginIdleSeconds()
    const milliseconds = await number(bus, {
      destination: 'org.gnome.Mutter.IdleMonitor',
      path: '/org/gnome/Mutter/IdleMonitor/Core',
      interface: 'org.gnome.Mutter.IdleMonitor',
      member: 'GetIdletime',
    })
    if (milliseconds !== null) return milliseconds / 1000
    const idle = await number(bus, screenSaver)
    if (idle === null) return loginIdleSeconds()
    // Zero is the same in both units, so finding the unit can wait.
    if (idle === 0) return 0
    idleUnit ??= findIdleUnit(bus, idle)
    const unit = await idleUnit
    // An undecided look isn't kept: the next call measures again, and this one reports 0, which
    // idleState takes as active for any threshold above 0.
    if (unit === 'unknown') idleUnit = null
    return unit === 'milliseconds' ? idle / 1000 : unit === 'seconds' ? idle : 0
  }

  /** The login service only knows idle sessions; while it says "not idle" the seconds are open. */
  async function loginIdleSeconds(): Promise<number | null> {
    const bus = await buses.system()
    const path = bus && (await findSession(bus))
    if (!path) return null
    const target = { destination: login.destination, path, interface: sessionInterface }
    try {
      if ((await readProperty(bus, target, 'IdleHint')) !== true) return null
      const since = await readProperty(bus, target, 'IdleSinceHint')
      // IdleSinceHint is in microseconds since 1970: 1,000,000,000 becomes 1,000,000 ms, and at a
      // clock of 1,090,000 ms that is 90 seconds. The lower bound covers a clock that was set
      // back.
      return typeof since === 'number' ? Math.max(0, Date.now() - since / 1000) / 1000 : null
    } catch {
      return null
    }
  }

  /** As it is now: the signals alone don't tell it, since not every screen lock reports its end. */
  async function isLocked(): Promise<boolean> {
    const bus = await buses.system()
    const path = bus && (await findSession(bus))
    if (!path) return false
    const target = { destination: login.destination, path, interface: sessionInterface }
    return readProperty(bus, target, 'LockedHint').then(
      (hint) => hint === true,
      () => false,
    )
  }

  listen().catch((error: unknown) => log('warn', `power events are not available: ${error}`))

  return {
    idleSeconds,
    async idleState(thresholdSeconds) {
      const [isLockedNow, seconds] = await Promise.all([isLocked(), idleSeconds()])
      // The lock wins over idle time, whatever the seconds say. Without a lock, reaching the
      // threshold exactly already counts as idle.
      if (isLockedNow) return 'locked'
      if (seconds === null) return 'unknown'
      return seconds >= thresholdSeconds ? 'idle' : 'active'
    },
    on(event, listener) {
      const set = listeners.get(event) ?? new Set()
      // A set holds the same function once, so registering it twice and removing it once leaves
      // none.
      listeners.set(event, set.add(listener))
      return () => set.delete(listener)
    },
    keepAwake: (reason) => keepAwake(deps, reason),
    dispose: () => listeners.clear(),
  }
}

type IdleUnit = 'seconds' | 'milliseconds' | 'unknown'

const screenSaver = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
  member: 'GetSessionIdleTime',
}

/** Seconds are agreed on, yet some desktops answer milliseconds: a second look shows how fast the number grows. */
async function findIdleUnit(bus: Bus, before: number): Promise<IdleUnit> {
  await new Promise((resolve) => setTimeout(resolve, 200))
  const after = await number(bus, screenSaver)
  // Someone has touched the keyboard in between.
  if (after === null || after < before) return 'unknown'
  // In 200 ms a count of seconds grows by 0 or 1, one of milliseconds by about 200: 5000 to 5203
  // gives 203, so milliseconds; 5 to 6 gives 1, so seconds.
  return after - before > 50 ? 'milliseconds' : 'seconds'
}

async function number(bus: Bus, call: Parameters<Bus['call']>[0]): Promise<number | null> {
  try {
    const [value] = await bus.call(call)
    return typeof value === 'number' ? value : null
  } catch {
    return null
  }
}

/** The session this process runs in, else the one the user sees: a service of the user belongs to none. */
async function sessionPath(bus: Bus, sessionId: string | undefined): Promise<string | null> {
  const manager = { ...login, interface: managerInterface }
  const attempts = [
    async () => {
      const byId = { ...manager, member: 'GetSession', signature: 's', body: [sessionId ?? ''] }
      return sessionId ? (await bus.call(byId))[0] : null
    },
    async () => (await bus.call({ ...manager, member: 'GetSessionByPID', signature: 'u', body: [process.pid] }))[0],
    async () => {
      const user = { ...login, path: '/org/freedesktop/login1/user/self', interface: 'org.freedesktop.login1.User' }
      const display = await readProperty(bus, user, 'Display')
      return Array.isArray(display) ? display[1] : null
    },
  ]
  // The order matters, as the first usable path wins; an attempt that fails counts as null and the
  // next one is tried. The path "/" stands for no session.
  for (const attempt of attempts) {
    const found = await attempt().catch(() => null)
    if (typeof found === 'string' && found.startsWith('/') && found !== '/') return found
  }
  return null
}
