/*
 * Takes one order for a film through the cloud gateway, kills the app while the film is still
 * being made, and checks that a second start shows it. Two local servers play along: the cloud
 * holds the order and notes what was paid, and a scripted model calls the tool. Both starts share
 * the same home folder and environment, which is how the second can find the order of the first.
 * The film itself is recorded in the first app's page, but the cloud hands it out after the
 * restart.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { freshHome, startApp, until } from './support/app'
import { openConversation, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { signIn } from './support/signIn'

const SHOTS = process.env.SHOTS
const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: path.join(SHOTS, `${name}.png`) })
}

test('a film that an agent has ordered through the gateway outlives a kill of the app', async () => {
  const prompt = 'A boat leaves.'
  const input = { prompt, duration_seconds: 5, more: { mood: 'calm' } }
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { toolResult: /./, answer: { text: 'There is your film.' } },
      { user: 'make', answer: { toolCalls: [{ name: 'mcp__marnu_media__generate_video', input }] } },
    ]),
  ])
  onTestFinished(async () => {
    await Promise.all([cloud.close(), model.close()])
  })
  cloud.media.offer()
  const [home, env] = [freshHome(), cloud.environment()]
  const app = await startApp({ home, env })
  await signIn(app.page, cloud, 'ann@example.com')
  await openSession(app, model)
  await say(app.page, 'make me a film')
  const question = app.page.getByRole('group', { name: 'Use generate_video?' })
  await question.getByText('Director (Marnu AI)').waitFor({ timeout: 60_000 })
  await shoot(app.page, 'gateway question')
  // The order has to wait for the user's consent, so nothing may be paid while the question is
  // open.
  expect(cloud.media.paid).toEqual([])
  await question.getByRole('button', { name: 'Allow', exact: true }).click()
  await app.page.getByText('Making a video…').waitFor()
  // The kill must not come before the cloud holds the task, or there would be no order to outlive
  // it.
  await until('the order', async () => cloud.media.tasks.size === 1)
  // Recording needs a living page, so it happens before the kill, though the film is used after
  // it.
  const film = await filmOf(app.page)
  const address = await app.page.evaluate(() => location.hash)
  await app.kill()

  const { page } = await startApp({ home, env })
  await openConversation(page, address)
  await page.getByText('Making a video…').waitFor()
  cloud.media.finishFilms(film)
  const player = page.getByRole('log').locator('video')
  // The width is 0 until the browser has read the film's metadata, and 320 is the canvas width in
  // `filmOf`.
  await until('the film', () => player.evaluate((video: HTMLVideoElement) => video.videoWidth === 320))
  await shoot(page, 'gateway film')
  // One entry shows that the restart did not order again. It also shows the mapping:
  // `duration_seconds: 5` arrives as `duration: 5`, and the content of `more` moves to the top
  // level.
  expect(cloud.media.paid.map(({ text }) => JSON.parse(text))).toEqual([
    { model: 'studio/director', prompt, duration: 5, mood: 'calm' },
  ])
})

/** Half a second of film, as the browser records it. */
async function filmOf(page: Page): Promise<Buffer> {
  const text = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 180 })
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' })
    const pieces: Blob[] = []
    recorder.ondataavailable = ({ data }) => pieces.push(data)
    // The recorder delivers its last data before it reports the stop, so `pieces` is complete once
    // this promise resolves.
    const ended = new Promise((resolve) => {
      recorder.onstop = resolve
    })
    recorder.start()
    // Twelve steps of 40 ms make about 480 ms. The canvas has to change along the way, since its
    // stream takes a new frame when something is drawn.
    for (let x = 0; x < 12; x++) {
      canvas.getContext('2d')?.fillRect(x * 20, 80, 60, 20)
      await new Promise((resolve) => setTimeout(resolve, 40))
    }
    recorder.stop()
    await ended
    const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer())
    // The result of `evaluate` has to be serializable, so the bytes cross over as base64 and
    // become a Buffer again outside.
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  })
  return Buffer.from(text, 'base64')
}
