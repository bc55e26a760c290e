/*
 * Serves a flat menu on the bus and answers the panel's questions from the list held here. `set`
 * replaces the list, raises the revision and sends a signal, upon which the panel can fetch the
 * new layout. Clicks come back as ids, which are positions in the list, so they are looked up in
 * the list that is current when they arrive.
 */
import type { MenuItem } from '../types'
import { objectHandler, type Variant } from './busValues'
import type { Bus, BusReply } from './dbus'

const MENU_INTERFACE = 'com.canonical.dbusmenu'

type ItemProperties = Readonly<Record<string, Variant>>

export interface TrayMenu {
  set(items: readonly MenuItem[]): void
  dispose(): void
}

/** A menu that the desktop's panel reads, draws and reports clicks of. Item n of the list has the id n + 1; 0 is the root. */
export function createTrayMenu(bus: Bus, path: string): TrayMenu {
  let items: readonly MenuItem[] = []
  // Sent with each layout and each signal, so that the panel can tell a new layout from one it
  // has. The first `set` announces 2.
  let revision = 1

  const propertiesOf = (id: number): ItemProperties | null => {
    const item = items[id - 1]
    return id === 0 ? { 'children-display': ['s', 'submenu'] } : item ? itemProperties(item) : null
  }
  // A depth of -1 asks for all levels and, like any other than 0, includes the children. These are
  // built with depth 0 and an id of at least 1, so the recursion ends after one level.
  const node = (id: number, depth: number): unknown => {
    const children = id === 0 && depth !== 0 ? items.map((_, index) => ['(ia{sv}av)', node(index + 1, 0)]) : []
    return [id, Object.entries(propertiesOf(id) ?? {}), children]
  }
  const click = (id: unknown, event: unknown) => {
    // The root's id 0 leads to index -1 and an unknown id past the end; both give undefined, and
    // the click is ignored.
    const item = items[Number(id) - 1]
    // An item without `enabled` counts as enabled, in line with what `itemProperties` tells the
    // panel.
    if (event === 'clicked' && item && item.enabled !== false) item.onClick?.()
  }

  const methods = (member: string, body: readonly unknown[]): BusReply | null => {
    const [first, second] = body
    switch (member) {
      case 'GetLayout': {
        const id = Number(first)
        if (!propertiesOf(id)) throw new Error(`No menu item ${id}`)
        return { signature: 'u(ia{sv}av)', body: [revision, node(id, Number(second))] }
      }
      case 'GetGroupProperties': {
        // An empty list of ids asks for all of them, the root included. Ids that don't exist are
        // left out of the answer rather than failing the whole call.
        const asked = Array.isArray(first) && first.length ? first.map(Number) : [0, ...items.map((_, i) => i + 1)]
        const found = asked.flatMap((id) => {
          const properties = propertiesOf(id)
          return properties ? [[id, Object.entries(properties)]] : []
        })
        return { signature: 'a(ia{sv})', body: [found] }
      }
      case 'GetProperty': {
        const value = propertiesOf(Number(first))?.[String(second)]
        return value ? { signature: 'v', body: [value] } : null
      }
      case 'Event':
        click(first, second)
        return {}
      case 'EventGroup':
        // The first two parts of each event are the item's id and the kind of event; the rest
        // isn't needed. The reply has room for ids that weren't found and stays empty.
        for (const event of Array.isArray(first) ? first : []) if (Array.isArray(event)) click(event[0], event[1])
        return { signature: 'ai', body: [[]] }
      case 'AboutToShow':
        // False says that the panel needn't fetch the layout again before it opens the menu, as
        // `set` has already announced each change.
        return { signature: 'b', body: [false] }
      case 'AboutToShowGroup':
        return { signature: 'aiai', body: [[], []] }
      default:
        return null
    }
  }

  const properties: ItemProperties = {
    Version: ['u', 3],
    TextDirection: ['s', 'ltr'],
    Status: ['s', 'normal'],
    IconThemePath: ['as', []],
  }
  const dispose = bus.serve(
    path,
    objectHandler(MENU_INTERFACE, () => properties, methods),
  )
  return {
    set(next) {
      items = next
      revision++
      // The 0 is the root's id: the layout has changed from there down, so no single item is
      // named.
      bus.emit({ path, interface: MENU_INTERFACE, member: 'LayoutUpdated', signature: 'ui', body: [revision, 0] })
    },
    dispose,
  }
}

function itemProperties(item: MenuItem): ItemProperties {
  if (item.type === 'separator') return { type: ['s', 'separator'] }
  return {
    // A single underscore would mark the next letter as the key of the item.
    label: ['s', (item.label ?? '').replaceAll('_', '__')],
    enabled: ['b', item.enabled !== false],
  }
}
