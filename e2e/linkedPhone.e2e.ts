/*
 * Plays a phone that is linked to one running app, with a scripted cloud between them and a speech
 * server for the transcription. The phone uploads a sealed recording and sends its key and secret
 * over the link, and the computer answers with the text. Then a session on the computer comes to
 * wait for a permission while its window seems to have lost the focus, and the cloud must have
 * received one notice for the phone.
 */
import { voiceInputChannels } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { createObjectStore } from '../src/main/deviceLink/files/objectStore'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { toneFile } from '../src/main/voice/testing/tones'
import { until } from './support/app'
import { bash, openSession, say } from './support/conversation'
import { linkedApps, scriptedPhone } from './support/linkedApps'
import { modelServer } from './support/modelServer'
import { listenWith } from './support/speaking'

test('a phone hears that an agent waits, and the computer writes what was said into the phone', async () => {
  const [cloud, speech, model] = await Promise.all([
    startCloud(),
    speechServer(),
    modelServer([bash('make a note', 'echo noted > note.txt')]),
  ])
  onTestFinished(async () => void (await Promise.all([cloud.close(), speech.close(), model.close()])))
  const [desktop] = await linkedApps(cloud, 1)
  const [person] = cloud.state.people
  if (!desktop || !person) throw new Error('no app')
  const { page, deviceId } = desktop
  await listenWith(page, speech)
  const phone = scriptedPhone(cloud, person)
  onTestFinished(() => phone.client.stop())
  // The order matters: the phone has to be online before it opens the link, and the link has to be
  // open before the two `invoke` calls.
  await phone.whenOnline()
  await phone.client.openLink(deviceId, phone.hello)

  const authorization = `Bearer ${cloud.state.issueAccess(person, undefined, phone.deviceId)}`
  const log = { debug() {}, warn() {} }
  const store = createObjectStore({
    async ask(path, { method = 'GET', body }) {
      // Without a body, `JSON.stringify` gives undefined, so a GET request is sent without one, as
      // `fetch` demands.
      const request = { method, headers: { authorization }, body: JSON.stringify(body) }
      return (await fetch(`${cloud.urls.global}${path}`, request)).json()
    },
    ...{ fetch, log },
  })
  const sound = toneFile(['one', 'two', 'three'])
  const { key: ossKey, secret } = await store.uploadSealed(sound, AbortSignal.timeout(10_000))
  const { name: channel } = voiceInputChannels.voiceInput.transcribeRecording
  const args = [{ ossKey, secret, mimeType: 'audio/wav' }]
  // `audioBytes` is compared with the length of the sound before it was sealed, so the computer
  // must have opened the recording and not just measured the upload.
  expect(await phone.client.invoke(deviceId, { channel, args })).toEqual({
    ok: true,
    result: { text: 'one two three', provider: 'litellm-batch', model: 'tones', audioBytes: sound.length },
  })
  // Nothing of it stays in the cloud.
  expect(await phone.client.invoke(deviceId, { channel, args })).toMatchObject({ ok: false })

  await openSession(desktop, model)
  // The id is the end of the address. If none is found it stays undefined, and the deep link
  // expected below can't match.
  const [, sessionId] = /([\w-]{30,})$/.exec(page.url()) ?? []
  await say(page, 'make a note')
  await page.evaluate(() => {
    // A page that tests drive always believes that it has the focus.
    document.hasFocus = () => false
    // Replacing `hasFocus` tells no listener that something changed; the event does that.
    dispatchEvent(new Event('blur'))
  })
  await until('the notice on the phone', async () => cloud.deviceLink.notices[0])
  // The whole list is compared, so a second notice would fail the test as well.
  expect(cloud.deviceLink.notices).toEqual([
    {
      from: deviceId,
      notice: {
        ...{ category: 'session-needs-reply', title: expect.any(String), body: 'Waiting for you' },
        ...{
          deepLink: `/cc-agent/${sessionId}?deviceId=${deviceId}`,
          collapseId: expect.stringMatching(/^[\da-f]{32}$/),
        },
      },
    },
  ])
}, 120_000)
