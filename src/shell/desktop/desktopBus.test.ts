/*
 * Checks the desktop services against a bus where the test plays their counterparts: notification
 * server, dock, tray panel, settings portal, login manager and file chooser. One bus is started
 * before the tests and shared by them; `bus.play` answers calls under a given name, and
 * `bus.buses` is what the services connect through. Signals travel asynchronously, so their
 * effects are awaited with `vi.waitFor` instead of being read at once. A peer whose name is played
 * again later has to be closed first, as the portal is after each test that uses it.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PowerEvent } from '../types'
import { createAppearance } from './appearance'
import { createBadge } from './badge'
import { dictionary, objectHandler, readProperty, variantValue } from './busValues'
import type { Bus } from './dbus'
import { hasBusDaemon, startTestBus, type TestBus, testDeps } from './desktop.testing'
import type { FileRequest } from './dialogFiles'
import { choosePathsInPortal } from './fileChooserPortal'
import { createNotifications } from './notifications'
import { createPower } from './power'
import { createPrograms } from './programs'
import { createTray } from './tray'

// Every service talks to a real message bus here; the test plays the desktop on the other side.
describe.skipIf(!hasBusDaemon)('on a message bus', () => {
  let bus: TestBus
  beforeAll(async () => {
    bus = await startTestBus()
  })
  afterAll(() => bus.stop())

  test('a peer that never answers costs only the time limit', async () => {
    // The handler's promise never settles, so no reply is ever sent and only `timeoutMs` can end
    // the call.
    await bus.play('test.Silent', '/', () => new Promise(() => {}))
    const session = await bus.buses.session()
    const call = { destination: 'test.Silent', path: '/', interface: 'test.Silent', member: 'Wait', timeoutMs: 100 }
    // Without a session bus `session?.call` would be undefined, and `rejects` fails on something
    // that is no promise, so the test can't pass by accident.
    await expect(session?.call(call)).rejects.toThrow('did not answer')
  })

  test('a click on a notification reaches its own listener, and the text is no markup', async () => {
    const notifications = createNotifications(testDeps(), createPrograms({}), bus.buses)
    // Nobody plays the notification server yet, so showing answers false. The same object has to
    // succeed further down, which means that an early failure must not stick.
    expect(await notifications.show({ title: 'early', body: '' })).toBe(false)

    const shown: unknown[][] = []
    const path = '/org/freedesktop/Notifications'
    const desktop = await bus.play('org.freedesktop.Notifications', path, (_interface, member, body) => {
      if (member === 'GetCapabilities') return { signature: 'as', body: [['actions', 'body-markup', 'inline-reply']] }
      // Every member but GetCapabilities is taken for a notification. `push` returns the new
      // length, so the notifications get the ids 1, 2 and 3 in the order they were shown, and the
      // signals below refer to those.
      return { signature: 'u', body: [shown.push([...body])] }
    })
    const clicks: string[] = []
    const show = (title: string) =>
      notifications.show({ title, body: 'a < b & c', onClick: () => clicks.push(title), silent: true })
    expect(await show('one')).toBe(true)
    expect(await show('two')).toBe(true)
    // Arguments 3 to 5 of Notify are the title, the body and the actions. The server announced
    // `body-markup`, so `<` and `&` must arrive escaped, and `onClick` becomes the action
    // `default` with an empty label.
    expect(shown[1]?.slice(3, 6)).toEqual(['two', 'a &lt; b &amp; c', ['default', '']])
    expect(dictionary(shown[1]?.[6]).get('suppress-sound')).toBe(true)
    const signal = { path, interface: 'org.freedesktop.Notifications', member: 'ActionInvoked', signature: 'us' }
    // Id 2 belongs to 'two'. The listener of 'one' is still registered, so a mix-up of ids would
    // show in `clicks`.
    desktop.emit({ ...signal, body: [2, 'default'] })
    await vi.waitFor(() => expect(clicks).toEqual(['two']))

    const actions = ['Yes', 'No'].map((label) => ({ label, onClick: () => clicks.push(label) }))
    const reply = { label: 'Answer', onReply: (text: string) => clicks.push(text) }
    await notifications.show({ title: 'Now?', body: '', actions, reply })
    // Actions are a flat list of key and label pairs. Buttons use their index as the key, the
    // reply has a key of its own, and without an `onClick` there is no `default` pair.
    expect(shown[2]?.[5]).toEqual(['0', 'Yes', '1', 'No', 'inline-reply', 'Answer'])
    // Key '1' is the second button, 'No'. The reply that follows for the same id must still be
    // heard, so a click on a button may not drop the notification's listeners.
    desktop.emit({ ...signal, body: [3, '1'] })
    desktop.emit({ ...signal, member: 'NotificationReplied', body: [3, 'Later'] })
    await vi.waitFor(() => expect(clicks).toEqual(['two', 'No', 'Later']))
  })

  test('docks hear the number at the icon of the app', async () => {
    const heard: unknown[][] = []
    const dock = await bus.play('test.Dock', '/', () => null)
    dock.listen({ interface: 'com.canonical.Unity.LauncherEntry', member: 'Update' }, (body) => heard.push([...body]))
    // The answer itself doesn't matter, so a failure is swallowed. The bus handles the messages of
    // one connection in order, so a reply to this call shows that the earlier subscription was
    // handled. A signal sent before that would be lost to the dock.
    await readProperty(dock, { destination: 'org.freedesktop.DBus', path: '/', interface: 'none' }, 'x').catch(() => {}) // by then it listens
    await createBadge(testDeps(), bus.buses).set(3)
    await vi.waitFor(() => expect(heard).toHaveLength(1))
    expect(heard[0]?.[0]).toBe('application://marnu.desktop')
    const values = dictionary(heard[0]?.[1])
    // `Number` makes the comparison hold whether the count is read as a number or as a bigint.
    expect([Number(values.get('count')), values.get('count-visible')]).toEqual([3, true])
  })

  describe('tray', () => {
    let panel: Bus
    let registered: string[]
    // Whatever method is called, its first argument is recorded as the name of an icon. It is a
    // function because the test below starts the panel twice.
    const playPanel = () =>
      bus.play(
        'org.kde.StatusNotifierWatcher',
        '/StatusNotifierWatcher',
        objectHandler(
          'org.kde.StatusNotifierWatcher',
          () => ({ IsStatusNotifierHostRegistered: ['b', true] }),
          (_member, [name]) => {
            registered.push(String(name))
            return {}
          },
        ),
      )
    beforeEach(() => {
      registered = []
    })

    test('shows its menu, takes clicks, and comes back when the panel starts anew', async () => {
      const tray = createTray(testDeps(), bus.buses)
      const clicks: string[] = []
      const options = { iconPath: '/app/icons/tray.png', toolTip: 'Marnu', onClick: () => clicks.push('icon') }
      // No panel is on the bus yet, so there is nothing to register with and the answer is null.
      expect(await tray.create(options)).toBeNull()

      panel = await playPanel()
      const icon = await tray.create(options)
      icon?.setMenu([
        { label: 'Open my_file', onClick: () => clicks.push('open') },
        { type: 'separator' },
        { label: 'Quit', enabled: false, onClick: () => clicks.push('quit') },
      ])
      // The icon is addressed by the name it registered, as a panel would do it; the rest of the
      // test reuses this address.
      const item = {
        destination: registered[0] ?? '',
        path: '/StatusNotifierItem',
        interface: 'org.kde.StatusNotifierItem',
      }
      // The icon goes by its file name without folder and extension: /app/icons/tray.png becomes
      // `tray`.
      expect(await readProperty(panel, item, 'IconName')).toBe('tray')
      await expect(readProperty(panel, item, 'NoSuchProperty')).rejects.toThrow()
      await panel.call({ ...item, member: 'Activate', signature: 'ii', body: [0, 0] })

      // The path of the menu is read from the icon's own property, so the test doesn't depend on
      // where the menu is served.
      const menu = {
        ...item,
        path: String(await readProperty(panel, item, 'Menu')),
        interface: 'com.canonical.dbusmenu',
      }
      // Parent 0 is the root of the menu, depth -1 asks for all levels, and the empty list asks
      // for all properties. The answer holds a revision and then the layout, hence `layout[1]`.
      const layout = await panel.call({ ...menu, member: 'GetLayout', signature: 'iias', body: [0, -1, []] })
      const [, , children] = layout[1] as [number, unknown, unknown[]]
      // Children come wrapped in variants, so each is unwrapped before its id and properties can
      // be read.
      const entries = children.map((child) => {
        const [id, properties] = variantValue(child) as [number, unknown]
        return [id, Object.fromEntries(dictionary(properties))]
      })
      // Ids count from 1, since 0 is the root. The underscore is doubled because a single one
      // would mark an access key in this protocol.
      expect(entries).toEqual([
        [1, { label: 'Open my__file', enabled: true }],
        [2, { type: 'separator' }],
        [3, { label: 'Quit', enabled: false }],
      ])
      // Id 2 is the separator, 3 is disabled and 4 doesn't exist. None of these calls may fail,
      // and only id 1 may add a click; 'icon' comes from the Activate call above.
      for (const id of [1, 2, 3, 4]) {
        await panel.call({ ...menu, member: 'Event', signature: 'isvu', body: [id, 'clicked', ['i', 0], 0] })
      }
      expect(clicks).toEqual(['icon', 'open'])

      panel.close()
      await vi.waitFor(() => expect(icon?.isAlive()).toBe(false))
      panel = await playPanel()
      await vi.waitFor(() => expect(icon?.isAlive()).toBe(true))
      // The second registration came without another `create`, under the same bus name.
      // `registered` is emptied before each test, not between the two panels, so it holds both.
      expect(registered).toEqual([item.destination, item.destination])
      icon?.destroy()
      expect(icon?.isAlive()).toBe(false)
      // The name may vanish a little after `destroy`, so the call is repeated until it is
      // rejected. The pattern admits more than one wording of the bus for a name that nobody
      // holds.
      await vi.waitFor(() => expect(panel.call({ ...item, member: 'Activate' })).rejects.toThrow(/not provided|owner/))
    })
  })

  test('the dark flag follows the desktop, and the page where the desktop has no wish', async () => {
    const path = '/org/freedesktop/portal/desktop'
    const desktop = await bus.play('org.freedesktop.portal.Desktop', path, (_interface, member) =>
      // The older of the two forms, with a variant inside the variant.
      member === 'Read' ? { signature: 'v', body: [['v', ['u', 1]]] } : null,
    )
    // The page says light throughout, so the dark answer below can only have come from the
    // desktop.
    const pageAppearance = { isDark: () => false, onDarkChange: () => () => {} }
    const appearance = createAppearance(testDeps({ pageAppearance }), bus.buses)
    await appearance.asked
    expect(appearance.isDark()).toBe(true)
    const changes: boolean[] = []
    appearance.onDarkChange((dark) => changes.push(dark))
    const signal = { path, interface: 'org.freedesktop.portal.Settings', member: 'SettingChanged', signature: 'ssv' }
    // 1 means dark, 2 light and 0 no preference. Starting from dark, 2 gives false, 1 gives true,
    // and 0 falls back to the page's false. The second 0 changes nothing, so three changes are
    // reported for four signals.
    for (const scheme of [2, 1, 0, 0]) {
      desktop.emit({ ...signal, body: ['org.freedesktop.appearance', 'color-scheme', ['u', scheme]] })
    }
    await vi.waitFor(() => expect(changes).toEqual([false, true, false]))
    appearance.dispose()
    desktop.close()
  })

  test('power tells sleep and locks once each, and understands both units of idle time', async () => {
    const session = '/org/freedesktop/login1/session/_31'
    let locked = false
    const login = await bus.play('org.freedesktop.login1', '/org/freedesktop/login1', (_interface, member) =>
      member === 'GetSessionByPID' ? { signature: 'o', body: [session] } : null,
    )
    // The session is a second object on the same connection. `locked` is read at each request, so
    // assigning it later changes what the service is told.
    login.serve(
      session,
      objectHandler(
        'org.freedesktop.login1.Session',
        () => ({ LockedHint: ['b', locked] }),
        () => null,
      ),
    )
    const power = createPower(testDeps(), bus.buses)
    // No screen saver is played yet and the session isn't locked, so neither state can be told.
    expect(await power.idleState(60)).toBe('unknown')

    const events: PowerEvent[] = []
    for (const event of ['suspend', 'resume', 'lock-screen', 'unlock-screen'] as const) {
      power.on(event, () => events.push(event))
    }
    const sleep = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager', signature: 'b' }
    const own = { path: session, interface: 'org.freedesktop.login1.Session' }
    const hint = { path: session, interface: 'org.freedesktop.DBus.Properties', signature: 'sa{sv}as' }
    // The listeners are in place once a later answer of the bus has arrived.
    await delay(50)
    login.emit({ ...sleep, member: 'PrepareForSleep', body: [true] })
    login.emit({ ...sleep, member: 'PrepareForSleep', body: [false] })
    // The Lock signal and the LockedHint of true announce the same lock, yet one 'lock-screen' is
    // expected. The hint of false then gives the unlock.
    login.emit({ ...own, member: 'Lock' })
    for (const now of [true, false]) {
      login.emit({ ...hint, member: 'PropertiesChanged', body: [own.interface, [['LockedHint', ['b', now]]], []] })
    }
    await vi.waitFor(() => expect(events).toEqual(['suspend', 'resume', 'lock-screen', 'unlock-screen']))

    // The idle time is told once in seconds and once in milliseconds: 120 and 120000 for the same
    // two minutes. Both must be read as 120.
    for (const perSecond of [1, 1000]) {
      const start = Date.now() - 120_000
      const saver = await bus.play('org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver', () => ({
        signature: 'u',
        body: [Math.floor(((Date.now() - start) / 1000) * perSecond)],
      }))
      const fresh = createPower(testDeps(), bus.buses)
      // A precision of -1 allows a difference of less than 5 seconds, which leaves room for a slow
      // run.
      expect(await fresh.idleSeconds()).toBeCloseTo(120, -1)
      expect([await fresh.idleState(60), await fresh.idleState(600)]).toEqual(['idle', 'active'])
      saver.close()
    }
    locked = true
    // The last signal said unlocked and no new one was sent, so this answer has to come from
    // reading the property again.
    expect(await power.idleState(60)).toBe('locked')
  })

  describe('file dialog of the desktop', () => {
    const path = '/org/freedesktop/portal/desktop'
    const request: FileRequest = { kind: 'save', title: 'Save', folder: '/tmp', name: 'a.md', filters: [] }
    // Decoded, the name is `100% ä.md`: %25 is the percent sign, %20 the space, and %C3%A4 the two
    // UTF-8 bytes of ä.
    const odd = 'file:///tmp/100%25%20%C3%A4.md'
    const cases = [
      { name: 'a choice', kind: 'save', code: 0, uris: [odd], expected: ['/tmp/100% ä.md'] },
      { name: 'several', kind: 'file', code: 0, uris: [odd, 'file:///b'], expected: ['/tmp/100% ä.md', '/b'] },
      { name: 'a cancel', kind: 'save', code: 1, uris: [], expected: [] },
    ] as const
    test.each(cases)('answers $name', async ({ kind, code, uris, expected }) => {
      const options: ReadonlyMap<string, unknown>[] = []
      const portal = await bus.play('org.freedesktop.portal.Desktop', path, (_interface, member, body) => {
        if (member !== (kind === 'save' ? 'SaveFile' : 'OpenFile')) return null
        options.push(dictionary(body[2]))
        // This handle differs from the path that the response is sent from below, so the dialog
        // must already listen at the path made from its own token.
        return { signature: 'o', body: [`${path}/request/x`] }
      })
      // Not awaited here, because it settles only after the response that the test sends further
      // down.
      const answer = choosePathsInPortal(bus.buses, { ...request, kind, multiple: uris.length > 1 })
      await vi.waitFor(() => expect(options).toHaveLength(1))
      expect(options[0]?.get('current_name')).toBe(kind === 'save' ? 'a.md' : undefined)
      expect(options[0]?.get('multiple')).toBe(kind === 'file' ? true : undefined)
      // The folder travels as bytes with a closing zero byte, not as a string.
      expect(String(options[0]?.get('current_folder'))).toBe('/tmp\0')
      // The path of a request contains the caller's unique bus name without its colon and with
      // underscores for dots: `:1.5` becomes `1_5`.
      const sender = (await bus.buses.session())?.name.slice(1).replaceAll('.', '_')
      portal.emit({
        path: `${path}/request/${sender}/${options[0]?.get('handle_token')}`,
        interface: 'org.freedesktop.portal.Request',
        member: 'Response',
        signature: 'ua{sv}',
        body: [code, [['uris', ['as', uris]]]],
      })
      expect(await answer).toEqual(expected)
      portal.close()
    })

    test('is cancelled with the portal that shows it, and absent without one', async () => {
      let asked = false
      const portal = await bus.play('org.freedesktop.portal.Desktop', path, () => {
        asked = true
        return { signature: 'o', body: ['/x'] }
      })
      const answer = choosePathsInPortal(bus.buses, request)
      await vi.waitFor(() => expect(asked).toBe(true))
      portal.close()
      // An empty list means that the user chose nothing, and a vanished portal counts as that.
      // Undefined in the next line means that no dialog could be shown, so a caller can tell the
      // two apart.
      expect(await answer).toEqual([])
      expect(await choosePathsInPortal(bus.buses, request)).toBeUndefined()
    })
  })
})
