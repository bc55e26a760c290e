/*
 * Tests the codec with the real worker, built into a temporary folder, and real helper processes.
 * The wrapper around startHelper notes each process, so the test can count them, end one in the
 * middle and see that the codec goes on with a new one.
 */
import fs from 'node:fs'
import { imageDimensions } from '@marnu/model-bridges/images/sizes'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startHelper } from '../../shell/helpers'
import { buildWorkers } from '../localDb/testing/workers'
import { createPictureCodec } from './pictureCodec'

let workersDir: string
beforeAll(async () => {
  workersDir = await buildWorkers('src/workers/pictures.ts')
})
afterAll(() => fs.rmSync(workersDir, { recursive: true, force: true }))

const spec = { maxEdge: 100, qualities: [80], hardCap: 1_000_000 }
const picture = (width: number) =>
  Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="200"><rect width="9" height="9"/></svg>`,
  )

test('pictures become smaller in a process of their own, which may end at any time', async () => {
  const started: ReturnType<typeof startHelper>[] = []
  const log = { warn: vi.fn() }
  const loadCodec = createPictureCodec({
    log,
    startHelper(script, options) {
      const helper = startHelper(workersDir, script, options)
      started.push(helper)
      return helper
    },
  })
  const codec = (await loadCodec()) ?? expect.unreachable('the image library is installed')
  // Asked at once, but the queue in the codec sends them one after another. Data that is no
  // picture yields undefined and leaves the process running, as the single start below shows.
  const [first, second, none] = await Promise.all([
    codec.encode(picture(400), spec),
    codec.encode(picture(200), spec),
    codec.encode(Buffer.from('no picture'), spec),
  ])
  // The longer edge shrinks to 100 and the other follows: 400 x 200 becomes 100 x 50.
  expect([first, second].map((image) => image && imageDimensions(image.data))).toEqual([
    { width: 100, height: 50 },
    { width: 100, height: 100 },
  ])
  expect(none).toBeUndefined()
  // The drawing holds only a square of 9 in the upper left corner; the rest is transparent.
  const bounds = { x: 0, y: 0, width: 9, height: 9, sourceWidth: 400, sourceHeight: 200 }
  expect(await codec.findVisibleBounds(picture(400))).toEqual(bounds)
  expect(await codec.findVisibleBounds(Buffer.from('no picture'))).toBeUndefined()
  const icon = (await codec.makeSquareIcon(picture(400))) ?? expect.unreachable()
  expect(Buffer.from(icon).subarray(1, 4).toString()).toBe('PNG')
  expect(imageDimensions(Buffer.from(icon))).toEqual({ width: 256, height: 256 })
  expect(await codec.makeSquareIcon(Buffer.from('no picture'))).toBeUndefined()
  expect(started).toHaveLength(1)

  started[0]?.kill()
  // The codec hasn't yet heard of the exit, so this request still goes to the dying process and
  // fails. That clears the helper, and the next request starts a second one.
  expect(await codec.encode(picture(400), spec)).toBeUndefined()
  expect(await codec.encode(picture(400), spec)).toBeDefined()
  expect(started).toHaveLength(2)
  for (const helper of started) helper.kill()
})
