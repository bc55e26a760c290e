/*
 * Checks that the computer's other sound is muted exactly as long as the app records: until the
 * user stops, until the computer goes to sleep and until the app is killed. A sound server of the
 * tests reports the muting, and a message bus of the tests carries the signals for sleep. Both
 * reach the app through its environment, so they have to run before it starts.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { soundServer } from '../src/main/voice/testing/soundServer'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { TONE_WORDS } from '../src/main/voice/testing/tones'
import { startTestBus } from '../src/shell/desktop/desktop.testing'
import { attach, freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'
import { speakingBrowser } from './support/speaking'

test('other sound is silent only while the microphone is open, which ends with sleep; it comes back after a kill', async () => {
  const [speech, sound, model, bus] = await Promise.all([speechServer(), soundServer(), modelServer(), startTestBus()])
  const loginPath = '/org/freedesktop/login1'
  // Puts a login service on the test's own bus. The app takes that bus for the system's, so it
  // hears of sleep whenever the test says so.
  const login = await bus.play('org.freedesktop.login1', loginPath, () => null)
  const home = freshHome()
  const app = await startApp({
    home,
    env: {
      ...sound.env,
      DBUS_SYSTEM_BUS_ADDRESS: bus.address,
      TOVRA_SHELL_BROWSER: await speakingBrowser(home, TONE_WORDS),
    },
  })
  const { page } = app
  await openSession(app, model)
  // Chooses the service through the bridge, without the dialog. The address is passed as an
  // argument because the function runs in the page and can't see the variables of the test.
  await page.evaluate(async (websocketUrl) => {
    const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await voiceInput.chooseService({
      service: 'custom-realtime-asr',
      customAsr: { websocketUrl, model: 'tones' },
    })
  }, speech.address)
  await page.getByRole('button', { name: 'Speak instead of typing' }).click()
  await until('silence', sound.isMuted)
  // Words that arrive while the rest is muted show that the microphone itself still gets through.
  await page.getByRole('textbox').getByText('three four').waitFor()
  await page.getByRole('button', { name: 'Stop recording' }).click()
  await until('the other sound', async () => !(await sound.isMuted()))

  const microphone = page.getByRole('button', { name: 'Speak instead of typing' })
  await microphone.click()
  await until('silence', sound.isMuted)
  // The signal of the login service comes twice: with `true` before the computer sleeps and with
  // `false` after it has woken. The first has to end the recording and bring the sound back.
  const say = {
    path: loginPath,
    interface: 'org.freedesktop.login1.Manager',
    member: 'PrepareForSleep',
    signature: 'b',
  }
  login.emit({ ...say, body: [true] })
  await until('the other sound', async () => !(await sound.isMuted()))
  login.emit({ ...say, body: [false] })
  // Browsers cut all lines before the computer sleeps, that of the test among them.
  const browser = await attach(app)
  // The new connection knows none of the earlier objects, so the page is looked up among the open
  // ones by the address of a conversation.
  const pages = browser.contexts().flatMap((context) => context.pages())
  const woken = pages.find((one) => /^http:\/\/app\.marnu\.localhost\/.*#\/cc-agent\//.test(one.url()))
  await woken?.getByRole('button', { name: 'Speak instead of typing' }).click()
  await until('silence', sound.isMuted)
  // The app is killed in the middle of a recording and gets no chance to tidy up, yet the sound
  // has to come back.
  await app.kill()
  await until('the other sound', async () => !(await sound.isMuted()))
  await Promise.all([speech.close(), sound.close(), model.close(), bus.stop()])
  // More than one run shows that the microphone was really heard again after its first use.
  expect(speech.runs.length).toBeGreaterThan(1)
}, 90_000)
