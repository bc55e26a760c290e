/*
 * Runs the real desktop host against a fake shell, a fake screen process and settings kept in
 * memory. The function computer builds one such host and gives back helpers that send requests as
 * a linked device or as a window, along with the arrays in which input, dialogs and processes are
 * noted. Each test enables the host, starts a lease and then checks what a device gets to see or
 * do. What a test has set up is disposed of after it by way of the ends list.
 */
import { remoteDesktopChannels } from '@marnu/maker-shared/channels'
import type { DesktopLease } from '@marnu/maker-shared/remoteDesktop/requests'
import { afterEach, expect, test } from 'vitest'
import type { Helper, Shell, ShellOtherPrograms } from '../../../shell/types'
import { createLogger } from '../../foundation/logger'
import { createFakeShell } from '../../foundation/window/fakeShell.testing'
import type { ScreenLines } from '../directRoads'
import { createInputTurns } from '../inputTurns'
import type { ScreenOrder } from '../x11/types'
import { createDesktopHost } from '.'

const ends: (() => void)[] = []
afterEach(() => {
  // splice empties the list while handing it over, so no test disposes of the hosts of an earlier
  // one.
  for (const end of ends.splice(0)) end()
})

type Message = { readonly id: number; readonly order: ScreenOrder }

/** A computer with a screen that only notes what is done on it. */
function computer({ leaseMs = 60_000 } = {}) {
  const { shell, router, texts, boxes, dispose } = createFakeShell()
  const acts: unknown[] = []
  const processes: { readonly isEnded: () => boolean; readonly lose: () => void }[] = []
  // look waits for this before it answers. It is read at each call, so a test has to replace it
  // before it asks for the picture.
  let onPicture = Promise.resolve()
  const startHelper: Shell['startHelper'] = () => {
    const listeners: Record<string, ((value: never) => void)[]> = { message: [], exit: [] }
    const emit = (event: string, value: unknown) => {
      for (const listener of listeners[event] ?? []) listener(value as never)
    }
    let isEnded = false
    // Both kill and lose lead here, so a process that is told to end and one that is lost look the
    // same from outside.
    const exit = () => {
      isEnded = true
      emit('exit', 0)
    }
    processes.push({ isEnded: () => isEnded, lose: exit })
    const answers = {
      displays: () => [{ id: 'screen', name: 'screen', width: 800, height: 600 }],
      look: () => onPicture.then(() => ({ picture: { state: 1, jpeg: Buffer.from('picture') } })),
      act: (_: string, events: unknown) => void acts.push(events),
      piecesOf: (text: string) => [{ text, hasKeys: true }],
    }
    return {
      pid: 1,
      async send(message: unknown) {
        const { id, order } = message as Message
        // An order is the name of a call followed by its arguments: ['piecesOf', 'a'] runs
        // piecesOf with 'a'.
        const [call, ...input] = order
        const work = answers[call as keyof typeof answers] as (...input: unknown[]) => unknown
        const answer = await work(...input)
        emit('message', { id, answer })
      },
      on(event: string, listener: (value: never) => void) {
        listeners[event]?.push(listener)
        return () => {}
      },
      kill: exit,
    } as unknown as Helper
  }
  let kept = { remoteDesktopEnabled: false, remoteDesktopDevices: [] as readonly string[] }
  // Handed out by reference, so a device pushed in by a test is there the next time the host asks
  // for the list.
  const devices = [{ deviceId: 'laptop', name: 'Laptop' }]
  const lines: { onPart?: (peer: string, line: string, bytes: Uint8Array) => void; sent: string[] } = { sent: [] }
  const host = createDesktopHost({
    shell: {
      ...shell,
      startHelper,
      power: { ...shell.power, idleState: async () => 'active' },
      otherPrograms: {
        screens: async () => [],
        openSmallWindow: async () => ({
          window: await shell.windows.open({ label: 'strip', route: '/' }),
          scale: async () => 1,
          show: async () => {},
        }),
      } as unknown as ShellOtherPrograms,
    },
    ...{ router, text: texts.t, display: ':1', notesFile: '/nowhere', leaseMs, log: createLogger('test') },
    settings: {
      read: () => kept,
      update: async (change) => {
        kept = { ...kept, ...change(kept) }
      },
    },
    listDevices: async () => devices,
    inputTurns: createInputTurns(),
    // Keeps the host's onPart, through which a test speaks as the other computer; what the host
    // answers lands in sent.
    openLines(_, { onPart }) {
      lines.onPart = onPart
      const none = { isOpen: () => true, close() {}, dispose() {}, accept: async () => 'sdp' }
      return {
        ...none,
        send: (_peer: string, _line: string, bytes: Uint8Array) => lines.sent.push(String(bytes)),
      } as unknown as ScreenLines
    },
  })
  ends.push(host.dispose, dispose)
  const { ask, setEnabled, stop, getState } = remoteDesktopChannels.remoteDesktop
  const window = async () => ({
    kind: 'window' as const,
    window: await shell.windows.open({ label: 'main', route: '/' }),
  })
  const shutOut = new AbortController()
  return {
    ...{ acts, boxes, processes, devices, lines, shutOut },
    ask: async (deviceId: string, request: object) =>
      router.dispatch({ kind: 'device', deviceId, shutOut: shutOut.signal }, ask.name, [request]),
    enable: async (isOn = true) => router.dispatch(await window(), setEnabled.name, [isOn]),
    stop: async () => router.dispatch(await window(), stop.name, []),
    state: async () => router.dispatch(await window(), getState.name, []),
    holdPictures(until: Promise<void>) {
      onPicture = until
    },
    // Goes through this.ask, so it has to be called as a method of the object.
    async start(deviceId = 'laptop') {
      return (await this.ask(deviceId, { op: 'start' })) as DesktopLease
    },
  }
}

test('nobody sees the screen before the user lets them; a device that came later is allowed there', async () => {
  const screen = computer()
  await expect(screen.start()).rejects.toThrow('DESKTOP_DISABLED')
  await screen.enable()
  expect((await screen.start()).display).toMatchObject({ width: 800 })
  await expect(screen.start('phone')).rejects.toThrow('DESKTOP_BUSY')
  await screen.enable(false)
  await screen.enable()
  // The phone joins after the list of allowed devices was stored, so it isn't on it and the user
  // has to be asked at the screen.
  screen.devices.push({ deviceId: 'phone', name: 'Phone' })
  const asked = screen.start('phone')
  await expect.poll(() => screen.boxes[0]?.message).toContain('Phone')
  screen.boxes[0]?.answer(0)
  await expect(asked).rejects.toThrow('DESKTOP_NOT_ALLOWED')
  const again = screen.start('phone')
  await expect.poll(() => screen.boxes).toHaveLength(2)
  screen.boxes[1]?.answer(1)
  expect(await again).toMatchObject({ controlling: false })
  expect(await screen.state()).toMatchObject({ viewer: { name: 'Phone', isControlling: false } })
})

test('who only watches moves nothing; what comes twice counts once', async () => {
  const screen = computer()
  await screen.enable()
  const { lease } = await screen.start()
  const type = (sequence: number) =>
    screen.ask('laptop', { op: 'input', lease, sequence, events: [{ kind: 'text', text: String(sequence) }] })
  await expect(type(1)).rejects.toThrow('DESKTOP_VIEW_ONLY')
  await screen.ask('laptop', { op: 'control', lease, want: true })
  // Batch 1 was refused before its number was noted, so it counts now. The second 2 and the late 1
  // aren't above the last number, 2, and are dropped; 3 is above it and is typed.
  for (const sequence of [1, 2, 2, 1, 3]) await type(sequence)
  expect(screen.acts).toEqual(['1', '2', '3'].map((text) => [{ kind: 'text', text }]))
  await expect(screen.ask('phone', { op: 'frame', lease })).rejects.toThrow('DESKTOP_LEASE_EXPIRED')
})

test('what the user has stopped stays stopped until he allows it again', async () => {
  const screen = computer()
  await screen.enable()
  const { lease } = await screen.start()
  await screen.stop()
  expect(screen.processes[0]?.isEnded()).toBe(true)
  await expect(screen.ask('laptop', { op: 'frame', lease })).rejects.toThrow('DESKTOP_STOPPED')
  // Nobody answers the box, so this start is left hanging, and the catch keeps a later failure
  // from spoiling the run.
  void screen.start().catch(() => {})
  await expect.poll(() => screen.boxes).toHaveLength(1)
})

test('a picture that is on its way when the device is shut out doesn’t leave', async () => {
  const screen = computer()
  await screen.enable()
  const { lease } = await screen.start()
  let arrive = () => {}
  screen.holdPictures(new Promise((resolve) => (arrive = resolve)))
  const picture = screen.ask('laptop', { op: 'frame', lease })
  await Promise.resolve()
  // The lease ends here while the picture is still held back. The check after the work then
  // refuses the finished picture, and as the user has stopped nothing, the code is
  // DESKTOP_LEASE_EXPIRED and not DESKTOP_STOPPED.
  screen.shutOut.abort()
  arrive()
  await expect(picture).rejects.toThrow('DESKTOP_LEASE_EXPIRED')
  expect(await screen.state()).toMatchObject({ viewer: null })
})

test('a viewer of whom nothing is heard loses the screen, and a lost process is followed by one that tidies up', async () => {
  const screen = computer({ leaseMs: 300 })
  await screen.enable()
  await screen.start()
  // The state is asked for by a window, which renews no lease, so the lease runs out after 300 ms.
  await expect.poll(screen.state).toMatchObject({ viewer: null })
  await screen.start()
  // Process 0 belonged to the lease that ran out and 1 belongs to this one; 2 is the one that mend
  // opens.
  screen.processes[1]?.lose()
  expect(await screen.state()).toMatchObject({ viewer: null })
  await expect.poll(() => screen.processes[2]?.isEnded()).toBe(true)
})

test('over a direct line only the device of the lease is answered', async () => {
  const screen = computer()
  await screen.enable()
  const { lease } = await screen.start()
  const line = '00000000-0000-4000-8000-000000000000'
  await screen.ask('laptop', { op: 'connect', lease, line, sdp: 'sdp' })
  const say = (peer: string, on: string, id: number) =>
    screen.lines.onPart?.(peer, on, Buffer.from(JSON.stringify({ id, request: { op: 'heartbeat', lease } })))
  say('laptop', line, 1)
  // The phone is on the right line but doesn't own the lease; the laptop owns it but then speaks
  // on a line the lease doesn't have. Both are refused, at different checks with the same code.
  say('phone', line, 2)
  say('laptop', 'another', 3)
  // Sorted, since the answers may be sent in another order than the questions came.
  await expect
    .poll(() => screen.lines.sent.toSorted())
    .toEqual([
      '{"id":1,"ok":true,"value":{"controlling":false}}',
      '{"id":2,"ok":false,"error":"[PRECONDITION_FAILED] DESKTOP_LEASE_EXPIRED"}',
      '{"id":3,"ok":false,"error":"[PRECONDITION_FAILED] DESKTOP_LEASE_EXPIRED"}',
    ])
})
