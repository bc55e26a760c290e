/*
 * Runs the desktop on a real Xvfb display with the clipboard forms made to fail, and checks that
 * grabbing a key and offering a text work without them, and that the failure shows only when the
 * clipboard is asked for.
 */
import fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startXServer } from '../../../../e2e/support/xServer'
import { openXDesktop } from '.'

vi.mock('./clipboardForms', () => ({ openClipboardForms: () => Promise.reject(new Error('no such extension')) }))

test.skipIf(!fs.existsSync('/usr/bin/Xvfb'))(
  'a display that tells nobody of copies still gives keys and takes texts',
  async () => {
    const { server, display } = await startXServer('800x600')
    onTestFinished(() => void server.kill())
    const desktop = await openXDesktop(display)
    onTestFinished(desktop.close)
    const letGo = await desktop.grabKey({ code: 'F9', ctrl: true, alt: false, shift: false, meta: false }, () => {})
    // A refused grab would answer with a string, 'taken' or 'unsupported'.
    expect(letGo).toBeTypeOf('function')
    await desktop.copy('kept')
    expect(await desktop.copied()).toEqual({ text: 'kept' })
    await expect(desktop.clipboard()).rejects.toThrow('no such extension')
  },
)
