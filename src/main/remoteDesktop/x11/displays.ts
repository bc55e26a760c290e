/*
 * Finds the monitors of an X display through RandR and switches one of them to another size.
 * Reading the sizes and setting one both start from a fresh list, so nothing is kept between calls
 * and a change by another program is seen. A switch goes in three steps: the whole display grows
 * to hold the old and the new picture, the monitor changes, and the whole shrinks to what is left.
 */
import { createHash } from 'node:crypto'
import type { DisplayMode } from '@marnu/maker-shared/remoteDesktop/requests'
import type { XCrtc, XOutput, XRandr, XScreenResources } from 'x11'
import { ask, type XServer } from '../../../shell/desktop/x11/server'
import type { Rectangle } from '../../../shell/types'

/**
 * What one round of questions has told. The numbers of modes are looked up in these resources, so
 * the three answers stay together.
 */
interface Screen {
  readonly id: string
  readonly bounds: Rectangle
  readonly output: XOutput
  readonly crtc: XCrtc
  readonly resources: XScreenResources
}

/**
 * Millimetres at 96 dots to the inch: a width of 1920 pixels is told as 508 mm.
 */
const MM_OF_PIXEL = 25.4 / 96
const MAX_MODES = 256

/** The screens of a display, and their sizes. */
export async function openDisplays({ x, root }: XServer) {
  const randr = await ask<XRandr>((done) => x.require('randr', done))

  async function list(): Promise<readonly Screen[]> {
    const resources = await ask<XScreenResources>((done) => randr.GetScreenResourcesCurrent(root, done))
    const time = resources.config_timestamp
    const screens: Screen[] = []
    for (const id of resources.outputs) {
      const output = await ask<XOutput>((done) => randr.GetOutputInfo(id, time, done))
      // Nothing is shown there.
      if (!output.crtc) continue
      const crtc = await ask<XCrtc>((done) => randr.GetCrtcInfo(output.crtc, time, done))
      const { x: left, y: top, width, height } = crtc
      // Those that show the same are one.
      if (screens.some(({ output: { crtc: other } }) => other === output.crtc)) continue
      if (width && height) {
        screens.push({ id: output.name, bounds: { x: left, y: top, width, height }, output, crtc, resources })
      }
    }
    return screens
  }

  async function find(id: string): Promise<Screen> {
    const found = (await list()).find((screen) => screen.id === id)
    if (!found) throw new Error('DESKTOP_DISPLAY_MISSING')
    return found
  }

  /** The whole has to hold the screen before and after. */
  async function change({ output, crtc, resources }: Screen, mode: number): Promise<void> {
    const wanted = resources.modeinfos.find(({ id }) => id === mode)
    if (!wanted || !output.modes.includes(mode)) throw new Error('DESKTOP_DISPLAY_MODE_MISSING')
    const others = (await list()).filter((screen) => screen.output.crtc !== output.crtc)
    // Without a screen the edges would be -Infinity; both calls below pass at least the one that
    // changes.
    const edge = (screens: readonly Rectangle[]) => ({
      width: Math.max(...screens.map(({ x: left, width }) => left + width)),
      height: Math.max(...screens.map(({ y: top, height }) => top + height)),
    })
    const taken = others.map(({ bounds }) => bounds)
    const next = { x: crtc.x, y: crtc.y, ...turned(crtc.rotation, wanted) }
    const resize = ({ width, height }: { width: number; height: number }) =>
      randr.SetScreenSize(root, width, height, Math.round(width * MM_OF_PIXEL), Math.round(height * MM_OF_PIXEL))
    // From 800x600 to 640x480 in the corner this is still 800x600. X refuses a whole that cuts off
    // a running CRTC, and a CRTC that reaches beyond the whole.
    resize(edge([...taken, crtc, next]))
    const { x: left, y: top, rotation, output: outputs } = crtc
    // All outputs of the CRTC are passed on, so that those that show the same go on doing so.
    const { status } = await ask<{ status: number }>((done) =>
      randr.SetCrtcConfig(output.crtc, 0, resources.config_timestamp, left, top, mode, rotation, outputs, done),
    )
    // After a refusal the old picture still counts, so the whole goes back to its edge before the
    // error is thrown.
    resize(edge([...taken, status === 0 ? next : crtc]))
    if (status !== 0) throw new Error('DESKTOP_DISPLAY_MODE_MISSING')
  }

  return {
    list,
    async modes(id: string): Promise<readonly (DisplayMode & { readonly mode: number })[]> {
      const { output, crtc, resources } = await find(id)
      const sizes = new Map<string, DisplayMode & { readonly mode: number }>()
      for (const mode of output.modes.slice(0, MAX_MODES)) {
        const info = resources.modeinfos.find((one) => one.id === mode)
        if (!info) continue
        const { width, height } = turned(crtc.rotation, info)
        const current = mode === crtc.mode
        const key = `${width}x${height}`
        // Of those that differ in their rate only, the one that is in use, else the first: it is the best.
        if (!current && sizes.has(key)) continue
        // If 800x600 comes first at 60 Hz and later at 75 Hz, which is in use, the second replaces
        // the first under the same key. The id stays the same, as it is made of the name and the
        // size alone.
        sizes.set(key, { id: modeId(id, key), width, height, current, mode })
      }
      return [...sizes.values()]
    },
    async setMode(id: string, mode: number): Promise<void> {
      const screen = await find(id)
      if (screen.crtc.mode !== mode) await change(screen, mode)
    },
  }
}

/** The same at each start. */
const modeId = (output: string, size: string): string =>
  String(createHash('sha256').update(`${output}:${size}`).digest().readUInt32BE())

/** On its side a screen is as high as it was wide. */
const turned = (rotation: number, { width, height }: { readonly width: number; readonly height: number }) =>
  rotation & 0b1010 ? { width: height, height: width } : { width, height }
