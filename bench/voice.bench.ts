/*
 * Measures how long it takes from pressing the keys until sound reaches the speech service, for
 * the app and for a bare page that does nothing but record and send. Both talk to the same local
 * server, which notes the time of the first sound in a shared variable and passes the socket on to
 * the speech server. As that variable is shared, the two are measured one after the other. The
 * difference is what the app adds.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { chromium, type Page } from 'playwright-core'
import { type WebSocket, WebSocketServer } from 'ws'
import { openSession } from '../e2e/support/conversation'
import { attachToApp, closedEnvironment, launchHost, makeHome, until } from '../e2e/support/host'
import { modelServer } from '../e2e/support/modelServer'
import { listenWith, speakingBrowser } from '../e2e/support/speaking'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { TONE_WORDS } from '../src/main/voice/testing/tones'
import { median, printFigure } from './support/figure'

// What stands between the keys and the service that listens.

const ROUNDS = 7
/**
 * The second flag grants the microphone without a prompt, which nobody would be there to answer.
 */
const BARE_FLAGS = ['--no-sandbox', '--use-fake-ui-for-media-stream']
/** Records and sends while the keys are held, and nothing else. */
const BARE_PAGE = `<!doctype html><title>bare</title><script>
const worklet = 'registerProcessor("raw", class extends AudioWorkletProcessor { process([[sound]]) { if (sound) this.port.postMessage(sound.slice()); return true } })'
let end
addEventListener('keydown', async ({ code, repeat }) => {
  if (code !== 'Space' || repeat) return
  const socket = new WebSocket(location.href.replace('http', 'ws') + 'v1/realtime')
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const context = new AudioContext({ sampleRate: 24000 })
  end = () => { socket.close(); stream.getTracks().forEach((track) => track.stop()); context.close() }
  await context.audioWorklet.addModule(URL.createObjectURL(new Blob([worklet], { type: 'text/javascript' })))
  const raw = new AudioWorkletNode(context, 'raw')
  raw.port.onmessage = ({ data }) => {
    if (socket.readyState !== 1) return
    const bytes = new Uint8Array(Int16Array.from(data, (one) => one * 32767).buffer)
    socket.send(JSON.stringify({ type: 'input_audio_buffer.append', audio: btoa(String.fromCharCode(...bytes)) }))
  }
  context.createMediaStreamSource(stream).connect(raw)
})
addEventListener('keyup', ({ code }) => code === 'Space' && end?.())
</script>`
const home = makeHome()
const env = closedEnvironment(home)
const speech = await speechServer()
/** When the service has got the first sound of a line. */
let firstSound = 0
const service = await listen()

try {
  const browser = await speakingBrowser(home, TONE_WORDS)
  await measureFirstSound(browser)
} finally {
  await service.close()
  await speech.close()
  fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)

/** The stand-in behind a door that notes times. It serves the bare page as well. */
async function listen() {
  const server = http.createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end(BARE_PAGE)
  })
  // Shares the port with the page: plain requests get the HTML, and upgrades become sockets. So
  // the bare page can derive the socket's address from its own.
  new WebSocketServer({ server }).on('connection', (socket, request) => {
    speech.listen(timed(socket), request)
  })
  // The port is chosen by the system, and address() knows it only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return {
    page: `http://127.0.0.1:${port}/`,
    address: `ws://127.0.0.1:${port}/v1/realtime?intent=transcription`,
    close: async () => void server.close().closeAllConnections(),
  }
}

/**
 * Adds a listener and returns the same socket, so the speech server still gets all the messages. A
 * new connection clears the time, as it begins a new line.
 */
function timed(socket: WebSocket): WebSocket {
  firstSound = 0
  socket.on('message', (data) => {
    // Looks at the raw text, which spares parsing while the clock runs. The quote after the colon
    // restricts it to sound sent as a string; a setting such as "audio":{ doesn't match. Later
    // sounds leave the time as it is.
    if (!firstSound && String(data).includes('"audio":"')) firstSound = Date.now()
  })
  return socket
}

async function startSpeakingApp(browser: string) {
  const app = await attachToApp(await launchHost(home, { env: { TOVRA_SHELL_BROWSER: browser } }))
  await listenWith(app.page, service)
  // Switches off extras that the bare page doesn't have either, so that both do comparable work.
  await app.page.evaluate(async () => {
    const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await voiceInput.changePreferences({
      refinementEnabled: false,
      muteSystemAudio: false,
      playInteractionSound: false,
    })
  })
  return app
}

async function measureFirstSound(browser: string): Promise<void> {
  const model = await modelServer()
  const app = await startSpeakingApp(browser)
  await openSession(app, model)
  const { page } = app
  // The button has this name again once the app has stopped listening, so waiting for it keeps a
  // round from starting inside the one before.
  const stop = () => page.getByRole('button', { name: 'Speak instead of typing' }).waitFor()
  await stop()
  const ours = await timeKeys(page, stop)
  // The app ends before the bare browser starts, so neither slows the other down.
  await app.quit()
  await model.close()

  const bare = await chromium.launch({ ...{ env, executablePath: browser, headless: false }, args: BARE_FLAGS })
  const bareContext = await bare.newContext()
  const barePage = await bareContext.newPage()
  await barePage.goto(service.page)
  // The bare page has no button that tells when it is done, so it gets a fixed rest.
  const theirs = await timeKeys(barePage, () => wait(200))
  await bare.close()
  printFigure('first sound after the keys, ms', ours, theirs, { above: 60 })
}

/** From the keys until the service hears something. */
async function timeKeys(page: Page, rest: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round <= ROUNDS; round++) {
    // Has to be cleared before the keys: a time left from the last round would end the wait below
    // at once.
    firstSound = 0
    await page.keyboard.down('Control')
    await page.keyboard.down('Alt')
    // Space completes the keys, and the bare page reacts to it alone, so the clock starts here and
    // not at Control. Both times come from this process and can be subtracted: pressed at 1,000
    // and heard at 1,180 is 180 ms.
    const pressed = Date.now()
    await page.keyboard.down('Space')
    // How often this looks doesn't matter for the result, since the server has noted the time
    // itself.
    await until('the first sound', async () => firstSound)
    if (round) times.push(firstSound - pressed) // the first one loads what it needs
    await wait(600) // held so long, the keys end it as well
    for (const key of ['Space', 'Alt', 'Control']) await page.keyboard.up(key)
    await rest()
  }
  return median(times)
}
