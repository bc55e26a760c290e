/*
 * Opens a display and gathers what can be done there with other programs: keys, pasting, the
 * clipboard, screens, the pointer and small windows. It all runs over the one connection made
 * first, so close ends it for all of them at once. The paster is made at the start and its failure
 * fails the opening, while the richer clipboard waits for its first use.
 */
import type { XInerama } from 'x11'
import type { Rectangle, ScreenPlace } from '../../types'
import { openClipboardForms } from './clipboardForms'
import { commonPart } from './commonPart'
import { grabKey } from './globalKeys'
import { createPaster } from './paste'
import { ask, connectXServer } from './server'
import { hideWindow, openHidden, showWindow } from './smallWindow'

export type XDesktop = Awaited<ReturnType<typeof openXDesktop>>

/** What a display of this kind lets one program do with the others. */
export async function openXDesktop(display: string) {
  const server = await connectXServer(display)
  // The bare Selection is kept back from the result, where the name clipboard belongs to the forms
  // built on it. Both must use this one, as it remembers what the app offers.
  const { clipboard: selection, ...paster } = await createPaster(server)
  let forms: ReturnType<typeof openClipboardForms> | undefined
  const { x, root, screen } = server

  async function screens(): Promise<readonly Rectangle[]> {
    const whole = [{ x: 0, y: 0, ...screen }]
    try {
      const inerama = await ask<XInerama>((done) => x.require('xinerama', done))
      const found = await ask<readonly Rectangle[]>((done) => inerama.QueryScreens(done))
      return found.length ? found : whole
    } catch {
      return whole // it knows of one only
    }
  }

  return {
    isOpen: server.isOpen,
    grabKey: (...wanted: Parameters<typeof grabKey> extends [unknown, ...infer Rest] ? Rest : never) =>
      grabKey(server, ...wanted),
    ...paster,
    /** Opened with the first use: not every display can do that. */
    clipboard() {
      // The promise is kept, not its result: calls at the same time share one opening, and a
      // failed one rejects again without a new try.
      forms ??= openClipboardForms(server, selection)
      return forms
    },
    boundsOf: server.boundsOf,
    /** Without what panels and docks take. */
    async screens(): Promise<readonly ScreenPlace[]> {
      const [desktop = 0] = await server.readNumbers(root, '_NET_CURRENT_DESKTOP')
      const areas = await server.readNumbers(root, '_NET_WORKAREA')
      // The property holds four numbers for each desktop: for desktop 2 the slice is 8 to 12.
      // Where nobody sets it, the list is empty and the defaults give the whole display.
      const [left = 0, top = 0, width = screen.width, height = screen.height] = areas.slice(
        desktop * 4,
        desktop * 4 + 4,
      )
      const free = { x: left, y: top, width, height }
      // This calls the function above, not the method itself. A screen that shares nothing with
      // the free area counts as wholly free.
      return (await screens()).map((bounds) => ({ bounds, workArea: commonPart(bounds, free) ?? bounds }))
    },
    async pointer() {
      const { rootX, rootY } = await ask<{ rootX: number; rootY: number }>((done) => x.QueryPointer(root, done))
      return { x: rootX, y: rootY }
    },
    openHidden: <T>(programId: () => number | undefined, open: () => Promise<T>) => openHidden(server, programId, open),
    showWindow: (window: number, bounds: Rectangle) => showWindow(server, window, bounds),
    hideWindow: (window: number) => hideWindow(server, window),
    moveWindow: (window: number, place: { readonly x: number; readonly y: number }) =>
      x.ConfigureWindow(window, { x: place.x, y: place.y }),
    close: server.close,
  }
}
