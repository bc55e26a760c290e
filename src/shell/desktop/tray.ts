/*
 * Shows an icon in the panel by way of the session bus. The item and its menu are served first,
 * then a bus name is requested, and only then is the watcher told that name, since a panel may
 * read the properties as soon as it hears of the item. From then on a change of the watcher's
 * owner leads to a new registration. Whatever has to be undone is collected in `releases`, and an
 * empty list also means that the tray was destroyed.
 */
import path from 'node:path'
import type { ShellTray, Tray } from '../types'
import type { Buses } from './buses'
import { objectHandler, readProperty, type Variant } from './busValues'
import type { Bus } from './dbus'
import { createTrayMenu } from './trayMenu'
import type { DesktopDeps } from './types'

const watcher = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}
const daemon = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/StatusNotifierItem/Menu'
const ITEM_INTERFACE = 'org.kde.StatusNotifierItem'

/** A tray icon as a status notifier item, which the desktop's panel draws. */
export function createTray({ applicationName, log }: DesktopDeps, buses: Buses): ShellTray {
  // Together with the process id this keeps the bus names apart when one process creates several
  // icons: the first ends in `-1`, the next in `-2`.
  let count = 0
  return {
    async create(options) {
      const bus = await buses.session()
      // The caller gets null rather than an icon that nobody would draw.
      if (!bus || !(await hasHost(bus))) return null
      const name = `org.kde.StatusNotifierItem-${process.pid}-${++count}`
      const menu = createTrayMenu(bus, MENU_PATH)
      const stopItem = bus.serve(ITEM_PATH, itemHandler(applicationName, options))
      const releases = [menu.dispose, stopItem]
      const release = () => {
        // The list is emptied before the first stop runs, so a second call finds nothing left to
        // undo.
        for (const stop of releases.splice(0)) stop()
      }
      try {
        await bus.call({ ...daemon, member: 'RequestName', signature: 'su', body: [name, 0] })
        await register(bus, name)
      } catch (error) {
        release()
        log('warn', `the desktop took no tray icon: ${error}`)
        return null
      }

      // False from the moment the watcher's owner changes until a new registration succeeds;
      // `isAlive` tells the caller so in the meantime.
      let hosted = true
      releases.push(
        watchOwner(bus, watcher.destination, (owner) => {
          hosted = false
          // An empty owner means that the watcher has left the bus. The listener stays, so the
          // next owner brings the icon back.
          if (!owner) return
          // The panel has started anew and knows nothing of us yet.
          register(bus, name).then(
            () => {
              hosted = true
            },
            (error: unknown) => log('warn', `the tray icon did not come back: ${error}`),
          )
        }),
      )
      const tray: Tray = {
        isAlive: () => hosted && releases.length > 0 && bus.isOpen(),
        setMenu: menu.set,
        destroy() {
          if (!releases.length) return
          // This also ends the listener for the watcher, so a panel that starts later can't bring
          // a destroyed icon back.
          release()
          // Panels drop the item when its name is gone. Fails only with the bus itself.
          bus.call({ ...daemon, member: 'ReleaseName', signature: 's', body: [name] }).catch(() => {})
        },
      }
      return tray
    },
  }
}

async function hasHost(bus: Bus): Promise<boolean> {
  // Nobody watches for tray icons when this fails.
  return (await readProperty(bus, watcher, 'IsStatusNotifierHostRegistered').catch(() => false)) === true
}

async function register(bus: Bus, name: string): Promise<void> {
  await bus.call({ ...watcher, member: 'RegisterStatusNotifierItem', signature: 's', body: [name] })
}

function watchOwner(bus: Bus, name: string, listener: (owner: string) => void): () => void {
  return bus.listen({ sender: daemon.destination, interface: daemon.interface, member: 'NameOwnerChanged' }, (body) => {
    // The signal comes for every name on the bus and carries the name, its old owner and its new
    // one, in this order.
    if (body[0] === name) listener(String(body[2] ?? ''))
  })
}

function itemHandler(applicationName: string, options: Parameters<ShellTray['create']>[0]) {
  // The icon is given by name, so the pixmaps stay empty: `/a/tray.png` becomes the folder `/a`
  // and the name `tray`.
  const properties: Readonly<Record<string, Variant>> = {
    Category: ['s', 'ApplicationStatus'],
    Id: ['s', applicationName],
    Title: ['s', applicationName],
    Status: ['s', 'Active'],
    WindowId: ['i', 0],
    // Panels look the icon up by its name in this folder.
    IconThemePath: ['s', path.dirname(options.iconPath)],
    IconName: ['s', path.parse(options.iconPath).name],
    IconPixmap: ['a(iiay)', []],
    OverlayIconName: ['s', ''],
    OverlayIconPixmap: ['a(iiay)', []],
    AttentionIconName: ['s', ''],
    AttentionIconPixmap: ['a(iiay)', []],
    AttentionMovieName: ['s', ''],
    ToolTip: ['(sa(iiay)ss)', ['', [], options.toolTip, '']],
    ItemIsMenu: ['b', false],
    Menu: ['o', MENU_PATH],
  }
  // Calls that panels may make and that have no effect here. They get the same empty reply as
  // `Activate`, while an unknown member gives null.
  const silent = new Set(['SecondaryActivate', 'ContextMenu', 'Scroll', 'ProvideXdgActivationToken'])
  return objectHandler(
    ITEM_INTERFACE,
    () => properties,
    (member) => {
      if (member === 'Activate') options.onClick()
      return member === 'Activate' || silent.has(member) ? {} : null
    },
  )
}
