/*
 * Tests pictures and films that an agent makes with the user's own providers: a picture that
 * survives a reload, a film that survives a kill of the app, and a film that waits for a new
 * login. A scripted model calls the media tool, the user allows it in the page, and a local media
 * service takes the order and answers as the test tells it. The first two tests share a setup with
 * a custom provider, while the third signs in to xAI through a login server. Each ends by counting
 * the orders, because recovering must not order a second time. The pictures and films are drawn in
 * the app's own page, so no media files are needed.
 */
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { mediaServices } from '../src/main/media/generation/mediaServices.testing'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { freePort } from './support/host'
import { loginServices } from './support/loginServices'
import { type Answer, modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

/** The model calls the tool once, and then says a word. */
async function open(tool: string, input: Readonly<Record<string, unknown>>, last: string) {
  const [services, model] = await Promise.all([
    mediaServices(),
    modelServer([
      { toolResult: /./, answer: { text: last } },
      { user: 'make', answer: { toolCalls: [{ name: `mcp__marnu_media__${tool}`, input }] } satisfies Answer },
    ]),
  ])
  // Registered before the app starts, so the servers are closed even when the start or a later
  // step fails.
  onTestFinished(async () => {
    await Promise.all([services.close(), model.close()])
  })
  const home = freshHome()
  const app = await startApp({ home })
  // The provider is saved through the page's host bridge, without a walk through the settings. Its
  // base address ends in `/v1`, and the mode of each model tells pictures from films.
  await app.page.evaluate(async (baseUrl) => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const models = [
      { id: 'painter', name: 'Painter', mode: 'image_generation' },
      { id: 'director', name: 'Director', mode: 'video_generation' },
    ]
    const provider = { id: 'studio', name: 'Studio', runtimes: { codex: { baseUrl, models } } }
    await maker.saveCustomProvider({ provider, apiKeys: { codex: 'dummy-key' } })
  }, `${services.url}/v1`)
  await openSession(app, model)
  return { app, home, services, model }
}

const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: path.join(SHOTS, `${name}.png`) })
}

test('an agent makes a picture with a provider of the user, who sees it in the conversation', async () => {
  const prompt = 'A small red boat on a calm lake at dawn, seen from the shore.'
  const { app, services } = await open('generate_image', { prompt, aspect_ratio: '3:2' }, 'There is your boat.')
  const { page } = app
  // The handler names `picture`, which is declared below it. That works because it reads the
  // constant when an image request arrives, and none is due before the user presses Allow.
  services.answerWith(({ address }) => {
    if (!address.endsWith('/images/generations')) return undefined
    return { body: { data: [{ b64_json: picture }] } }
  })
  const picture = await drawBoat(page)
  await say(page, 'make me a boat')
  const question = page.getByRole('group', { name: 'Use generate_image?' })
  // The question names the model and the provider that will do the work. The long timeout covers
  // the agent's first turn.
  await question.getByText('Painter (Studio)').waitFor({ timeout: 60_000 })
  await shoot(page, 'question')
  expect(services.ordered()).toEqual([])
  await question.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('There is your boat.').waitFor()
  await idle(page)
  const shown = page.getByRole('log').getByRole('img', { name: prompt })
  // `naturalWidth` is 0 until the image has loaded, and 600 is the width that `drawBoat` gives its
  // canvas.
  await until('the picture', () => shown.evaluate((image: HTMLImageElement) => image.naturalWidth === 600))
  await shoot(page, 'picture')
  // The reload throws away what the page held in memory, so the second sight of the picture has to
  // come from what was kept. The count below shows that it was not ordered anew.
  await page.reload()
  await until('the picture again', () => shown.evaluate((image: HTMLImageElement) => image.naturalWidth === 600))
  expect(services.ordered()).toHaveLength(1)
})

test('a film that is ordered when the app is killed appears after its next start', async () => {
  const { app, home, services } = await open('generate_video', { prompt: 'A boat leaves.' }, 'There is your film.')
  const { page } = app
  const film = await filmBoat(page)
  await say(page, 'make me a film')
  await page.getByRole('button', { name: 'Allow', exact: true }).click({ timeout: 60_000 })
  await page.getByText('Making a video…').waitFor()
  await shoot(page, 'being made')
  // The hash is the conversation's address, with which the second start finds its way back.
  const address = await page.evaluate(() => location.hash)
  await app.kill()

  // The same home is what links this start to the order of the killed one.
  const { page: next } = await startApp({ home })
  await openConversation(next, address)
  await next.getByText('Making a video…').waitFor()
  await shoot(next, 'after the kill')
  // Finished only now, after the restarted app has shown that it still waits. The first app can
  // therefore not have fetched the film.
  services.finishFilms(film)
  const player = next.getByRole('log').locator('video')
  await until('the film', () => player.evaluate((video: HTMLVideoElement) => video.videoWidth === 320))
  await shoot(next, 'film')
  expect(services.ordered()).toHaveLength(1)
})

test('a film that a subscription makes waits for the user to sign in again', async () => {
  const services = await mediaServices()
  const model = await modelServer([
    { toolResult: /./, answer: { text: 'It comes later.' } },
    {
      user: 'make',
      answer: { toolCalls: [{ name: 'mcp__marnu_media__generate_video', input: { prompt: 'A boat.' } }] },
    },
  ])
  // The login server passes requests for films on to the media service: an address with `/videos/`
  // in it matches, and so does one with `film.mp4`. For others it gets undefined.
  const findOther = (url: string) => (/\/videos\/|film\.mp4/.test(url) ? services.serve : undefined)
  const logins = await loginServices(model, { findOther })
  onTestFinished(async () => {
    await Promise.all([services.close(), logins.close(), model.close()])
  })
  const home = freshHome()
  // A free port for the login's redirect keeps the test from colliding with whatever else runs on
  // the machine.
  const port = String(await freePort())
  const env = { ...logins.environment(home), TOVRA_XAI_CLIENT_ID: 'marnu', TOVRA_XAI_REDIRECT_PORT: port }
  const app = await startApp({ home, env })
  const { page } = app
  // Used twice, so it clears `loginPage` before each login. Otherwise the second wait would end at
  // once with the address of the first. The listener and the clearing both come before the move to
  // the settings, so no address can be missed or wiped.
  const signIn = async (query: string) => {
    await page.evaluate((address) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      maker.onProviderLoginPage((opened) => Object.assign(globalThis, { loginPage: opened.address }))
      Object.assign(globalThis, { loginPage: undefined })
      location.hash = address
    }, `#/settings?tab=providers${query}`)
    // With `&connect=xai` in the address, the sign-in button is reached directly. Without it, xAI
    // has to be picked from the list first.
    if (!query) await page.getByRole('button', { name: /^xAI/ }).click()
    await page.getByRole('button', { name: 'Sign in', exact: true }).click()
    const address = await until('the login page', () =>
      page.evaluate(() => (globalThis as { loginPage?: string }).loginPage),
    )
    expect(await logins.agree(address)).toBe(200)
  }
  await signIn('&connect=xai')
  await page.getByRole('heading', { name: 'New session' }).waitFor()
  await openSession(app, model)
  await say(page, 'make me a film')
  await page.getByText('Grok Imagine Video (xAI)').waitFor({ timeout: 60_000 })
  // Kept because the test leaves for the settings and must come back to this conversation.
  const conversation = await page.evaluate(() => location.hash)
  // Both are set before Allow is pressed: requests about `film-1` are refused with 401, and the
  // login server ends its logins. The order itself has another address, so it goes through and
  // then waits.
  services.answerWith(({ address }) => (address.endsWith('film-1') ? { status: 401, body: {} } : undefined))
  logins.endLogins()
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('Waiting for xAI.').waitFor()
  await shoot(page, 'waiting')
  await page.getByRole('button', { name: 'Open providers' }).click()
  await page.getByRole('combobox', { name: 'Model for videos' }).waitFor()
  await shoot(page, 'media models')

  // The refusal is lifted before the new login, as otherwise the film would be refused again with
  // a valid login.
  services.answerWith(() => undefined)
  services.finishFilms(await filmBoat(page))
  await signIn('')
  await page.getByText('The login with xAI has ended.').waitFor({ state: 'hidden' })
  await shoot(page, 'signed in again')
  await openConversation(page, conversation)
  await page.getByRole('log').locator('video').waitFor()
  // The film that appears is the one ordered before the login ended, not a second one.
  expect(services.ordered()).toHaveLength(1)
})

/** A PNG file in base64. */
const drawBoat = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: 600, height: 400 })
    const context = canvas.getContext('2d')
    if (!context) throw new Error('no canvas')
    // Painted in this order, later areas cover earlier ones. The boat reaches from y = 200 to 240
    // and so lies across the waterline at 220.
    for (const [colour, x, y, width, height] of [
      ['#f6b98a', 0, 0, 600, 220],
      ['#35607c', 0, 220, 600, 180],
      ['#c8322b', 230, 200, 140, 40],
    ] as const) {
      context.fillStyle = colour
      context.fillRect(x, y, width, height)
    }
    // A data URL has its type before the comma and the base64 after it, and the image service's
    // `b64_json` wants just the latter.
    return canvas.toDataURL('image/png').split(',')[1] ?? ''
  })

/** A second of film, as the browser records it. */
async function filmBoat(page: Page): Promise<Buffer> {
  const text = await page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: 320, height: 180 })
    const context = canvas.getContext('2d')
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' })
    const pieces: Blob[] = []
    recorder.ondataavailable = ({ data }) => pieces.push(data)
    // Set up before the recording starts. The last piece of data comes before the stop event, so
    // nothing is missing from `pieces` afterwards.
    const ended = new Promise((resolve) => {
      recorder.onstop = resolve
    })
    recorder.start()
    // 25 steps of 40 ms give the second. The boat moves from x = 0 to 240 and, being 60 wide,
    // stays within the 320 of the canvas.
    for (let x = 0; x < 25; x++) {
      if (context) context.fillStyle = '#35607c'
      // Repainting the whole water wipes out the boat of the step before, which would otherwise
      // leave a trail.
      context?.fillRect(0, 0, 320, 180)
      if (context) context.fillStyle = '#c8322b'
      context?.fillRect(x * 10, 80, 60, 20)
      await new Promise((resolve) => setTimeout(resolve, 40))
    }
    recorder.stop()
    await ended
    const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer())
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  })
  return Buffer.from(text, 'base64')
}
