import type { XDamage } from 'x11'
import { commonPart } from '../../../shell/desktop/x11/commonPart'
import { ask, type XServer } from '../../../shell/desktop/x11/server'
import type { Rectangle } from '../../../shell/types'
import type { ScreenPart } from './types'

/** What one picture shows at most; the rest follows in the next one. */
const MAX_PIXELS = 2_100_000
/** As text within a message it grows by a third. */
const MAX_JPEG_BYTES = 700_000
/** So small, it is mostly text that somebody writes, and travels with all its colours. */
const SHARP_PIXELS = 400_000
const ALL_PLANES = 0xffffffff
/** A pointer that the display draws itself goes away while its place is read, which counts as a change there. */
const POINTER_PIXELS = 10_000

/**
 * What is seen on a display. Only what has changed is read again. The news of changes have a connection of their own: some
 * displays write them into the middle of a picture.
 */
export async function openPictures(server: XServer, news: XServer, onChange: () => void) {
  const { x, root } = server
  const damage = await ask<XDamage>((done) => news.x.require('damage', done))
  const watch = news.x.AllocID()
  damage.Create(watch, root, damage.ReportLevel.BoundingBox)
  let changed: Rectangle | undefined
  let state = 0
  let shown = ''
  let small: { readonly place: string; readonly points: Buffer } | undefined
  const note = (area: Rectangle) => {
    changed = changed ? around(changed, area) : area
  }
  news.on(({ name, area }) => {
    if (name !== 'DamageNotify' || !area) return
    note({ x: area.x, y: area.y, width: area.w, height: area.h })
    onChange()
  })

  async function read({ x: left, y: top, width, height }: Rectangle): Promise<Buffer> {
    const { data } = await ask<{ data: Buffer }>((done) =>
      x.GetImage(2, root, left, top, width, height, ALL_PLANES, done),
    )
    const points = new Uint32Array(width * height)
    if (data.length < points.byteLength) throw new Error('DESKTOP_VIDEO_UNAVAILABLE')
    const bytes = Buffer.from(points.buffer)
    data.copy(bytes)
    // The display has blue first, pictures have red first.
    for (let at = 0; at < points.length; at++) {
      const point = points[at] ?? 0
      points[at] = (point & 0xff00) | ((point & 0xff) << 16) | ((point >>> 16) & 0xff)
    }
    return bytes
  }

  /** As much of it, from above, as goes into one picture. */
  async function picture(area: Rectangle): Promise<{ readonly part: Rectangle; readonly jpeg: Buffer } | undefined> {
    const { default: sharp } = await import('sharp')
    let height = Math.min(area.height, Math.max(1, Math.floor(MAX_PIXELS / area.width)))
    for (;;) {
      const part = { ...area, height }
      const raw = { width: area.width, height, channels: 4 } as const
      const points = await read(part)
      if (area.width * height <= POINTER_PIXELS) {
        const place = JSON.stringify(part)
        if (small?.place === place && small.points.equals(points)) return undefined
        small = { place, points }
      }
      const isSharp = area.width * height <= SHARP_PIXELS
      for (const quality of [isSharp ? 85 : 75, 45]) {
        const chromaSubsampling = isSharp ? '4:4:4' : '4:2:0'
        const jpeg = await sharp(points, { raw }).removeAlpha().jpeg({ quality, chromaSubsampling }).toBuffer()
        if (jpeg.length <= MAX_JPEG_BYTES || height === 1) return { part, jpeg }
      }
      height = Math.ceil(height / 2)
    }
  }

  return {
    /** What has changed on a screen since the last picture. All of it for somebody who has seen none. */
    async next(screen: Rectangle, anew: boolean): Promise<ScreenPart | undefined> {
      const place = JSON.stringify(screen)
      if (anew || place !== shown) note(screen)
      shown = place
      if (!changed) return undefined
      const area = commonPart(changed, screen)
      changed = undefined
      // From now on it tells of new changes, also of those that this picture shows already.
      damage.Subtract(watch, 0, 0)
      await ask<unknown>((done) => news.x.GetInputFocus(done))
      if (!area) return undefined
      const taken = await picture(area).catch((error) => {
        note(area)
        throw error
      })
      if (!taken) return undefined
      const { part, jpeg } = taken
      const { height } = part
      if (height < area.height) note({ ...area, y: area.y + height, height: area.height - height })
      state++
      const { width } = screen
      const own = { ...part, x: part.x - screen.x, y: part.y - screen.y }
      return { state, width, height: screen.height, part: own, jpeg }
    },
  }
}

function around(one: Rectangle, other: Rectangle): Rectangle {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)]
  const right = Math.max(one.x + one.width, other.x + other.width)
  const bottom = Math.max(one.y + one.height, other.y + other.height)
  return { x, y, width: right - x, height: bottom - y }
}
