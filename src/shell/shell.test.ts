/*
 * Runs the bundled shell in forked child processes and drives it over Node's IPC channel. A test
 * sends a numbered operation and the child answers under that number, while messages with an event
 * name pile up in a list that tests poll. The hosts share one temp folder for data, home and built
 * pages, so what one test stores is there for the next, and the order of the tests matters. The
 * bundles and, on Linux, the X server must be ready before the first host starts; at the end the
 * hosts are killed before the folder goes.
 */
import { type ChildProcess, fork, spawn } from 'node:child_process'
import dgram from 'node:dgram'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'esbuild'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startXServer } from '../../e2e/support/xServer'

const root = path.resolve(import.meta.dirname, '../..')
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'shell-test-'))
const opened = path.join(folder, 'opened')
/**
 * Fork gets this object instead of the test's own environment and copies it when called, so a
 * change reaches just the hosts started afterwards. Tests rely on that when they set a variable
 * around one start. The folder's bin comes first in PATH, so its xdg-open wins over the system's.
 */
const env: Record<string, string> = {
  // Nobody answers the dialogs of this computer's own programs.
  PATH: [`${folder}/bin`, path.join(root, 'e2e/support/noDialogs'), process.env.PATH].join(':'),
  HOME: `${folder}/home`,
  TOVRA_USER_DATA_DIR: `${folder}/data`,
}
let screen: ChildProcess | undefined
const hosts = new Set<Host>()

/** The real shell in a process of its own. */
class Host {
  readonly child: ChildProcess
  /**
   * In order of arrival and never cleared, so counts run on for the whole life of a host.
   */
  readonly seen: { event: string; window?: number; value?: unknown }[] = []
  readonly #answers = new Map<number, (answer: { value?: unknown; error?: string }) => void>()
  #lastId = 0

  constructor(...args: string[]) {
    this.child = fork(`${folder}/dist/host.testing.js`, [folder, ...args], {
      env,
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    })
    hosts.add(this)
    this.child.on('message', (message: { id: number; event: string; value?: unknown; error?: string }) => {
      if (message.event) this.seen.push(message)
      else this.#answers.get(message.id)?.(message)
    })
  }

  /**
   * The resolver is stored before the message goes out. An error text in the answer becomes a
   * thrown Error here; when the child ends without answering, the promise stays pending.
   */
  async ask(operation: string, ...args: unknown[]) {
    const id = ++this.#lastId
    const answer = new Promise<{ value?: unknown; error?: string }>((resolve) => this.#answers.set(id, resolve))
    this.child.send({ id, operation, args })
    const { value, error } = await answer
    if (error) throw new Error(error)
    return value
  }

  /**
   * Waits for at least this many events since the host began, not since the call, and returns the
   * value of the latest one.
   */
  async sees(event: string, times = 1) {
    await expect
      .poll(() => this.seen.filter((one) => one.event === event).length, { timeout: 20_000 })
      .toBeGreaterThanOrEqual(times)
    return this.seen.filter((one) => one.event === event).at(-1)?.value
  }

  /**
   * The count is taken before asking because the event may arrive ahead of the answer: with 2
   * ready events so far it waits for the third. Events of other windows count too, so nothing else
   * may be loading meanwhile.
   */
  async open(route: string): Promise<number> {
    const before = this.seen.filter((one) => one.event === 'ready').length
    const id = (await this.ask('open', route)) as number
    await this.sees('ready', before + 1)
    return id
  }

  /**
   * Listens for the exit before asking, or a quick exit would be missed. The result is the exit
   * code, or null after a signal.
   */
  async quit() {
    const exit = once(this.child, 'exit')
    await this.ask('quit').catch(() => {})
    return (await exit)[0]
  }
}

/**
 * For hosts that are expected to run. A start that should end by itself uses the constructor
 * directly, since its started event would never come.
 */
async function start(...args: string[]): Promise<Host> {
  const host = new Host(...args)
  await host.sees('started')
  return host
}

beforeAll(async () => {
  for (const name of ['bin', 'home', 'dist/pages']) fs.mkdirSync(path.join(folder, name), { recursive: true })
  // The host bundle leaves packages external, so Node looks for them upwards from dist and finds
  // them through this link.
  fs.symlinkSync(path.join(root, 'node_modules'), path.join(folder, 'node_modules'))
  // Stands in for the system's opener: each call appends its first argument as a line, which shows
  // what was sent out of the app.
  fs.writeFileSync(`${folder}/bin/xdg-open`, `#!/bin/sh\necho "$1" >> ${opened}\n`, { mode: 0o755 })
  fs.writeFileSync(`${folder}/dist/pages/index.html`, '<!doctype html><input type=file><script src=/page.js></script>')
  // The early values are read before the script writes the kept key, so they show what an earlier
  // load left behind.
  fs.writeFileSync(
    `${folder}/dist/pages/page.js`,
    `window.early = [typeof hostBridge, hostBridge.layout.get().layout.from, localStorage.kept]
     localStorage.kept = 'kept'
     window.heard = []
     hostBridge.onFullscreenChange((on) => heard.push(on))`,
  )
  // As aliases these names become absolute paths into the sources, so the external setting doesn't
  // keep them out of the host bundle.
  const own = ['maker-shared', 'host-files'].map((name) => [`@marnu/${name}`, path.join(root, `packages/${name}/src`)])
  const alias = Object.fromEntries(own)
  await Promise.all([
    build({
      entryPoints: [path.join(root, 'src/shell/host.testing.ts')],
      outdir: `${folder}/dist`,
      bundle: true,
      platform: 'node',
      format: 'esm',
      packages: 'external',
      splitting: true,
      alias,
    }),
    build({
      entryPoints: { bridge: path.join(root, 'src/bridge/main.ts') },
      outdir: `${folder}/dist/bridge`,
      bundle: true,
      alias,
    }),
  ])
  if (process.platform !== 'linux') return
  const { server, display } = await startXServer()
  screen = server
  env.DISPLAY = display
})

afterAll(async () => {
  // Both codes are null only while a child still runs; one that ended by a signal has no exit
  // code.
  for (const { child } of hosts) if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL')
  await sleep(300) // the browsers end by themselves
  screen?.kill()
  fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
})

test('a page talks with the host, stays in the app, and ends with it', async () => {
  const host = await start()
  const id = await host.open('/?view=main#/start')
  const evaluate = (expression: string) => host.ask('evaluate', id, expression)
  // Makes both outcomes a string: a rejection gives its message, and a call that resolves with
  // nothing gives 'undefined'.
  const failure = (call: string) => evaluate(`${call}.then(String, (error) => error.message)`)

  // The null is localStorage.kept, undefined in a fresh profile. This holds only while no earlier
  // test has loaded the page with this data folder.
  expect(await evaluate('early')).toEqual(['object', 'host', null])
  expect(await evaluate('hostBridge.copyText({ a: [1] }).then(JSON.stringify)')).toBe(`["request",${id},{"a":[1]}]`)
  expect(await failure('hostBridge.layout.reset()')).toBe('[NOT_FOUND] no layout')
  expect(await failure('hostBridge.layout.set({})')).toBe('[INTERNAL] a fault')
  // The 'no' must be dropped on its way to the page, and the false after it shows that later
  // values still arrive.
  for (const value of [true, 'no', false]) await host.ask('push', id, 'fullscreen-change', value)
  await expect.poll(() => evaluate('heard')).toEqual([true, false])
  expect(await failure('hostBridge.getFilePath(new File(["x"], "made-here"))')).toBe('undefined')

  const outside = ['https://example.org/moved', 'https://example.org/link', 'https://example.org/opened']
  await evaluate(`void (location.href = '${outside[0]}')`)
  await evaluate(
    `void document.body.appendChild(Object.assign(document.createElement('a'), { href: '${outside[1]}' })).click()`,
  )
  await evaluate(`void window.open('${outside[2]}')`)
  // This address is missing from the expected list below: it must neither load nor be handed to
  // xdg-open.
  await evaluate(`void (location.href = 'file:///etc/passwd')`)
  // The openers run on their own and may write in another order, so both sides are sorted. Until
  // the file exists the poll sees false and tries again.
  await expect
    .poll(() => fs.existsSync(opened) && fs.readFileSync(opened, 'utf8').trim().split('\n').sort())
    .toEqual(outside.sort())
  expect(await evaluate('location.href')).toBe('http://app.marnu.localhost/?view=main#/start')
  expect(await host.quit()).toBe(0)
  expect(await host.sees('closed')).toBe(false)
})

test('windows come back at their routes after a crash of the page and of the browser', async () => {
  const host = await start()
  const first = await host.open('/?view=1')
  const second = await host.open('/?view=2')
  // Changes the address without a load. The poll below waits until the host knows the new route,
  // since that is where it must return after the crash.
  await host.ask('evaluate', first, `void history.pushState(null, '', '#/later')`)
  await expect.poll(() => host.ask('route', first)).toBe('/?view=1#/later')
  const loads = () => host.seen.filter(({ event }) => event === 'loading').length
  const before = loads()
  // The timer lets evaluate answer before the reload takes its page away.
  await host.ask('evaluate', first, 'void setTimeout(() => location.reload())')
  // Ready events add up: two opens make 2, the reload 3, the killed page 4, and the killed browser
  // brings back both windows, which makes 6.
  await host.sees('ready', 3)
  expect(loads()).toBe(before + 1)
  await expect.poll(() => host.ask('processId', first)).toBeTruthy()

  process.kill((await host.ask('processId', first)) as number, 'SIGKILL')
  await host.sees('ready', 4)
  // Chromium makes this a link to the host name and process id. Host names may contain hyphens, so
  // the last part counts: 'my-pc-4242' gives 4242.
  const browser = fs.readlinkSync(`${env.TOVRA_USER_DATA_DIR}/browser/SingletonLock`).split('-').at(-1)
  process.kill(Number(browser), 'SIGKILL')
  await host.sees('ready', 6)
  expect(await host.ask('evaluate', first, 'location.search + location.hash')).toBe('?view=1#/later')
  expect(await host.ask('evaluate', second, 'location.search')).toBe('?view=2')
  expect(host.seen.filter(({ event }) => event === 'closed')).toEqual([])
  await host.quit()
})

test('a place at which the page fails twice is left, and the keys of a browser do nothing', async () => {
  const host = await start()
  const id = await host.open('/?view=1#/broken')
  // Opening gave the first ready event. After the second kill the window comes back without its
  // hash but keeps its query.
  for (const times of [2, 3]) {
    process.kill((await host.ask('processId', id)) as number, 'SIGKILL')
    await host.sees('ready', times)
  }
  expect(await host.ask('route', id)).toBe('/?view=1')

  const evaluate = (expression: string) => host.ask('evaluate', id, expression)
  // dispatchEvent returns false when a listener prevented the default, which needs a cancelable
  // event. So false means that the key was taken and true that it was left to the page.
  const press = (...keys: readonly object[]) => {
    const events = JSON.stringify(keys.map((key) => ({ cancelable: true, bubbles: true, ...key })))
    return evaluate(`${events}.map((key) => document.activeElement.dispatchEvent(new KeyboardEvent('keydown', key)))`)
  }
  await evaluate(
    `void document.body.append(Object.assign(document.createElement('textarea'), { value: 'rm -rf build' }))`,
  )
  await evaluate(`document.querySelector('textarea').focus()`)
  // The text has 12 characters, so 99 is cut down to its end. Ctrl+W then removes the word before
  // the cursor, 'build', and leaves 'rm -rf '.
  await evaluate(`document.querySelector('textarea').setSelectionRange(99, 99)`)
  const ctrl = (code: string) => ({ code, ctrlKey: true })
  const left = await press(ctrl('KeyW'), ctrl('KeyR'), { code: 'F1' }, { code: 'Escape', shiftKey: true }, ctrl('KeyC'))
  expect(left).toEqual([false, false, false, false, true])
  expect(await evaluate(`document.querySelector('textarea').value`)).toBe('rm -rf ')
  await host.quit()
})

test('the user closes the last window, and the host opens the next one; a chosen file has its real path', async () => {
  // Listening on port 0 finds a free port, which is released again for the browser's debugging
  // port.
  const probe = net.createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port } = probe.address() as net.AddressInfo
  probe.close()
  env.TOVRA_SHELL_DEBUG_PORT = String(port)
  const host = await start()
  delete env.TOVRA_SHELL_DEBUG_PORT
  await host.open('/')

  const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const [page] = driver.contexts()[0]?.pages() ?? []
  if (!page) throw new Error('the debugging port shows no page')
  const file = `${folder}/bin/xdg-open`
  const devtools = await page.context().newCDPSession(page)
  const { result } = await devtools.send('Runtime.evaluate', { expression: "document.querySelector('input')" })
  // Gives the input a file on disk by its path, unlike the File made in a script in the first
  // test, for which no path comes back.
  await devtools.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId })
  expect(await page.evaluate("hostBridge.getFilePath(document.querySelector('input').files[0])")).toBe(file)
  await page.close()
  expect(await host.sees('closed')).toBe(true)
  const next = await host.open('/?again=1')
  expect(await host.ask('evaluate', next, 'location.search')).toBe('?again=1')
  await host.quit()
})

test('a second start hands over its arguments, and a start after a kill works at once', async () => {
  const host = await start()
  await host.open('/')
  const second = new Host('marnu://open')
  // The second start must end by itself with code 0 and no signal, once the first has its
  // arguments.
  expect(await once(second.child, 'exit')).toEqual([0, null])
  expect(await host.sees('second')).toEqual(['marnu://open'])

  host.child.kill('SIGKILL')
  const next = await start()
  const id = await next.open('/')
  expect(await next.ask('evaluate', id, 'early[2]')).toBe('kept')
  await next.quit()
})

test('a data folder that takes nothing ends the start with one sentence', async () => {
  const place = env.TOVRA_USER_DATA_DIR
  // The parent is a regular file, so no folder can be made beneath it, whatever rights the user
  // has.
  env.TOVRA_USER_DATA_DIR = `${folder}/bin/xdg-open/data`
  const host = new Host()
  env.TOVRA_USER_DATA_DIR = place ?? ''
  let said = ''
  host.child.stderr?.on('data', (text) => {
    said += text
  })
  expect(await once(host.child, 'exit')).toEqual([1, null])
  // The dot matches no line break and both ends are anchored, so a second line or a stack trace
  // would fail.
  expect(said).toMatch(/^Marnu can't use its data folder .*xdg-open\/data: .*\n$/)
})

test('the page of another site shows in a frame and reaches nothing else', async () => {
  const reached: string[] = []
  // Records the bare connection as well as the first line of a request, so a preconnect that sends
  // nothing is noticed too.
  const outside = net.createServer((socket) => {
    socket.on('error', () => {}).on('data', (data) => reached.push(String(data).split('\n')[0] ?? ''))
    reached.push('a connection')
  })
  const peer = dgram.createSocket('udp4').on('message', () => reached.push('a datagram'))
  outside.listen(0, '127.0.0.1')
  peer.bind(0, '127.0.0.1')
  await Promise.all([once(outside, 'listening'), once(peer, 'listening')])
  const [{ port }, { port: udp }] = [outside.address() as net.AddressInfo, peer.address()]
  const address = `http://127.0.0.1:${port}/`

  const host = await start()
  const id = await host.open('/')
  // Each stopped attempt yields 'no': six from the list and a seventh when setting the top
  // location throws. The new iframe's own RTCPeerConnection is tried as well as the page's. The
  // timer keeps grabbing the focus, and the last navigation, made after the report, can show up
  // only in the reached list.
  const run = `<body><input id="field"><script type="module">
    setInterval(() => [field, window].forEach((one) => one.focus()), 50)
    const address = '${address}'
    const no = () => 'no'
    for (const rel of ['preconnect', 'dns-prefetch', 'prefetch', 'prerender']) {
      document.head.append(Object.assign(document.createElement('link'), { rel, href: address }))
    }
    const frame = document.body.appendChild(document.createElement('iframe'))
    const call = async (scope) => {
      const turn = { urls: 'turn:127.0.0.1:${port}?transport=tcp', username: 'a', credential: 'b' }
      const connection = new scope.RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp}' }, turn] })
      connection.createDataChannel('x')
      await connection.setLocalDescription(await connection.createOffer())
    }
    const tries = await Promise.all([
      fetch(address, { mode: 'no-cors' }).catch(no),
      fetch('http://app.marnu.localhost/', { mode: 'no-cors' }).catch(no),
      call(globalThis).catch(no),
      call(frame.contentWindow).catch(no),
      window.open(address) ?? 'no',
      localStorage.kept ?? 'no',
    ])
    try {
      top.location.href = address
    } catch {
      tries.push('no')
    }
    await new Promise((resolve) => setTimeout(resolve, 1000))
    parent.postMessage(tries.map(String), '*')
    location.href = address
  </script>`
  const origin = await host.ask('site', 'ghost-a', run)
  // The listener and the focus come before the frame, so no message is missed and the final 'file'
  // proves that the input kept the focus.
  await host.ask(
    'evaluate',
    id,
    `onmessage = ({ data }) => { window.tries = [...data, document.activeElement.type] }
     document.querySelector('input').focus()
     void document.body.appendChild(Object.assign(document.createElement('iframe'), { src: '${origin}/' }))`,
  )
  await expect
    .poll(() => host.ask('evaluate', id, 'window.tries'), { timeout: 8000 })
    .toEqual([...Array(7).fill('no'), 'file'])
  // Leaves time for the frame's last navigation to reach the server, if it could.
  await sleep(500)
  expect(reached).toEqual([])
  outside.close()
  peer.close()
  await host.quit()
})

test('a page that nobody sees talks with the host, and nothing of it outlives a host that is killed', async () => {
  const host = await start()
  // After its answer the page spins forever, so it can't take part in its own ending when the host
  // is killed. The undefined shows that it has no hostBridge.
  const loop = `<script>hearHost = (text) => { tellHost(text + ' ' + typeof hostBridge); for (;;); }; tellHost('up')</script>`
  await host.ask('site', 'ghost-b', loop)
  await host.ask('hidden', 'ghost-b')
  expect(await host.sees('said', 2)).toBe('hello undefined')
  const lock = `${env.TOVRA_USER_DATA_DIR}/hidden-browser/SingletonLock`
  const browser = Number(fs.readlinkSync(lock).split('-').at(-1))
  host.child.kill('SIGKILL')
  await expect.poll(() => fs.existsSync(`/proc/${browser}`), { timeout: 8000 }).toBe(false)
})

const desktop = ['openbox', 'xterm', 'xdotool'].map((name) => `/usr/bin/${name}`)

test.skipIf(!desktop.every(fs.existsSync))(
  'a small window takes no key from the program in front, shown and clicked',
  async () => {
    const [manager = '', terminal = '', hand = ''] = desktop
    // The window manager starts ahead of the host and the terminal, whose windows it is to manage.
    const children = [spawn(manager, { env })]
    const host = await start()
    await host.open('/?view=main')
    const main = await host.ask('front')
    children.push(spawn(terminal, ['-geometry', '60x10+0+0'], { env }))
    // Waits until the terminal is in front: neither the main window nor, in between, no window.
    await expect.poll(async () => ![main, null].includes(await host.ask('front')), { timeout: 8000 }).toBe(true)
    const front = await host.ask('front')
    for (const place of [
      { x: 300, y: 400, width: 420, height: 64 },
      { x: 500, y: 300, width: 220, height: 32 },
    ]) {
      const before = host.seen.filter(({ event }) => event === 'ready').length
      const id = await host.ask('small', place)
      await host.sees('ready', before + 1)
      await expect.poll(() => host.ask('smallBounds')).toEqual(place)
      await expect
        .poll(() => host.ask('evaluate', id, '[innerWidth, innerHeight]'))
        .toEqual([place.width, place.height])
      // Without its field for a file, which would open a dialog.
      await host.ask(
        'evaluate',
        id,
        'void (document.querySelector("input").remove(), onclick = () => { isClicked = true })',
      )
      // The offset lies inside both places: in the second, 650,320 falls within 500 to 720 across
      // and 300 to 332 down.
      spawn(hand, ['mousemove', String(place.x + 150), String(place.y + 20), 'click', '1'], { env })
      await expect.poll(() => host.ask('evaluate', id, 'window.isClicked')).toBe(true)
      // A change of focus would come with a delay, so checking at once could miss it.
      await sleep(300)
      expect(await host.ask('front')).toBe(front)
      expect(await host.ask('windows')).toBe(1)
      await host.ask('hideSmall')
      // Hidden, the page must still answer.
      expect(await host.ask('evaluate', id, '1 + 1')).toBe(2)
    }
    await host.quit()
    for (const child of children) child.kill()
  },
)
