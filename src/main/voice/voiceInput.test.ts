/*
 * Drives the voice input through the channels that pages use, with a fake shell for the windows
 * and a local server that hears tones as words. `openVoice` builds all of this for one test and
 * hands out helpers that speak to the router in the name of a given window. Sound goes in piece by
 * piece; the tests then look at the words left over, the keys the server saw, the order of
 * services and the holds against sleep.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { voiceInputChannels } from '@marnu/maker-shared/channels'
import type { LeftWords } from '@marnu/maker-shared/voice/runs'
import type {
  CustomAsr,
  VoiceInputSettings,
  VoiceService,
  VoiceServiceChoice,
} from '@marnu/maker-shared/voice/services'
import type { Dictation } from '@marnu/maker-shared/voice/usage'
import { afterEach, expect, test } from 'vitest'
import { createOtherPrograms } from '../../shell/desktop'
import type { AppWindow } from '../../shell/types'
import { createNetwork } from '../foundation/network'
import { createSmallSettings } from '../foundation/settings'
import { createFakeShell } from '../foundation/window/fakeShell.testing'
import { createVoiceInput, type VoiceInputOptions } from '.'
import { speechServer } from './testing/speechServer'
import { speakTones } from './testing/tones'

const { voiceInput: channels } = voiceInputChannels
const ends: (() => unknown)[] = []
afterEach(async () => {
  // `splice(0)` empties the list while handing it over, so no end runs again after the next test.
  for (const end of ends.splice(0).reverse()) await end()
})

const ownServer = (websocketUrl: string): CustomAsr => ({ websocketUrl, model: 'tones' })

async function openVoice(more: Partial<VoiceInputOptions> = {}) {
  const [server, desktop] = [await speechServer(), createFakeShell()]
  const { shell, router } = desktop
  const userDataDir = shell.paths.userData
  const stored = new Map<string, string>()
  // An object and not a bare number, so a test that took it out of the result still sees later
  // changes.
  const awake = { count: 0 }
  const network = createNetwork({ userDataDir, env: {}, systemProxy: async () => 'DIRECT' })
  const voice = createVoiceInput({
    ...{ router, network, power: { on: () => () => {} }, onChosen: () => {} },
    recordings: { download: async () => null, remove: async () => {} },
    dictionaryFile: `${userDataDir}/dictionary.json`,
    settings: createSmallSettings({ userDataDir, ownerDir: () => null }).voiceInput,
    secrets: {
      read: (key) => stored.get(key) ?? null,
      // `set` answers the map itself, so this is true: the key was stored.
      write: (key, text) => Boolean(stored.set(key, text)),
      remove: (key) => void stored.delete(key),
      keyOfProvider: () => null,
    },
    log: { info: () => {}, warn: () => {}, error: () => {} },
    elsewhere: {
      ...{ windows: shell.windows, notify: () => {}, openSettings: async () => {} },
      place: { read: () => null, write: () => {} },
      otherPrograms: createOtherPrograms({ ...shell, env: {}, windows: shell.windows as never, log: () => {} }),
    },
    // Each hold counts once. Without `isHeld`, a second release would take away the hold of
    // another run.
    delaySleep() {
      let isHeld = true
      awake.count++
      return () => {
        if (isHeld) awake.count--
        isHeld = false
      }
    },
    ...more,
  })
  // These run from last to first: voice, network, server, desktop. What uses the others is closed
  // before them.
  ends.push(desktop.dispose, server.close, network.dispose, voice.dispose)
  // The window goes along as the sender, which is how a run can belong to one window and be closed
  // to another.
  const ask = <T>(window: AppWindow, { name }: { readonly name: string }, ...args: readonly unknown[]) =>
    Promise.resolve(router.dispatch({ kind: 'window', window }, name, args) as T)
  const choose = (window: AppWindow, websocketUrl: string, apiKey?: string) => {
    const choice: VoiceServiceChoice = { service: 'custom-realtime-asr', customAsr: ownServer(websocketUrl) }
    // Without a key the field is left out altogether, not sent as undefined.
    return ask<VoiceInputSettings>(window, channels.chooseService, apiKey ? { ...choice, apiKey } : choice)
  }
  const speak = async (window: AppWindow, runId: string, words: readonly string[]) => {
    const sound = speakTones(words)
    // 1280 bytes are 640 samples, or 40 ms at the default rate of 16,000. One word with its lead
    // of silence lasts 800 ms and makes 20 pieces. Each is awaited, so they arrive in order.
    for (let at = 0; at < sound.length; at += 1280) {
      await ask(window, channels.sendAudio, runId, sound.slice(at, at + 1280), {})
    }
  }
  const open = () => shell.windows.open({ label: 'main', route: '/' })
  return { server, awake, ask, choose, speak, open, windows: desktop.windows }
}

test('what was said in a page that has gone waits, whole and once, for the next one', async () => {
  const { server, awake, ask, choose, speak, open, windows } = await openVoice()
  const [main, other] = [await open(), await open()]
  await choose(main, server.address, 'the-key')
  await ask(main, channels.start, 'run-1', 'draft-1')
  await ask(other, channels.start, 'run-2', 'new')
  // The run began under 'new'; its words must turn up under the draft it was moved to.
  await ask(other, channels.moveToDraft, 'run-2', 'draft-2')
  expect(awake.count).toBe(2)
  await speak(main, 'run-1', ['one', 'two'])
  await speak(other, 'run-2', ['three'])
  // No window speaks for another one.
  await speak(main, 'run-2', ['four'])
  await other.close()
  // The one that is left loads anew.
  windows()[0]?.emit('ready')
  const left: LeftWords[] = []
  // The words may come some time after the pages have gone, so this asks until both runs are
  // there. Answers are gathered, because what was taken once is not given again.
  while (left.length < 2) {
    left.push(...(await ask<LeftWords[]>(main, channels.takeLeftWords)))
    await wait(10)
  }
  // Sorted, since either run may end first. 'three' without 'four' shows that sound from the wrong
  // window was dropped.
  expect(left.toSorted((a, b) => a.runId.localeCompare(b.runId))).toEqual([
    { runId: 'run-1', draftId: 'draft-1', text: 'one two' },
    { runId: 'run-2', draftId: 'draft-2', text: 'three' },
  ])
  expect(await ask(main, channels.takeLeftWords)).toEqual([])
  // Both holds are given back although neither run was stopped by its page.
  expect(awake.count).toBe(0)
})

test('who is gone before the text is tidied has all words, and is told so', async () => {
  let asked = 0
  const { ask, choose, speak, open, server, awake, windows } = await openVoice({
    async requestText({ signal }) {
      asked++
      // Answers only when called off, so the tidying cannot end by itself.
      await new Promise((resolve) => signal?.addEventListener('abort', resolve))
      return { ok: false, reason: 'aborted', attempts: [] }
    },
  })
  const window = await open()
  await choose(window, server.address)
  await ask(window, channels.start, 'run-1', 'draft-1')
  await speak(window, 'run-1', ['one', 'two'])
  // The last word waits for nobody.
  expect(await ask(window, channels.stop, 'run-1')).toBe(true)
  // Not awaited here, or the test would hang: the request for text ends only by an abort, and that
  // comes with the page loading anew on the next line.
  const tidied = ask(window, channels.whenTidied, 'run-1')
  windows()[0]?.emit('ready')
  await tidied
  // The text is as it was heard, since the tidying was called off. `isWritten` comes along here,
  // unlike in the test before, where no run was stopped.
  expect(await ask(window, channels.takeLeftWords)).toEqual([
    { runId: 'run-1', draftId: 'draft-1', text: 'one two', isWritten: true },
  ])
  expect([asked, awake.count]).toEqual([1, 0])
})

test('who begins to speak in another window is heard there alone, and the time counts for the service that listened', async () => {
  const recorded: Dictation[] = []
  const { server, ask, choose, speak, open } = await openVoice({ onRecorded: (one) => recorded.push(one) })
  const [main, other] = [await open(), await open()]
  await choose(main, server.address)
  // Whoever was chosen has no key.
  await ask(main, channels.chooseService, { service: 'elevenlabs' })
  // Puts the service without a key in front, so the run has to fall to the second one.
  await ask(main, channels.arrangeServices, ['elevenlabs', 'custom-realtime-asr'])
  await ask(main, channels.start, 'run-1', 'draft-1')
  // Asked before the second run starts and awaited after it, so it is that start which releases
  // the first window.
  const released = ask(main, channels.untilRelease, 'run-1')
  await speak(main, 'run-1', ['one'])
  await ask(other, channels.start, 'run-2', 'draft-2')
  await released
  expect(await ask(main, channels.stop, 'run-1')).toBe(true)
  // The record may come after `stop` has answered, hence the polling. There must be exactly one:
  // the keyless service in front is not counted, and run-2 is still going.
  await expect.poll(() => recorded).toMatchObject([{ provider: 'custom-realtime-asr', outcome: 'success' }])
})

test('a key goes only to the server for which it was entered', async () => {
  const { server, ask, choose, open } = await openVoice()
  const second = await speechServer()
  ends.push(second.close)
  const window = await open()
  // Hides the `test` of vitest within this block. Without an argument only the service is named,
  // so address and key have to come from what is stored.
  const test = (choice: VoiceServiceChoice = { service: 'custom-realtime-asr' }) =>
    ask(window, channels.testConnection, choice)
  await choose(window, server.address, 'the-key')
  expect(await test()).toEqual({ ok: true })
  const customAsr = ownServer(second.address)
  // This address is only tried, not stored. The connection succeeds, but the stored key must stay
  // behind, which the list of runs shows at the end.
  expect(await test({ service: 'custom-realtime-asr', customAsr })).toEqual({ ok: true })
  expect((await choose(window, second.address)).withKey).toEqual([])
  // The old server's key is of no use any more, wherever it would go.
  await choose(window, second.address, 'another')
  await choose(window, server.address)
  expect(await test()).toEqual({ ok: true })
  // The first server saw 'the-key' once, and no key after the way back to it. The second saw its
  // one trial without a key. 'another' appears nowhere, since choosing a service opens no
  // connection.
  expect([server.runs.map(({ key }) => key), second.runs.map(({ key }) => key)]).toEqual([['the-key', ''], ['']])
  expect(await test({ service: 'elevenlabs' })).toEqual({ ok: false, failure: { reason: 'key' } })
})

test('services are asked in their order; one that goes takes its key along', async () => {
  const { server, ask, choose, open } = await openVoice()
  const window = await open()
  const order = ({ service, standIns }: VoiceInputSettings) => [service, ...standIns]
  // `replaced` names the service whose place the new one takes; without it the new one goes to the
  // end.
  const add = (service: VoiceService, replaced?: VoiceService) =>
    ask<VoiceInputSettings>(window, channels.chooseService, { service, apiKey: `key-${service}` }, replaced)
  const arrange = (...services: VoiceService[]) => ask<VoiceInputSettings>(window, channels.arrangeServices, services)
  await choose(window, server.address, 'the-key')
  await add('openai')
  expect(order(await add('qwen'))).toEqual(['custom-realtime-asr', 'openai', 'qwen'])
  // 'volcengine' stands second, where 'openai' was, and 'qwen' keeps its place.
  expect(order(await add('volcengine', 'openai'))).toEqual(['custom-realtime-asr', 'volcengine', 'qwen'])
  // The second 'qwen' is ignored, 'elevenlabs' was never added and stays out, and 'volcengine'
  // goes because it is not named.
  expect(order(await arrange('qwen', 'custom-realtime-asr', 'qwen', 'elevenlabs'))).toEqual([
    'qwen',
    'custom-realtime-asr',
  ])
  const { withKey, servers } = await arrange('qwen')
  // Leaving the custom service out removes its address as well as its key.
  expect([withKey, servers]).toEqual([['qwen'], {}])
  expect(order(await arrange())).toEqual([null])
  expect(await ask(window, channels.getSettings)).toMatchObject({ withKey: [] })
})
