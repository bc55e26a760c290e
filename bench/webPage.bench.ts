/*
 * Measures the time from a typed letter to the next picture of a web page, once through the built
 * worker in dist and once through the browser's own screencast. Both load the same local page at
 * the same size and offer a way to press the key and a running count of pictures, so one function
 * can time either. They take turns, so that a busy moment of the computer falls on both. The
 * worker has to be built beforehand.
 */
import { fork } from 'node:child_process'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { WebSocket } from 'ws'
import { browserProgram } from '../src/shell/findBrowser'
import { median, printFigure } from './support/figure'

// From a key to the picture that shows its letter, in a page beside the conversation: against the browser's own picture stream.

const ROUNDS = 40
const home = fs.mkdtempSync(path.join(os.tmpdir(), 'web-page-'))
const text = '<p>Some text that fills the page.</p>'.repeat(60)
const site = http.createServer((_, response) => {
  response.setHeader('content-type', 'text/html')
  // The field has the focus from the start, so the key needs no click. A visible caret would blink
  // and cause pictures that no key asked for.
  response.end(`<input autofocus style="position:fixed;top:0;left:0;caret-color:transparent">${text}`)
})
await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
const program = await browserProgram(process.env)
/**
 * The text is what puts the letter into the field; a key event without it would type nothing.
 */
const key = { type: 'keyDown', key: 'a', text: 'a' } as const

interface Stream {
  press(): void
  readonly pictures: () => number
}

async function bare(): Promise<Stream & { end(): Promise<void> }> {
  const browser = await chromium.launch({ executablePath: program })
  const page = await browser.newPage({ viewport: { width: 700, height: 900 } })
  await page.goto(address)
  const devtools = await page.context().newCDPSession(page)
  let count = 0
  devtools.on('Page.screencastFrame', ({ sessionId }) => {
    count++
    // The browser holds back further frames until the earlier ones are acknowledged, so without
    // this the count would soon stand still.
    void devtools.send('Page.screencastFrameAck', { sessionId })
  })
  await devtools.send('Page.startScreencast', { format: 'jpeg', quality: 80 })
  return {
    press: () => void devtools.send('Input.dispatchKeyEvent', key),
    pictures: () => count,
    end: () => browser.close(),
  }
}

async function ours(): Promise<Stream & { end(): void }> {
  const args = [program, path.join(home, 'profile'), home, path.resolve('dist/bridge')]
  // The empty execArgv keeps the flags with which this process runs from being passed on to the
  // worker.
  const child = fork('dist/workers/webBrowser.js', args, { serialization: 'advanced', execArgv: [] })
  const ask = (call: string, input?: object) =>
    new Promise<unknown>((resolve) => {
      const id = Math.random()
      // Each call adds its own listener, and all of them hear every reply, so the id picks out the
      // one that belongs to it.
      child.on('message', (reply: { id?: number; value?: unknown }) => reply.id === id && resolve(reply.value))
      child.send({ id, call, input })
    })
  await ask('open', { tabId: 'page', url: address })
  const { port, path: place } = (await ask('viewPort')) as { port: number; path: string }
  const socket = new WebSocket(`ws://127.0.0.1:${port}${place}?tab=page`)
  let count = 0
  socket.on('message', (_, isPicture) => {
    // Pictures come as binary messages; text messages are something else and don't count.
    if (isPicture) count++
  })
  await new Promise((resolve) => socket.once('open', resolve))
  socket.send(JSON.stringify({ type: 'size', width: 700, height: 900, density: 1, zoom: 1 }))
  return {
    press: () => socket.send(JSON.stringify({ type: 'key', event: key })),
    pictures: () => count,
    end: () => void child.kill(),
  }
}

async function measure({ press, pictures }: Stream): Promise<number> {
  const before = pictures()
  const start = performance.now()
  press()
  // Any new picture ends the wait, so the page has to be still before the key. Yielding with
  // setImmediate lets the messages that raise the count come in. If none comes, the round counts
  // as about 2,000 ms.
  while (pictures() === before && performance.now() - start < 2000) await new Promise(setImmediate)
  return performance.now() - start
}

/**
 * The order decides the meaning of the times below: index 0 is the figure, index 1 its baseline.
 */
const streams = [await ours(), await bare()] as const
// Lets the pictures of loading and resizing pass, which would otherwise be taken for the answer to
// the first key.
await wait(3000)
const times: readonly [number[], number[]] = [[], []]
for (let round = 0; round < ROUNDS; round++) {
  for (const [index, stream] of streams.entries()) {
    times[index]?.push(await measure(stream))
    await wait(150)
  }
}
printFigure('a letter typed in a web page, ms', median(times[0]), median(times[1]), { above: 30 })
for (const stream of streams) await stream.end()
site.close()
fs.rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
process.exit()
