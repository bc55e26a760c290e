/*
 * Turns what the X clipboard holds, raw data under numbered formats, into one object with text,
 * html, rtf and png, and such an object back into formats to offer. It works on the same Selection
 * as pasting, so both share its copies and its offer. Beside it a counter, fed by the XFixes
 * extension, goes up when the clipboard gets a new owner, and the version string made of it tells
 * a caller whether a new read is worth it.
 */
import { randomUUID } from 'node:crypto'
import type { ClipboardContent } from '@marnu/maker-shared/remoteDesktop/clipboard'
import type { XFixes } from 'x11'
import type { SharedClipboard } from '../../types'
import { type Contents, SECRET_HINT, type Selection, textContents } from './selections'
import { ask, type XServer } from './server'

/** The forms of a copied thing, by what programs call them. */
const NAMES = {
  text: ['UTF8_STRING', 'text/plain;charset=utf-8', 'STRING'],
  html: ['text/html'],
  rtf: ['text/rtf', 'application/rtf', 'text/richtext'],
  png: ['image/png'],
} as const

/** The clipboard with all that other computers can take of it. */
export async function openClipboardForms(server: XServer, clipboard: Selection): Promise<SharedClipboard> {
  const { x, own, atom } = server
  const fixes = await ask<XFixes>((done) => x.require('fixes', done))
  const selection = await atom('CLIPBOARD')
  // The count starts at 0 with each opening; the random part keeps a version of one run from
  // passing for the same number of another.
  const since = randomUUID().slice(0, 8)
  let count = 0
  server.on(({ name, selection: changed, target }) => {
    // Without a target it is no answer to a question, but the news of somebody who has copied something.
    if (name === 'SelectionNotify' && changed === selection && !target) count++
  })
  fixes.SelectSelectionInput(own, selection, fixes.SelectionEventMask.SetSelectionOwner)

  const version = async () => {
    // What has happened until now is told before the answer to this.
    await ask<number>((done) => x.GetSelectionOwner(selection, done))
    return `${since}-${count}`
  }

  return {
    version,
    async read() {
      // Null, from an owner that doesn't answer, reads like an empty clipboard.
      const contents = (await clipboard.copy()) ?? new Map<number, never>()
      clipboard.forget()
      if (contents.has(await atom(SECRET_HINT))) return {}
      const find = async (form: keyof typeof NAMES): Promise<Buffer | undefined> => {
        for (const name of NAMES[form]) {
          // The first name with data wins: an empty UTF8_STRING gives text/plain its turn.
          const found = contents.get(await atom(name))
          if (found?.data.length) return found.data
        }
        return undefined
      }
      const [text, html, rtf, png] = await Promise.all([find('text'), find('html'), find('rtf'), find('png')])
      // With latin1 each byte of the rtf becomes one character, which write turns back into the
      // same byte.
      return {
        ...(text && { text: text.toString() }),
        ...(html && { html: html.toString() }),
        ...(rtf && { rtf: rtf.toString('latin1') }),
        ...(png && { png: png.toString('base64') }),
      }
    },
    async write({ text, html, rtf, url, png }: ClipboardContent) {
      const contents = new Map<number, { type: number; format: 8; data: Buffer }>()
      const add = async (names: readonly string[], data: Buffer) => {
        for (const type of await Promise.all(names.map(atom))) contents.set(type, { type, format: 8, data })
      }
      // A url alone is offered as plain text as well as a text/uri-list; an empty text still
      // counts as given.
      const plain = text ?? url
      const words: Contents = plain === undefined ? new Map() : await textContents(server, plain)
      if (html) await add(NAMES.html, Buffer.from(html))
      if (rtf) await add(NAMES.rtf, Buffer.from(rtf, 'latin1'))
      if (url) await add(['text/uri-list'], Buffer.from(`${url}\r\n`))
      if (png) await add(NAMES.png, Buffer.from(png, 'base64'))
      await clipboard.offer(new Map([...words, ...contents]))
      // The app's own offer is counted too, so the caller gets a version from after its write.
      return version()
    },
  }
}
