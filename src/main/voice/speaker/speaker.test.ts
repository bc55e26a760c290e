/*
 * Runs the speaker filter from download to removal with real helper processes, but with small
 * models and voices made of tones. `open` builds a filter around a fresh folder, secrets in memory
 * and a `fetch` that answers from local files. `speak` then sends phrases through it and gathers
 * the words that pass, as well as the length of the sound, since voices held back must leave
 * silence of equal length.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { SpeakerFilterStatus } from '@marnu/maker-shared/voice/speakerFilter'
import { afterEach, beforeAll, expect, test } from 'vitest'
import { startHelper } from '../../../shell/helpers'
import type { Helper } from '../../../shell/types'
import { buildTestWorkers, makeTestDir } from '../../foundation/testProcesses'
import { writeToneModels } from '../testing/toneModels'
import { createToneEar, speakTones } from '../testing/tones'
import { createSpeakerFilter } from '.'
import { createModelFolder, SPEAKER_MODELS } from './models'

const workers = makeTestDir()
const published = writeToneModels(makeTestDir())
const ends: (() => unknown)[] = []
beforeAll(() => buildTestWorkers(workers, 'speakerFilter', 'hostWatch'))
afterEach(async () => {
  // Taking all entries out leaves the list empty for the next test. What was opened last is ended
  // first.
  for (const end of ends.splice(0).reverse()) await end()
})

function open(answer: (bytes: Buffer) => Uint8Array<ArrayBuffer> | ReadableStream = (bytes) => new Uint8Array(bytes)) {
  const folder = path.join(makeTestDir(), 'models')
  // The published name and address stay, but size and hash are those of the tone model, as the
  // folder would otherwise never count as complete.
  const describe = (kind: keyof typeof published) => {
    const bytes = fs.readFileSync(published[kind])
    const sha256 = createHash('sha256').update(bytes).digest('hex')
    return { ...SPEAKER_MODELS[kind], size: bytes.length, sha256 }
  }
  const stored = new Map<string, string>()
  const seen: SpeakerFilterStatus[] = []
  const helpers: Helper[] = []
  const filter = createSpeakerFilter({
    models: createModelFolder(folder, { vad: describe('vad'), embedding: describe('embedding') }),
    startHelper(script, options) {
      const helper = startHelper(workers, script, options)
      helpers.push(helper)
      return helper
    },
    fetch: async (address) =>
      new Response(answer(fs.readFileSync(String(address).includes('silero') ? published.vad : published.embedding))),
    secrets: {
      read: (key) => stored.get(key) ?? null,
      // `set` answers the map itself, so every write counts as kept.
      write: (key, text) => Boolean(stored.set(key, text)),
      remove: (key) => void stored.delete(key),
    },
    strictness: () => 'standard',
    onChanged: (status) => seen.push(status),
    log: { info: () => {}, warn: () => {} },
  })
  ends.push(filter.dispose)
  return { filter, folder, seen, helpers }
}

const OWN = ['one', 'two', 'three']
const OTHER = ['ten', 'eleven', 'twelve', 'ten', 'eleven', 'twelve']
const clip = speakTones([...OWN, ...OWN, ...OWN])

/** Speaks in pieces as they come from a page, and answers what is left of it. */
async function speak(
  { filter }: ReturnType<typeof open>,
  phrases: readonly (readonly string[])[],
  atMiddle = () => {},
) {
  const ear = createToneEar(16_000)
  const words: string[] = []
  let length = 0
  const run = filter.ownVoice.open((sound) => {
    words.push(...ear(sound))
    length += sound.length
  })
  const sound = phrases.flatMap((phrase) => [speakTones(phrase), new Uint8Array(32_000)])
  const whole = Buffer.concat(sound)
  // Pieces of 1280 bytes don't fit the gate's frames of 1024: after the first piece 256 bytes wait
  // for the next, so the carrying over is tested as well.
  for (let at = 0; at < whole.length; at += 1280) {
    run?.take(whole.subarray(at, at + 1280))
    // By now 51 pieces have been taken. The loop never awaits, so messages and exits of the helper
    // are handled only once `finish` has been called.
    if (at === 1280 * 50) atMiddle()
  }
  const isAllHeldBack = await run?.finish()
  return { words, isAllHeldBack, isWhole: length === whole.length }
}

test('only the own voice passes, from its first word on, also after others and in a short answer', async () => {
  const opened = open()
  const { filter, seen } = opened
  expect(filter.ownVoice.open(() => {})).toBeUndefined()
  await filter.download()
  expect(seen.at(-1)).toMatchObject({ models: 'ready', isLearned: false })
  // One clip too few is refused before any helper starts. In the next call the number is right,
  // but the last clip has too little speech.
  expect(await filter.enroll({ clips: [clip, clip] })).toEqual({ ok: false, reason: 'failed' })
  expect(await filter.enroll({ clips: [clip, clip, speakTones(['one'])] })).toEqual({ ok: false, reason: 'tooLittle' })
  expect(await filter.enroll({ clips: [clip, clip, clip] })).toEqual({ ok: true })

  const long = [...OWN, ...OWN, ...OWN]
  expect(await speak(opened, [['two'], long, OTHER, OWN, long])).toEqual({
    words: ['two', ...long, ...OWN, ...long],
    ...{ isAllHeldBack: false, isWhole: true },
  })
  // Each run has its own helper and gate, so the words that passed in the run before don't count
  // here. No word comes through, yet the length is whole because of the silence.
  expect(await speak(opened, [OTHER, OTHER])).toEqual({ words: [], isAllHeldBack: true, isWhole: true })

  filter.remove()
  expect(filter.status()).toMatchObject({ models: 'missing', isLearned: false })
}, 30_000)

test('when the filter dies in the middle, no word is lost', async () => {
  const opened = open()
  await opened.filter.download()
  await opened.filter.enroll({ clips: [clip, clip, clip] })
  const said = [...OWN, ...OWN, ...OWN]
  // Killing the helper makes `filterSound` pass on all that had not come back. It then answers
  // false for `isAllHeldBack`, as nothing was judged to the end.
  expect(await speak(opened, [said], () => opened.helpers.at(-1)?.kill())).toEqual({
    words: said,
    ...{ isAllHeldBack: false, isWhole: true },
  })
}, 30_000)

test('only the published models count, and a download that is given up leaves nothing', async () => {
  // Reversed bytes have the right size, so only the hash can tell them from the published model.
  const forged = open((bytes) => new Uint8Array(bytes).reverse())
  await forged.filter.download()
  expect(forged.filter.status()).toMatchObject({ models: 'missing', hasFailed: true })

  // This body gives one byte per read and never closes, so the download can't be over before it is
  // cancelled.
  const slow = open(
    () => new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1)) }, { highWaterMark: 0 }),
  )
  const done = slow.filter.download()
  // No await is needed before this: `download` runs up to its first wait at once, and `fetching`
  // is set by then.
  expect(slow.filter.status().models).toBe('downloading')
  slow.filter.cancelDownload()
  await done
  expect(slow.filter.status()).toMatchObject({ models: 'missing', hasFailed: false })
  expect(fs.existsSync(slow.folder)).toBe(false)
})
