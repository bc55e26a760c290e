/*
 * Runs `sniffMediaMime` over a table of small hand-built samples and compares the type it finds,
 * or null. Most rows give bytes alone; a fourth value is a declared type, which changes the result
 * only for old QuickTime.
 */
import { expect, test } from 'vitest'
import { sniffMediaMime } from './sniffMediaMime'

const latin = (text: string) => Buffer.from(text, 'latin1')
/**
 * `size` is only the claimed length and needn't fit the data. With two brands the box takes 20
 * bytes and eight zeros follow, so 20 passes, while 18 fails as no multiple of four.
 */
const box = (size: number, ...brands: string[]) => {
  const [major = '', ...others] = brands
  const data = latin(`\0\0\0\0ftyp${major}\0\0\0\0${others.join('')}${'\0'.repeat(8)}`)
  data.writeUInt32BE(size)
  return data
}
const wav = (...chunks: [name: string, length: number][]) => {
  const body = chunks.map(([name, length]) => {
    const head = latin(`${name}\0\0\0\0`)
    head.writeUInt32LE(length, 4)
    // An odd chunk gets a padding byte that its length leaves out: `LIST` with 3 takes 8 + 3 + 1
    // bytes, so `fmt ` starts at 12 + 12 = 24.
    return Buffer.concat([head, Buffer.alloc(length + (length % 2))])
  })
  const data = Buffer.concat([latin('RIFF\0\0\0\0WAVE'), ...body])
  data.writeUInt32LE(data.length - 8, 4)
  return data
}

test.each<[string, Buffer, string | null, string?]>([
  ['nothing', Buffer.alloc(0), null],
  ['a text that claims to be a picture', latin('<svg/>'), null, 'image/png'],
  ['PNG', latin('\x89PNG\r\n\x1a\n'), 'image/png'],
  ['PNG cut off', latin('\x89PNG\r\n'), null],
  ['WebP', latin('RIFF....WEBP'), 'image/webp'],
  ['WAV behind an odd chunk', wav(['LIST', 3], ['fmt ', 16]), 'audio/wav'],
  ['WAV with a short format', wav(['fmt ', 14]), null],
  ['WAV without a format', wav(['data', 20]), null],
  ['MP3 with a tag', latin('ID3\x04'), 'audio/mpeg'],
  ['MP3 without one', latin('\xff\xfb\x90\x00'), 'audio/mpeg'],
  ['MP4', box(20, 'isom', 'avc1'), 'video/mp4'],
  ['MP4 sound', box(20, 'mp42', 'M4A '), 'audio/mp4'],
  ['QuickTime that is compatible with MP4', box(20, 'isom', 'qt  '), 'video/quicktime'],
  ['a box of an odd size', box(18, 'isom', 'avc1'), null],
  ['HEIC', box(20, 'heic', 'mif1'), null],
  ['old QuickTime', latin('\0\0\0\x08moov'), null],
  ['old QuickTime that says so', latin('\0\0\0\x08moov'), 'video/quicktime', 'video/quicktime'],
  ['WebM', latin('\x1a\x45\xdf\xa3'), 'video/webm'],
  ['binary glTF', latin('glTF\x02'), 'model/gltf-binary'],
])('%s', (_name, data, type, declared) => {
  expect(sniffMediaMime(data, declared)).toBe(type)
})
