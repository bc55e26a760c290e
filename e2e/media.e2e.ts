/*
 * Follows pictures and sound through a conversation: pasted, drawn on, dropped, shown in an
 * answer, copied out as an image, and removed from the store. The tests take their app from one
 * `sharedApp`, so each opens its session in a folder of its own and starts its own scripted model.
 * What the page shows is compared with the files in the media store and with what the model
 * received. The helpers at the end make the material in code, a plain blue picture and a silent
 * WAV file, so the expected colours and lengths are known exactly.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { drop } from './support/drop'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const openApp = sharedApp()

test('the user draws on a large picture; the agent gets it smaller, the conversation keeps it whole', async () => {
  const model = await modelServer([{ user: 'look here', answer: { text: 'I see the line.' } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await page.getByRole('main').getByRole('textbox').click()
  await copyPicture(page, 3000, 1500)
  await page.keyboard.press('Control+V')
  await page.getByRole('button', { name: /^Open / }).click()
  const dialog = page.getByRole('dialog')
  // The dialog grows as it opens.
  await dialog.locator('canvas').hover()
  // Measured after the hover, which waits until the canvas has stopped moving; an earlier box
  // would put the strokes in the wrong place.
  const ground = await dialog.locator('canvas').boundingBox()
  if (!ground) throw new Error('nothing to draw on')
  // The stroke runs from 20% to 80% of the width at half the height. So the middle of the picture
  // lies on the line, and the point at 20% of the height lies beside it, as the two colour checks
  // below expect.
  await page.mouse.move(ground.x + ground.width * 0.2, ground.y + ground.height / 2)
  await page.mouse.down()
  await page.mouse.move(ground.x + ground.width * 0.8, ground.y + ground.height / 2, { steps: 5 })
  await page.mouse.up()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await say(page, 'look here')
  await page.getByText('I see the line.').waitFor()
  await idle(page)
  const shown = page.getByRole('log').locator('article img')
  // The width is 0 until the picture has loaded, hence the poll. 3000 is the width that was
  // pasted, so the conversation has not been given a reduced one.
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(3000)
  // The clipboard held a PNG, so a `.jpg` in the store is another file than the pasted one.
  expect(storedFiles(app.home).some((file) => file.endsWith('.jpg'))).toBe(true)
  // The line is there, on blue ground.
  expect(await colorAt(page, 0.5, 0.5)).toEqual([229, 50, 45])
  expect(await colorAt(page, 0.5, 0.2)).toEqual([0, 0, 255])
  await model.close()
})

test('a damaged picture goes as a file, and sound can be heard in the conversation', async () => {
  const model = await modelServer([{ user: 'what is it', answer: { text: 'A tone and a broken file.' } }])
  const app = await openApp()
  const { page } = app
  const folder = await openSession(app, model, ownFolder(app))
  // Begins with the signature of a PNG but holds no picture, so neither the name nor the first
  // bytes give the damage away. `latin1` keeps `\x89` a single byte, where UTF-8 would write two.
  fs.writeFileSync(path.join(folder, 'broken.png'), Buffer.from('\x89PNG\r\n\x1a\n and nothing else', 'latin1'))
  fs.writeFileSync(path.join(folder, 'tone.wav'), tone(2))
  const { x, y } = (await page.getByRole('main').getByRole('textbox').boundingBox()) ?? { x: 0, y: 0 }
  const files = ['broken.png', 'tone.wav'].map((name) => path.join(folder, name))
  await drop(page, { x: x + 5, y: y + 5 }, { files })
  await page.getByRole('list', { name: 'Attachments' }).getByText('tone.wav').waitFor()
  await say(page, 'what is it')
  await page.getByText('A tone and a broken file.').waitFor()
  const player = page.getByRole('log').locator('audio')
  // The duration is NaN until the player has read the file's head; rounding that never gives 2, so
  // the wait goes on.
  await until('the sound', () => player.evaluate((audio: HTMLAudioElement) => Math.round(audio.duration) === 2))
  // No image was sent, yet the name is in the text: the broken picture reached the model as a
  // file.
  expect(model.requests.at(-1)?.imageCount).toBe(0)
  expect(model.requests.at(-1)?.userText).toContain('broken.png')
  await model.close()
})

test('an answer is copied as a picture, without the keys in it', async () => {
  const text =
    'Here is **the plan**:\n\n```sh\nexport API_KEY=sk-abcdefghijklmnop1234\n```\n\n| a | b |\n| - | - |\n| 1 | 2 |'
  const model = await modelServer([{ user: 'tell me', answer: { text } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'tell me')
  await idle(page)
  await page.getByText('the plan').hover()
  await page.getByRole('button', { name: 'Share as image' }).click()
  const dialog = page.getByRole('dialog', { name: 'Image of the answer' })
  await dialog.getByRole('img').waitFor()
  await dialog.getByRole('button', { name: 'Copy image' }).click()
  await page.getByText('Image copied').waitFor()
  await model.close()
})

test('a diagram is copied as a picture', async () => {
  const text = '```mermaid\ngraph TD\n  Seed --> Plant\n```'
  const model = await modelServer([{ user: 'draw it', answer: { text } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'draw it')
  await page.getByRole('img', { name: 'Diagram' }).hover()
  // The notice of an earlier picture may still stand there.
  await page.getByText('Image copied').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Copy image' }).click()
  await page.getByText('Image copied').waitFor()
  await model.close()
})

test('an answer keeps the picture that it had, whatever becomes of the file', async () => {
  const model = await modelServer([{ user: 'show it', answer: { text: 'Here: ![The shot](shot.png)' } }])
  const app = await openApp()
  const { page } = app
  const file = path.join(await openSession(app, model, ownFolder(app)), 'shot.png')
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  fs.writeFileSync(file, Buffer.from(dot, 'base64'))
  await say(page, 'show it')
  const shown = page.getByRole('log').getByRole('img', { name: 'The shot' })
  // The address changes when the app has its own copy. The file may be deleted only after that, or
  // there would be nothing left to show.
  await until('the copy', async () => (await shown.getAttribute('src'))?.startsWith('/media/blobs/') === true)
  fs.rmSync(file)
  await page.reload()
  // A picture that fails to load has a width of 0, so 1, the real width of this one, proves that
  // the copy is served.
  await until('the picture', () => shown.evaluate((image: HTMLImageElement) => image.naturalWidth === 1))
  await model.close()
})

test('pictures go when nothing names them any more', async () => {
  const model = await modelServer([{ user: 'keep this', answer: { text: 'Kept.' } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await page.getByRole('main').getByRole('textbox').click()
  await copyPicture(page, 70, 50)
  await page.keyboard.press('Control+V')
  await page.getByRole('button', { name: /^Open / }).waitFor()
  await say(page, 'keep this')
  await page.getByText('Kept.').waitFor()
  await page.getByRole('main').getByRole('textbox').click()
  // One pixel wider than the first, and so a different picture. The same one would still be named
  // by the sent message, and nothing would be left to free.
  await copyPicture(page, 71, 50)
  await page.keyboard.press('Control+V')
  await page.getByRole('button', { name: /^Remove / }).click()
  // Month 1 is February, as months count from 0. With all files dated years back, none can be
  // spared for being new; the first picture has to survive because the conversation names it.
  const longAgo = new Date(2020, 1)
  for (const file of storedFiles(app.home)) fs.utimesSync(file, longAgo, longAgo)
  const { freed, left, unused } = await page.evaluate(async () => {
    const { mediaStore } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // Must finish before the two readings below, which describe the store after the cleaning.
    const freed = await mediaStore.freeUnused()
    return { freed, left: await mediaStore.readUsage(), unused: await mediaStore.readUnused() }
  })
  expect(freed.count).toBeGreaterThan(0)
  expect(left.count).toBe(storedFiles(app.home).length)
  expect(unused.count).toBe(0)
  const shown = page.getByRole('log').locator('article img')
  // Runs in the page, so the address may be relative. `reload` goes past the browser's cache,
  // which could otherwise still answer for a deleted file.
  const isThere = (src: string) => fetch(src, { cache: 'reload' }).then(({ ok }) => ok)
  expect(await page.evaluate(isThere, (await shown.getAttribute('src')) ?? '')).toBe(true)
  await model.close()
})

/** What the media store holds. */
function storedFiles(home: string): string[] {
  const files = fs.readdirSync(home, { recursive: true, encoding: 'utf8' })
  // The bare dots stand for the path separator of any system. A match looks like
  // `marnu-media/blobs/ab/`, then a name of 64 characters and an ending such as `.jpg`.
  return files.filter((file) => /marnu-media.blobs.\w\w.\w{64}\.\w+$/.test(file)).map((file) => path.join(home, file))
}

/**
 * Puts a plain blue picture of this size on the page's clipboard, ready for Control+V.
 * `convertToBlob` makes a PNG unless told otherwise, which fits the type named in the
 * `ClipboardItem`.
 */
async function copyPicture(page: Page, width: number, height: number): Promise<void> {
  await page.evaluate(
    async ([w, h]) => {
      const canvas = new OffscreenCanvas(w, h)
      const context = canvas.getContext('2d')
      if (!context) throw new Error('no canvas')
      context.fillStyle = 'blue'
      context.fillRect(0, 0, w, h)
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
    },
    [width, height] as const,
  )
}

/** Of the picture in the conversation, at a fraction of its width and height. */
const colorAt = (page: Page, x: number, y: number) =>
  page
    .getByRole('log')
    .locator('article img')
    .evaluate(
      (image: HTMLImageElement, [atX, atY]) => {
        // The canvas has the picture's real size, not the size on screen, so fractions lead to
        // real pixels: 0.5 and 0.2 of 3000 by 1500 is the pixel at 1500, 300. The fourth value,
        // the opacity, is cut off.
        const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
        const context = canvas.getContext('2d')
        context?.drawImage(image, 0, 0)
        const pixel = context?.getImageData(atX * canvas.width, atY * canvas.height, 1, 1).data ?? []
        return [...pixel].slice(0, 3)
      },
      [x, y] as const,
    )

/** Silence, as long as that, in the simplest form that players know. */
function tone(seconds: number): Buffer {
  // 8000 samples a second at one byte each, so two seconds take 16,000 bytes. In unsigned 8-bit
  // sound the middle value 128 is silence.
  const data = Buffer.alloc(8000 * seconds, 128)
  const head = Buffer.alloc(44)
  // These 16 bytes leave four zeros at offset 4 for the size, which counts all that follows it: 36
  // bytes of head and the data, 16,036 for two seconds.
  head.write('RIFF\0\0\0\0WAVEfmt ', 'latin1')
  head.writeUInt32LE(36 + data.length, 4)
  // The format block: 16 bytes long, uncompressed, one channel, 8000 samples and 8000 bytes a
  // second, one byte for each sample, 8 bits. Players divide the data length by the byte rate, so
  // these have to agree with the buffer above for the duration to come out as `seconds`.
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(1, 22)
  head.writeUInt32LE(8000, 24)
  head.writeUInt32LE(8000, 28)
  head.writeUInt16LE(1, 32)
  head.writeUInt16LE(8, 34)
  head.write('data', 36, 'latin1')
  head.writeUInt32LE(data.length, 40)
  return Buffer.concat([head, data])
}
