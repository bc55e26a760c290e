/*
 * Tests the screen against a real X server without a monitor, with xterm as the program that is
 * seen and typed into. The tests share one server, one open screen and one file of notes, and each
 * leaves the display at 800x600 for the next. Which keys are down is asked over a connection of
 * the tests' own. A later run of the app is played by a second screen on the same file, and the
 * end of the app by a process that loses its parent's channel.
 */
import { type ChildProcess, fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { XRandr, XScreenResources } from 'x11'
import { startXServer } from '../../../../e2e/support/xServer'
import { ask, connectXServer, type XServer } from '../../../shell/desktop/x11/server'
import { buildTestWorkers, makeTestDir } from '../../foundation/testProcesses'
import { openScreen, type Screen } from '.'

const hasPrograms = ['Xvfb', 'xterm'].every((name) => fs.existsSync(`/usr/bin/${name}`))

/** Sizes that a display without a monitor has only when somebody gives them to it. */
interface ModeMaker extends XRandr {
  CreateMode(root: number, mode: object, done: (error: Error | null, id: number) => boolean): void
  AddOutputMode(output: number, mode: number): void
}

describe.skipIf(!hasPrograms)('a screen that somebody far away sees and steers', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-screen-'))
  const notes = path.join(folder, 'screen.json')
  // The X server goes in first and, as the list is reversed at the end, is killed last, after the
  // programs that draw on it.
  const children: ChildProcess[] = []
  let display = ''
  let server: XServer
  let screen: Screen

  beforeAll(async () => {
    const virtual = await startXServer('800x600')
    children.push(virtual.server)
    display = virtual.display
    server = await connectXServer(display)
    const randr = (await ask<XRandr>((done) => server.x.require('randr', done))) as ModeMaker
    const { outputs } = await ask<XScreenResources>((done) => randr.GetScreenResourcesCurrent(server.root, done))
    const mode = await ask<number>((done) =>
      randr.CreateMode(server.root, { name: 'small', width: 640, height: 480, h_total: 640, v_total: 480 }, done),
    )
    randr.AddOutputMode(outputs[0] ?? 0, mode)
    screen = await openScreen(display, notes)
  }, 20_000)

  afterAll(async () => {
    await screen.close()
    server.close()
    for (const child of children.reverse()) child.kill()
    fs.rmSync(folder, { recursive: true, force: true })
  })

  const sizeNow = async () => (await screen.displays())[0]

  test('what is typed stands in a program, letters of no key are told apart, and only what changes is sent', async () => {
    const said = path.join(folder, 'said')
    const ready = path.join(folder, 'ready')
    // The first file tells that the shell has started, the second gets the typed line without its
    // end, and the sleep keeps the window open.
    const script = `: > ${ready}; read -r line; printf %s "$line" > ${said}; sleep 60`
    const env = { ...process.env, DISPLAY: display }
    children.push(spawn('xterm', ['-u8', '-geometry', '80x24+0+0', '-e', 'sh', '-c', script], { env }))
    const first = await screen.look('screen', true)
    expect(first).toMatchObject({
      picture: { width: 800, part: { width: 800, height: 600 } },
      cursor: { visible: true },
    })
    expect(await sharp(first.picture?.jpeg).metadata()).toMatchObject({ format: 'jpeg', width: 800, height: 600 })
    // Without anything that arranges windows, the one below the pointer has the keyboard.
    await screen.act('screen', [{ kind: 'move', x: 0.2, y: 0.2 }])
    await expect.poll(() => fs.existsSync(ready)).toBe(true)
    // B has keys by way of Shift; the Chinese letter stands on no key and gets a piece of its own.
    expect(await screen.piecesOf('a你B')).toEqual([
      { text: 'a', hasKeys: true },
      { text: '你', hasKeys: false },
      { text: 'B', hasKeys: true },
    ])
    await screen.act('screen', [{ kind: 'text', text: 'Hello, "World"! ~#' }])
    // Takes what the typing has changed until a look brings no picture; otherwise the height below
    // would measure older changes too.
    while ((await screen.look('screen', false)).picture);
    await screen.act('screen', [{ kind: 'text', text: '.' }])
    const { picture: small } = await screen.look('screen', false)
    expect(small?.part.height).toBeLessThan(100)
    await screen.act(
      'screen',
      [true, false].map((down) => ({ kind: 'key', code: 'Enter', down })),
    )
    await expect.poll(() => fs.existsSync(said) && fs.readFileSync(said, 'utf8')).toBe('Hello, "World"! ~#.')
  }, 20_000)

  test('pictures go on while everything below the pointer moves', async () => {
    const script = 'while :; do ls -l /usr/bin; done'
    const env = { ...process.env, DISPLAY: display }
    const busy = spawn('xterm', ['-geometry', '120x40+0+0', '-e', 'sh', '-c', script], { env })
    children.push(busy)
    await screen.act('screen', [{ kind: 'move', x: 0.4, y: 0.4 }])
    let state: number | undefined
    // A look may bring only the pointer, or nothing; then the last number stays.
    for (let count = 0; count < 30; count++) state = (await screen.look('screen', false)).picture?.state ?? state
    expect(state).toBeGreaterThan(20)
    busy.kill()
  }, 20_000)

  test('a key of whom nothing more is heard goes up by itself', async () => {
    await screen.act('screen', [{ kind: 'key', code: 'ControlLeft', down: true }])
    // The call before answers only after the display has handled the key, so another connection
    // sees it at once.
    expect(await server.heldKeys()).toHaveLength(1)
    await expect.poll(() => server.heldKeys(), { timeout: 5_000 }).toHaveLength(0)
  })

  const small = async () => (await screen.modes('screen')).find(({ width }) => width === 640)?.id ?? ''

  test('after a crash keys are up and the screen has its own size, unless somebody here has chosen another one', async () => {
    await screen.setMode('screen', await small())
    expect(await sizeNow()).toMatchObject({ width: 640, height: 480 })
    await screen.act('screen', [{ kind: 'key', code: 'AltLeft', down: true }])
    // The notes as a crash would leave them: the size is changed and a key may be down.
    const left = fs.readFileSync(notes, 'utf8')
    // The next one reads what the last one has written.
    await (await openScreen(display, notes)).close()
    expect(await sizeNow()).toMatchObject({ width: 800, height: 600 })
    expect(await server.heldKeys()).toHaveLength(0)
    expect(fs.existsSync(notes)).toBe(false)

    await screen.setMode('screen', await small())
    // The mode in use has another number than 1, so it looks as if somebody here had chosen it
    // since, and 640x480 has to stay.
    fs.writeFileSync(notes, left.replace(/"now":\d+/, '"now":1'))
    await (await openScreen(display, notes)).close()
    expect(await sizeNow()).toMatchObject({ width: 640, height: 480 })
    // The first screen still has the own size in memory, whatever has happened to the file.
    await screen.setMode('screen', null)
    expect(await sizeNow()).toMatchObject({ width: 800, height: 600 })
  })

  test('when the app is killed its process tidies up at once', async () => {
    const workers = makeTestDir()
    await buildTestWorkers(workers, 'remoteScreen')
    const child = fork(path.join(workers, 'remoteScreen.js'), [display, notes], { serialization: 'advanced' })
    // Sends one call and takes the next message as its answer, so the calls have to go one after
    // the other.
    const ask = (id: number, ...order: readonly unknown[]) => {
      child.send({ id, order })
      return once(child, 'message')
    }
    // The id is made of the output's name and the size, so the one that is read in this process
    // holds in the other.
    await ask(1, 'setMode', 'screen', await small())
    await ask(2, 'act', 'screen', [{ kind: 'key', code: 'ShiftLeft', down: true }])
    expect(await server.heldKeys()).toHaveLength(1)
    const ended = once(child, 'exit')
    // This closes the channel but sends no signal, so the process has to tidy up and end by
    // itself.
    child.disconnect()
    await ended
    expect(await server.heldKeys()).toHaveLength(0)
    expect(await sizeNow()).toMatchObject({ width: 800, height: 600 })
  }, 20_000)
})
