import { expect, test } from 'vitest'
import { type ImageCodec, loadImageCodec } from './codec'
import { collectAnthropicImages, collectImageRefs, collectResponsesImages, lastResponsesUserText } from './findImages'
import { normalizeAtTier, TERMINAL_TIER } from './normalize'
import { createImageNormalizationTransform } from './requestTransform'
import { imageDimensions } from './sizes'

/**
 * Blanks are dropped before decoding, so the byte strings below can be grouped by header field.
 */
const hex = (text: string) => Buffer.from(text.replace(/\s/g, ''), 'hex')
/**
 * The chunk name lands at offset 12, its zeroed length at 16 and the data at 20, where
 * webpDimensions looks for them. The 20 zero bytes at the end lift even the shortest data over the
 * 30 bytes it asks for.
 */
const webp = (chunk: string, data: string) =>
  Buffer.concat([Buffer.from('RIFF....WEBP'), Buffer.from(chunk), hex('00000000'), hex(data), Buffer.alloc(20)])

// The first JPEG hides an ffc0 in the payload of its table, which must be skipped by length and
// not be taken for a frame; the lone ff after it is a fill byte. The frame ffc2 then gives the
// height 0x102 before the width 0x304. In the lossy WebP, 0241 reads as 0x4102, and masking off
// the two upper bits leaves 0x102.
test.each<[string, Buffer, object | undefined]>([
  [
    'progressive JPEG behind a table',
    hex('ffd8 ffc4 0004 ffc0 ff ffc2 0011 08 0102 0304 03'),
    { width: 0x304, height: 0x102 },
  ],
  ['JPEG whose scan comes first', hex('ffd8 ffda 0002 ffc0 0011 08 0102 0304'), undefined],
  ['JPEG with a broken length', hex('ffd8 ffe0 0001 ffc0 0011 08 0102 0304'), undefined],
  ['JPEG cut off in its frame', hex('ffd8 ffc0 0011 08 01'), undefined],
  ['extended WebP', webp('VP8X', '00000000 020100 030000'), { width: 0x103, height: 4 }],
  ['lossy WebP', webp('VP8 ', '000000 9d012a 0241 0300'), { width: 0x102, height: 3 }],
  ['lossy WebP without start code', webp('VP8 ', '000000 9d012b 0241 0300'), undefined],
  ['lossless WebP', webp('VP8L', '2f 0140 0000'), { width: 2, height: 2 }],
  ['PNG', hex('89504e470d0a1a0a 0000000d 49484452 00000102 00000003'), { width: 0x102, height: 3 }],
  ['GIF', Buffer.concat([Buffer.from('GIF89a'), hex('0201 0300')]), { width: 0x102, height: 3 }],
  ['something else', Buffer.from('<svg width="1">'), undefined],
])('size of a %s', (_name, data, size) => {
  expect(imageDimensions(data)).toEqual(size)
})

const block = (data: string, media_type = 'image/png') => ({
  type: 'image',
  source: { type: 'base64', media_type, data },
})
const result = (...content: unknown[]) => ({ type: 'tool_result', content })

test('images are found in results within results', () => {
  const remote = { type: 'image', source: { type: 'url', url: 'http://a' } }
  const messages = [{ content: 'text' }, { content: [remote, result(result(block('AA', 'IMAGE/PNG')))] }]
  // The reference has its media type in lower case, while the address in the next check keeps the
  // spelling of the request.
  expect(collectImageRefs(messages)).toMatchObject([{ mediaType: '' }, { data: 'AA', mediaType: 'image/png' }])
  expect(collectAnthropicImages(messages).map((ref) => ref.imageUrl)).toEqual(['http://a', 'data:IMAGE/PNG;base64,AA'])
})

test('Responses: images in contents and outputs, and what the user asked', () => {
  const say = (...texts: string[]) => ({
    type: 'message',
    role: 'user',
    content: texts.map((text) => ({ type: 'input_text', text })),
  })
  const input = [
    say('a', ' b '),
    { type: 'message', role: 'user', content: [{ type: 'input_image', image_url: 'x' }] },
    {
      type: 'function_call_output',
      output: [{ type: 'input_image', image_url: { url: 'y' } }, { type: 'input_image' }],
    },
  ]
  // An image part without an address is still listed, so that it can be replaced like the others.
  expect(collectResponsesImages(input).map((ref) => ref.imageUrl)).toEqual(['x', 'y', undefined])
  // The last user message holds just an image, so the search goes back to the one before it. The
  // blank at the very end is trimmed, the one inside the joined text stays.
  expect(lastResponsesUserText(input)).toBe('a\n b')
  expect(lastResponsesUserText([])).toBe('')
})

/**
 * Hands out one size for each call of encode, that is, one for each tier tried. Once the sizes run
 * out it returns undefined, like a codec that can't read the image.
 */
const codecGiving = (...sizes: (number | undefined)[]): ImageCodec => ({
  async encode() {
    const size = sizes.shift()
    return size === undefined ? undefined : { data: Buffer.alloc(size), mediaType: 'image/jpeg' }
  },
})

// 9e6 bytes are more than any tier's hardCap, the first being 3500 * 1024 = 3584000. So 9e6 fails
// tier 0 and the 1000 bytes after it pass at tier 1; three times 9e6 ends at the terminal tier,
// which takes its result whatever the size.
test.each<[string, ImageCodec | undefined, string, number | undefined]>([
  ['no codec, known type', undefined, 'image/png', 0],
  ['no codec, other type', undefined, 'image/tiff', undefined],
  ['fits at the second tier', codecGiving(9e6, 1000), 'image/png', 1],
  ['never fits: the last is taken all the same', codecGiving(9e6, 9e6, 9e6), 'image/png', TERMINAL_TIER],
  ['no image at all', codecGiving(), 'image/png', undefined],
])('tiers: %s', async (_name, codec, mediaType, tier) => {
  expect((await normalizeAtTier(Buffer.from('a'), mediaType, 0, codec))?.tier).toBe(tier)
})

/**
 * Both are bare headers of 24 bytes, the least that imageDimensions needs for a PNG. The second is
 * 0x3000 = 12288 wide, over the 8000 allowed for an edge.
 */
const smallPng = hex('89504e470d0a1a0a 0000000d 49484452 00000002 00000003').toString('base64')
const widePng = hex('89504e470d0a1a0a 0000000d 49484452 00003000 00000003').toString('base64')

test('requests: only what would be refused changes, once for each image, its cache mark kept', async () => {
  let encoded = 0
  const codec: ImageCodec = {
    async encode() {
      encoded += 1
      return { data: Buffer.from('small'), mediaType: 'image/jpeg' }
    },
  }
  const transform = createImageNormalizationTransform(async () => codec)
  const wide = { ...block(widePng), cache_control: { type: 'ephemeral' } }
  const small = { ...block(Buffer.from('small').toString('base64'), 'image/jpeg'), cache_control: wide.cache_control }
  const body = { model: 'm', messages: [{ role: 'user', content: [block(smallPng), result(wide)] }] }
  // A deep copy from before the calls, to show at the end that the transform left its input alone.
  const before = structuredClone(body)
  const expected = { model: 'm', messages: [{ role: 'user', content: [block(smallPng), result(small)] }] }
  expect(await transform(body)).toEqual(expected)
  // The second call must find the result under the hash of the image, which is why the count below
  // stays at 1.
  expect(await transform(body)).toEqual(expected)
  expect(encoded).toBe(1)
  expect(body).toEqual(before)
  const fit = { messages: [{ role: 'user', content: [block(smallPng)] }] }
  // Identity, not equality: a body that needs no change comes back as the same object.
  expect(await transform(fit)).toBe(fit)
  // A type that lies makes the service refuse the whole request.
  const lying = { messages: [{ role: 'user', content: [block(smallPng, 'image/jpeg')] }] }
  expect(await transform(lying)).not.toEqual(lying)
})

test('a long conversation keeps its newest images, in each API, and its beginning stays the same for a while', async () => {
  // Each small enough by itself, all of them together more than a service takes.
  const data = Buffer.concat([Buffer.from(smallPng, 'base64'), Buffer.alloc(375 * 1024)]).toString('base64')
  const transform = createImageNormalizationTransform(async () => undefined)
  const url = `data:image/png;base64,${data}`
  const pictures = {
    messages: block(data),
    chat: { type: 'image_url', image_url: { url } },
    input: { type: 'input_image', image_url: url },
  }
  const omitted = async (kind: keyof typeof pictures, count: number) => {
    const api = kind === 'input' ? kind : 'messages'
    // Each image needs an object of its own, because replacements are looked up by the identity of
    // the part; a shared one would be replaced everywhere at once.
    const content = Array.from({ length: count }, () => ({ ...pictures[kind] }))
    const message = { type: 'message', role: 'user', content }
    const body = await transform({ [api]: [message] })
    const messages = (body?.[api] ?? []) as { content: { type: string }[] }[]
    const places = (messages[0]?.content ?? []).flatMap(({ type }, index) => (/text/.test(type) ? [index] : []))
    // The texts must fill the places 0, 1, 2 and so on without a gap: the oldest images go first.
    expect(places).toEqual(places.map((_, index) => index))
    return places.length
  }
  // Of 60 images 11 are too many, which is rounded up to a step of 20.
  expect([await omitted('messages', 60), await omitted('chat', 60), await omitted('input', 60)]).toEqual([20, 20, 20])
  // With 65 images 16 are too many, still 20 after rounding, so the start of the conversation
  // doesn't change. With 80 it is 31, and the next step of 40 is reached.
  expect([await omitted('input', 65), await omitted('input', 80)]).toEqual([20, 40])
})

const library = await loadImageCodec()

test.skipIf(!library)('the image library shrinks a real picture, and fails on bytes that are none', async () => {
  // The codec gets a type outside the allowed set here; that set is consulted just when there is
  // no codec.
  const picture = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="3000" height="1500"/>')
  const image = await normalizeAtTier(picture, 'image/svg+xml', 0, library)
  // The first tier allows an edge of 2000, so 3000 by 1500 shrinks by a third on both sides.
  expect(image && imageDimensions(image.data)).toEqual({ width: 2000, height: 1000 })
  expect(await normalizeAtTier(Buffer.from('none'), 'image/png', 0, library)).toBeUndefined()
})
