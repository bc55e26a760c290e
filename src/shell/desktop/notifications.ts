/*
 * Shows notifications and brings clicks and replies back to the caller. On Linux they go over the
 * session bus: show sends Notify, stores the options under the returned id, and the signals that
 * come in later look them up there. On macOS a script shows title and body, and nothing comes back
 * from it. Elsewhere show answers false.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { NotificationOptions, ShellNotifications } from '../types'
import type { Buses } from './buses'
import type { Bus } from './dbus'
import type { Programs } from './programs'
import type { DesktopDeps } from './types'

const service = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
/** Desktops that never say that a notification was closed must not fill the memory. */
const MAX_WAITING_CLICKS = 100
/** KDE's name for the button that opens a field. */
const REPLY_ACTION = 'inline-reply'

export function createNotifications(deps: DesktopDeps, programs: Programs, buses: Buses): ShellNotifications {
  const waiting = new BoundedMap<number, NotificationOptions>(MAX_WAITING_CLICKS)
  let listening: Bus | null = null

  // Subscribes once per bus connection. With a new bus the stored ids are dropped, since they were
  // given out over the old one.
  function listen(bus: Bus): void {
    if (listening === bus) return
    listening = bus
    waiting.clear()
    const match = { sender: service.destination, path: service.path, interface: service.interface }
    // The action is "default" or an index written as text: "1" calls the second action. An unknown
    // id, or a key that is no number, finds nothing and does nothing.
    bus.listen({ ...match, member: 'ActionInvoked' }, ([id, action]) => {
      const { onClick, actions = [] } = waiting.get(Number(id)) ?? {}
      if (action === 'default') onClick?.()
      else actions[Number(action)]?.onClick()
    })
    bus.listen({ ...match, member: 'NotificationReplied' }, ([id, text]) => {
      waiting.get(Number(id))?.reply?.onReply(String(text))
    })
    bus.listen({ ...match, member: 'NotificationClosed' }, ([id]) => waiting.delete(Number(id)))
  }

  async function showOnLinux(options: NotificationOptions): Promise<boolean> {
    const bus = await buses.session()
    if (!bus) return false
    listen(bus)
    const capabilities = await capabilitiesOf(bus)
    // Escaped just where the desktop reads markup; elsewhere the user would see "&lt;" in place of
    // "<".
    const body = capabilities.includes('body-markup') ? escapeMarkup(options.body) : options.body
    // A flat list of keys and labels in turn: a click handler and the labels Open and Later give
    // default, "", 0, Open, 1, Later. The indexes are those of options.actions, which the listener
    // relies on.
    const actions = [
      ...(options.onClick ? ['default', ''] : []),
      ...(capabilities.includes('actions') ? (options.actions ?? []) : []).flatMap(({ label }, index) => [
        String(index),
        clean(label),
      ]),
      ...(options.reply && capabilities.includes(REPLY_ACTION) ? [REPLY_ACTION, clean(options.reply.label)] : []),
    ]
    const hints = options.silent ? [['suppress-sound', ['b', true]]] : []
    try {
      // The 0 asks for a new notification instead of replacing one, and -1 leaves the time on
      // screen to the desktop.
      const [id] = await bus.call({
        ...service,
        member: 'Notify',
        signature: 'susssasa{sv}i',
        body: [deps.applicationName, 0, '', clean(options.title), clean(body), actions, hints, -1],
      })
      // Without actions no signal could call anything back, so nothing is stored.
      if (actions.length) waiting.set(Number(id), options)
      return true
    } catch {
      // Nobody shows notifications here; the caller is told.
      return false
    }
  }

  return {
    async show(options) {
      if (deps.facts.platform === 'linux') return showOnLinux(options)
      if (deps.facts.platform !== 'darwin') return false
      // Title and body are arguments of the script and not part of its source, so quotes in them
      // need no escaping.
      const args = ['-e', MACOS_SCRIPT, options.title, options.body]
      const result = await programs.run('/usr/bin/osascript', args, { limitMs: 5000 })
      return result.code === 0
    },
  }
}

const MACOS_SCRIPT = `on run argv
  display notification (item 2 of argv) with title (item 1 of argv)
end run`

/** What this desktop can do with a notification. */
async function capabilitiesOf(bus: Bus): Promise<readonly unknown[]> {
  try {
    const [capabilities] = await bus.call({ ...service, member: 'GetCapabilities' })
    return Array.isArray(capabilities) ? capabilities : []
  } catch {
    // A failed question counts as no capabilities: the notification still goes out, with plain
    // text and without buttons.
    return []
  }
}

function escapeMarkup(text: string): string {
  // The ampersand goes first; otherwise "<" would turn into "&amp;lt;".
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

/** The bus takes no text with a zero character. */
function clean(text: string): string {
  return text.replaceAll('\0', '')
}
