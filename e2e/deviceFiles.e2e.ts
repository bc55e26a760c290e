/*
 * Runs two linked copies of the app against one test cloud and moves files between them in both
 * directions. A picture from the computer of `here` goes with a message into a session that lives
 * on `there`. Then `here` opens that same session and reads files out of its folder on `there`.
 * The test process writes all of these files itself, so only the device ids and addresses say on
 * whose side a file lies. The steps build on each other: the session has to be open on `there`
 * before its id can be read from the URL, and `here` has to show it before the panel can list its
 * files.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { fileAddress } from '@marnu/maker-shared/fileAddress'
import { remoteMediaAddress, shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { afterEach, expect, test } from 'vitest'
import { startCloud, type TestCloud } from '../src/main/cloud/testing'
import { until } from './support/app'
import { idle, openSession } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'
import { showRightSidebar } from './support/window'

type Bridge = { readonly hostBridge: HostBridge }
const RED_DOT =
  'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg=='

let cloud: TestCloud
// Runs after a failed test as well, so the cloud is closed even when an expectation throws midway.
afterEach(() => cloud.close())

test('an agent on another computer sees a picture of this one, and a large file comes back over a line that breaks', async () => {
  cloud = await startCloud()
  cloud.state.addPerson('ada@example.com')
  const model = await modelServer([{ user: 'what is this', answer: { text: 'A red dot.' } }])
  const [there, here] = await linkedApps(cloud, 2)
  if (!there || !here) throw new Error('two apps are needed')
  const folder = await openSession(there, model)
  const sessionId = there.page.url().split('/').at(-1) ?? ''

  const picture = path.join(here.home, 'dot.png')
  fs.writeFileSync(picture, Buffer.from(RED_DOT, 'base64'))
  // The callback runs in the page and can't see the variables of the test, so all it needs goes in
  // through the argument.
  await here.page.evaluate(
    async ({ deviceId, sessionId, path, workingDir }) => {
      const { deviceFiles, deviceLink } = (globalThis as unknown as Bridge).hostBridge
      const about = { name: 'dot.png', mimeType: 'image/png' }
      // What comes back is used twice: its url goes into the persisted content, and the whole
      // entry is spread into the files of the message.
      const [brought] = await deviceFiles.attach('picture', deviceId, [{ path, ...about }])
      const text = 'what is this'
      const persistedContent = JSON.stringify({ text, images: [{ url: brought?.url, ...about }] })
      const clientId = crypto.randomUUID()
      const chatMessage = {
        clientId,
        role: 'user',
        content: text,
        createdAt: new Date().toISOString(),
        persistedContent,
      }
      const createOpts = {
        ...{ agentKind: 'claude-code', workingDir, model: 'scripted-model', providerId: 'scripted', effort: null },
        permissionMode: 'ask',
      }
      const files = [{ kind: 'image', ...brought, ...about }]
      const input = { clientId, text, persistedContent, chatMessage, createOpts, files }
      await deviceLink.invoke(deviceId, 'maker:send', [sessionId, input])
    },
    { deviceId: there.deviceId, sessionId, path: picture, workingDir: folder },
  )
  await there.page.getByText('A red dot.').waitFor()
  const asked = model.requests.filter(({ userText }) => userText.includes('what is this'))
  // Several requests may contain the question; it is enough that one of them carried exactly one
  // image.
  expect(asked.map(({ imageCount }) => imageCount)).toContain(1)
  // `naturalWidth` is 0 until an image has been decoded, so this waits for the bytes and not just
  // for the element.
  await until('the picture in the conversation there', () =>
    there.page.evaluate(() => document.querySelector<HTMLImageElement>('article img')?.naturalWidth === 5),
  )
  await idle(there.page)

  // So does the panel with the files of the session, from here.
  fs.writeFileSync(path.join(folder, 'red.png'), Buffer.from(RED_DOT, 'base64'))
  await here.page.evaluate((hash) => {
    location.hash = hash
  }, new URL(there.page.url()).hash)
  await here.page.getByRole('log').getByText('A red dot.').waitFor()
  await showRightSidebar(here.page)
  await here.page.getByRole('tab', { name: 'Files' }).click()
  await here.page.getByRole('treeitem', { name: 'red.png' }).click()
  await until('the picture in the panel here', () =>
    here.page.evaluate(() => document.querySelector<HTMLImageElement>('section img')?.naturalWidth === 5),
  )

  // A page shows what lies there.
  const film = path.join(folder, 'film.mp4')
  const bytes = randomBytes(12 * 1024 * 1024)
  fs.writeFileSync(film, bytes)
  const shown = shownAddressOf(remoteMediaAddress(there.deviceId, fileAddress(film)))
  // A range includes both ends, so 10000000-10000009 are ten bytes. `subarray` leaves its end out
  // and needs 10_000_010 for the same ten. The film has 12582912 bytes, so the range lies within
  // it.
  const part = await here.page.evaluate(async (address) => {
    const answer = await fetch(address ?? '', { headers: { range: 'bytes=10000000-10000009' } })
    return { status: answer.status, bytes: [...new Uint8Array(await answer.arrayBuffer())] }
  }, shown)
  expect(part).toEqual({ status: 206, bytes: [...bytes.subarray(10_000_000, 10_000_010)] })

  // Not awaited here, so that the cuts below fall into the running transfer.
  const fetched = here.page.evaluate(
    async ({ deviceId, address }) => {
      const { deviceFiles } = (globalThis as unknown as Bridge).hostBridge
      return deviceFiles.fetch('film', { deviceId, address, name: 'film.mp4' })
    },
    { deviceId: there.deviceId, address: fileAddress(film) },
  )
  for (const { deviceId } of [here, there, here]) {
    await new Promise((resolve) => setTimeout(resolve, 300))
    cloud.deviceLink.cut(deviceId, 500)
  }
  // The source is random, so a piece that was lost, repeated or misplaced after a cut would make
  // the two differ.
  expect(fs.readFileSync((await fetched).path).equals(bytes)).toBe(true)
  await model.close()
}, 240_000)
