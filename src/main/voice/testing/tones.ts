/** The words of the tests, each a tone of its own. */
export const TONE_WORDS = 'one two three four five six seven eight nine ten eleven twelve'.split(' ')
const frequencyOf = (index: number) => 400 + 100 * index
const WORD_MS = 200
const GAP_MS = 100
const LEAD_MS = 500
const WINDOW_MS = 20
const LOUD = 8_000
const QUIET = 400

/** Words as sound: 16-bit samples of one channel, with silence in front of them. An empty one is a short pause. */
export function speakTones(words: readonly string[], rate = 16_000): Uint8Array {
  const samplesIn = (ms: number) => Math.round((ms * rate) / 1000)
  const result = new DataView(new ArrayBuffer(2 * samplesIn(LEAD_MS + words.length * (WORD_MS + GAP_MS))))
  for (const [place, word] of words.entries()) {
    if (!word) continue
    const start = samplesIn(LEAD_MS + place * (WORD_MS + GAP_MS))
    const step = (2 * Math.PI * frequencyOf(TONE_WORDS.indexOf(word))) / rate
    for (let index = 0; index < samplesIn(WORD_MS); index++) {
      result.setInt16(2 * (start + index), Math.round(LOUD * Math.sin(index * step)), true)
    }
  }
  return new Uint8Array(result.buffer)
}

/** The same as a file, which the browser takes for its microphone. */
export function toneFile(words: readonly string[], rate = 16_000): Uint8Array {
  const pcm = speakTones(words, rate)
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  header.writeUInt32LE(36 + pcm.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(pcm.length, 40)
  return Buffer.concat([header, pcm])
}

/** Hears words in sound that comes piece by piece. Sound that is missing is a missing word, and doubled sound one too many. */
export function createToneEar(rate: number): (pcm: Uint8Array) => readonly string[] {
  const size = (rate * WINDOW_MS) / 1000
  let rest: number[] = []
  let last = -1
  let equal = 0
  /** The word since the last silence, and for how long it is heard. */
  let said = -1
  let length = 0
  return (pcm) => {
    const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength)
    for (let place = 0; place + 1 < pcm.byteLength; place += 2) rest.push(view.getInt16(place, true))
    const heard: string[] = []
    for (; rest.length >= size; rest = rest.slice(size)) {
      const index = strongestIn(rest.slice(0, size), rate)
      equal = index === last ? equal + 1 : 1
      last = index
      if (index < 0) {
        // A busy computer can lose a moment of sound within a word.
        if (equal === 3) said = -1
      } else if (equal === 3 && index !== said) {
        said = index
        length = 3
        heard.push(TONE_WORDS[index] ?? '')
      } else if (index === said && ++length === WORD_MS / WINDOW_MS + 3) heard.push(TONE_WORDS[index] ?? '')
    }
    return heard
  }
}

/** The word whose tone is the loudest, or -1 in silence. */
function strongestIn(samples: readonly number[], rate: number): number {
  const loudness = Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length)
  if (loudness < QUIET) return -1
  const powers = TONE_WORDS.map((_, index) => {
    const turn = 2 * Math.cos((2 * Math.PI * frequencyOf(index)) / rate)
    let [before, now] = [0, 0]
    for (const sample of samples) [before, now] = [now, sample + turn * now - before]
    return now ** 2 + before ** 2 - turn * now * before
  })
  return powers.indexOf(Math.max(...powers))
}
