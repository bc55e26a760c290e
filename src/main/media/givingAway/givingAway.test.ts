/*
 * Runs the picture requests through the router of a fake shell, with the clipboard and the save
 * dialog replaced by mocks. Files are really written, into a temporary folder that each test gets
 * anew and that is removed afterwards.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell } from '../../foundation/window/fakeShell.testing'
import { servePictureRequests } from '.'

let desktop: ReturnType<typeof createFakeShell>
let folder: string
beforeEach(() => {
  desktop = createFakeShell()
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-saved-'))
})
afterEach(() => {
  desktop.dispose()
  fs.rmSync(folder, { recursive: true, force: true })
})

test('a picture goes to the clipboard, or where the user says', async () => {
  const { router, shell } = desktop
  const writePng = vi.fn(async () => {})
  // The dialog answers a name other than the suggested one, which proves that the user's choice
  // decides where the file goes.
  const saveFile = vi.fn<typeof shell.dialogs.saveFile>(async () => path.join(folder, 'mine.png'))
  const paths = { downloads: folder }
  servePictureRequests({
    router,
    shell: { clipboard: { ...shell.clipboard, writePng }, dialogs: { ...shell.dialogs, saveFile }, paths },
  })
  const window = await shell.windows.open({ label: 'main', route: '/' })
  const ask = async (name: string, value: unknown) =>
    router.dispatch({ kind: 'window', window }, `media:${name}`, [value])
  // `latin1` keeps `\x89` as one byte; UTF-8 would make two of it and spoil the signature.
  const png = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')

  await ask('copy-png-to-clipboard', png)
  expect(writePng).toHaveBeenCalledExactlyOnceWith(png)
  await expect(ask('copy-png-to-clipboard', Buffer.from('GIF89a'))).rejects.toThrow('PNG')

  expect(await ask('save-picture', { name: '../../etc/a.png', data: png })).toBe(true)
  // Of `../../etc/a.png` only `a.png` is left, placed in the downloads folder.
  expect(saveFile.mock.calls[0]?.[0].defaultPath).toBe(path.join(folder, 'a.png'))
  expect(fs.readFileSync(path.join(folder, 'mine.png'))).toEqual(png)
  // Null stands for a dialog that was closed without a choice.
  saveFile.mockResolvedValue(null)
  expect(await ask('save-picture', { name: 'a.png', data: png })).toBe(false)
})
