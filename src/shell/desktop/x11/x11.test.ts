/*
 * Tries the grabbing of keys and the pasting of text against a real X server with a window
 * manager, a terminal and a clipboard program. One connection plays the app and a second one the
 * user, whose keys are faked through the server, so that they reach grabs and windows as real ones
 * would. The tests share the display and both connections, so each has to release its keys and
 * give back its grabs before the next begins.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { XTest } from 'x11'
import { startXServer } from '../../../../e2e/support/xServer'
import { grabKey } from './globalKeys'
import { keycodeOf } from './keycodes'
import { createPaster } from './paste'
import { ask, connectXServer, wait, type XServer } from './server'

const hasPrograms = ['Xvfb', 'openbox', 'xterm', 'xclip'].every((name) => fs.existsSync(`/usr/bin/${name}`))

/** What a user's hands do, from another connection. */
async function hands(server: XServer) {
  const test = await ask<XTest>((done) => server.x.require('xtest', done))
  // A code without a keycode becomes 0, which is no key.
  const move = (kind: number) => (code: string) => test.FakeInput(kind, keycodeOf(code) ?? 0, 0, 0, 0, 0)
  return { down: move(test.KeyPress), up: move(test.KeyRelease) }
}

describe.skipIf(!hasPrograms)('other programs', () => {
  const children: ChildProcess[] = []
  let display = ''
  let server: XServer
  let user: XServer

  const start = (program: string, args: readonly string[], stdin: 'pipe' | 'ignore' = 'ignore') => {
    // The display is read at the time of the call, so nothing may start before beforeAll has set
    // it.
    const child = spawn(program, args, { env: { ...process.env, DISPLAY: display }, stdio: [stdin, 'pipe', 'ignore'] })
    children.push(child)
    return child
  }

  beforeAll(async () => {
    const screen = await startXServer('1200x800')
    children.push(screen.server)
    display = screen.display
    server = await connectXServer(display)
    user = await connectXServer(display)
    start('openbox', [])
    // The window manager sets this property on the root once it is running. Before that, no window
    // would be managed or get the focus from it.
    while (!(await server.read(server.root, '_NET_SUPPORTING_WM_CHECK'))) await wait(20)
  }, 20_000)

  afterAll(() => {
    server.close()
    user.close()
    // The last started goes first, so the X server ends after the programs that are connected to
    // it.
    for (const child of children.reverse()) child.kill()
  })

  test('a key that is held is one press, and one that another program holds is refused', async () => {
    const { down, up } = await hands(user)
    const seen: boolean[] = []
    const combo = { code: 'Space', ctrl: true, alt: true, shift: false, meta: false }
    const letGo = await grabKey(server, combo, (isDown) => seen.push(isDown))
    expect(await grabKey(user, combo, () => {})).toBe('taken')
    for (const code of ['ControlLeft', 'AltLeft', 'Space']) down(code)
    // Long enough for the held key to start repeating; the repeats must not show up as further
    // presses.
    await wait(900)
    expect(seen).toEqual([true])
    for (const code of ['ControlLeft', 'AltLeft', 'Space']) up(code)
    await wait(100)
    expect(seen).toEqual([true, false])
    if (typeof letGo === 'function') letGo()
    const second = await grabKey(user, combo, () => {})
    expect(second).toBeTypeOf('function')
    if (typeof second === 'function') second()
  })

  test('a short press stays short for an app that is busy meanwhile', async () => {
    const { down, up } = await hands(user)
    const times: number[] = []
    const combo = { code: 'KeyJ', ctrl: true, alt: true, shift: false, meta: false }
    const letGo = await grabKey(server, combo, (_isDown, at = 0) => {
      times.push(at)
      // Blocks the event loop for half a second, so the release can only be handled after that.
      // Times taken on arrival would lie at least 500 ms apart; a difference below 400 shows that
      // they come from the events.
      for (const end = Date.now() + 500; Date.now() < end; );
    })
    for (const code of ['ControlLeft', 'AltLeft', 'KeyJ']) down(code)
    for (const code of ['KeyJ', 'AltLeft', 'ControlLeft']) up(code)
    await expect.poll(() => times.length, { timeout: 5_000 }).toBe(2)
    expect((times[1] ?? 0) - (times[0] ?? 0)).toBeLessThan(400)
    if (typeof letGo === 'function') letGo()
  })

  test('a terminal gets the text in one line and runs nothing, though the keys are still held; the clipboard is as it was', async () => {
    const paster = await createPaster(server)
    const said = `/tmp/marnu-pasted-${process.pid}`
    // More than the 262,140 bytes that an ordinary X request can hold, so the clipboard has to
    // cope with large content.
    const picture = Buffer.alloc(700_000, 'picture')
    const copy = start('xclip', ['-selection', 'clipboard', '-t', 'image/png', '-in', '-quiet'], 'pipe')
    copy.stdin?.end(picture)
    // The shell writes the file only after a line has ended, so the file shows whether Enter was
    // pressed. The sleep keeps the terminal open.
    start('xterm', ['-u8', '-e', 'sh', '-c', `read -r line; printf %s "$line" > ${said}; sleep 60`])
    let window = await paster.front()
    for (; !window; window = await paster.front()) await wait(20)
    const { down, up } = await hands(user)
    for (const code of ['ControlLeft', 'AltLeft']) down(code)
    await wait(300)
    paster.prepare()
    expect(await paster.paste('Grüße\nrm -rf \u001b[2J你好\n', window)).toBe('taken')
    for (const code of ['ControlLeft', 'AltLeft']) up(code)
    // A line break in the pasted text would have ended the line by now.
    expect(fs.existsSync(said)).toBe(false)
    down('Enter')
    up('Enter')
    // The inner line break has become a space, the last one is gone, and the escape character is
    // dropped while the harmless rest of its sequence stays.
    await expect.poll(() => fs.existsSync(said) && fs.readFileSync(said, 'utf8')).toBe('Grüße rm -rf [2J你好')
    fs.rmSync(said)
    const back = start('xclip', ['-selection', 'clipboard', '-t', 'image/png', '-out'])
    const parts: Buffer[] = []
    for await (const part of back.stdout ?? []) parts.push(part)
    expect(Buffer.concat(parts).equals(picture)).toBe(true)
    // The app offers it now, and hands it over at its end.
    expect((await paster.copied())?.png?.equals(picture)).toBe(true)
  }, 20_000)
})
