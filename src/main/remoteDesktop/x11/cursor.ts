import { MAX_CURSOR_CHARS, MAX_CURSOR_SIDE, type RemoteDesktopCursor } from '@marnu/maker-shared/remoteDesktop/cursor'
import type { XCursor, XFixes } from 'x11'
import { ask, type XServer } from '../../../shell/desktop/x11/server'
import type { Rectangle } from '../../../shell/types'

/** The pointer, which pictures of the display don't show. */
export async function openCursor({ x }: XServer) {
  const fixes = await ask<XFixes>((done) => x.require('fixes', done))
  let drawn: { readonly serial: number; readonly png: string } | undefined
  let told = ''

  async function draw({ cursorSerial: serial, width, height, cursorImage }: XCursor): Promise<string> {
    if (drawn?.serial === serial) return drawn.png
    const { default: sharp } = await import('sharp')
    const points = Buffer.from(cursorImage)
    for (let at = 0; at < points.length; at += 4) {
      const cover = points[at + 3] ?? 0
      const plain = (place: number) => (cover ? Math.min(255, Math.round(((points[place] ?? 0) * 255) / cover)) : 0)
      // Blue comes first there.
      const [blue, green, red] = [plain(at), plain(at + 1), plain(at + 2)]
      points.set([red, green, blue], at)
    }
    const picture = sharp(points, { raw: { width, height, channels: 4 } })
    const png = (await picture.png().toBuffer()).toString('base64')
    drawn = { serial, png }
    return png
  }

  return {
    /** Undefined while it is as it was. Who looks `anew` hears of it in any case. */
    async next(screen: Rectangle, anew: boolean): Promise<RemoteDesktopCursor | undefined> {
      const cursor = await ask<XCursor>((done) => fixes.GetCursorImage(done))
      const { width, height, xhot: hotX, yhot: hotY, cursorSerial } = cursor
      const place = JSON.stringify([screen, cursor.x, cursor.y, cursorSerial])
      if (place === told && !anew) return undefined
      told = place
      if (!width || !height || Math.max(width, height) > MAX_CURSOR_SIDE || hotX > width || hotY > height)
        return undefined
      const png = await draw(cursor)
      if (png.length > MAX_CURSOR_CHARS) return undefined
      const part = (at: number, length: number) => at / Math.max(1, length - 1)
      const [across, down] = [part(cursor.x - screen.x, screen.width), part(cursor.y - screen.y, screen.height)]
      const visible = across >= 0 && across <= 1 && down >= 0 && down <= 1
      return { visible, x: visible ? across : 0, y: visible ? down : 0, width, height, hotX, hotY, png }
    },
  }
}
