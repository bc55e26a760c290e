/*
 * Tests the clipboard, the pickers and the opener apart from the router, each built on small fakes
 * of the shell. The fakes record what gets through to the system, so the tests can show that a
 * refused request had no effect, beside checking its error or result.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AppWindow, ShellDialogs, ShellOpener } from '../../../shell/types'
import type { Logger } from '../types'
import { createIssuedClipboard } from './clipboardText'
import { createOpenerRequests, isSafeExternalUrl, resolveBrowserFileTarget } from './opener'
import { createPickerRequests } from './pickers'

/**
 * Only what the tests need is there; the id comes back as senderId in the grant.
 */
const focused = { id: 7, isFocused: () => true } as AppWindow
const quiet: Logger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

test('only texts of the host reach the clipboard, from the focused window, while they live', async () => {
  // The clock is a plain variable, so a text can run out without waiting.
  let time = 0
  let content = ''
  const system = {
    writeText: async (text: string) => {
      content = text
    },
    readText: async () => content,
    writePng: async () => {},
  }
  const clipboard = createIssuedClipboard(system, () => time)
  clipboard.issueClipboardText('secret')
  await expect(clipboard.copyText(focused, { text: 'other' })).rejects.toThrow('[PERMISSION_DENIED]')
  await expect(clipboard.copyText({ isFocused: () => false } as AppWindow, { text: 'secret' })).rejects.toThrow(
    '[PERMISSION_DENIED]',
  )
  await expect(clipboard.copyText(focused, { text: '' })).rejects.toThrow('Invalid clipboard text')
  // The three refusals above, for an unknown text, an unfocused window and an empty text, wrote
  // nothing.
  expect(content).toBe('')
  await clipboard.copyText(focused, { text: 'secret' })
  expect(content).toBe('secret')

  // Plays a clipboard whose content differs from what was just written, which the reading back has
  // to notice.
  system.readText = async () => 'something else'
  await expect(clipboard.copyText(focused, { text: 'secret' })).rejects.toThrow('did not keep')
  // The text was issued at 0 and lives until 600,000 ms, so an hour is well past its end.
  time = 3_600_000
  await expect(clipboard.copyText(focused, { text: 'secret' })).rejects.toThrow('not issued')
})

test('a writable directory is granted only after a pick with a proper scope', async () => {
  const openDirectory = vi.fn(async () => '/picked')
  const granted = vi.fn()
  const pickers = createPickerRequests({ openDirectory } as unknown as ShellDialogs, granted)
  // An empty scope, one character more than the 128 allowed, and something that is no string.
  for (const writableGrantScope of ['', 'x'.repeat(129), 5]) {
    await expect(pickers.pickDirectory(focused, { writableGrantScope })).rejects.toThrow('grant scope')
  }
  // A bad scope is refused before the dialog opens, so the user never picks in vain.
  expect(openDirectory).not.toHaveBeenCalled()
  expect(await pickers.pickDirectory(focused, {})).toEqual({ success: true, path: '/picked' })
  // Without a scope the pick still succeeds, but grants no writing.
  expect(granted).not.toHaveBeenCalled()
  await pickers.pickDirectory(focused, { writableGrantScope: 'x'.repeat(128) })
  expect(granted).toHaveBeenCalledWith({ scopeId: 'x'.repeat(128), senderId: 7, directory: '/picked' })
})

test('only web addresses go to the browser', () => {
  expect(['https://a.b/', 'http://a'].every(isSafeExternalUrl)).toBe(true)
  // "/etc" fails already because it does not parse as an address; the others parse but have a
  // foreign protocol.
  expect(['file:///etc/passwd', 'javascript:alert(1)', 'ms-cmd:x', '/etc', 5].some(isSafeExternalUrl)).toBe(false)
})

// In the second row "attach" is dropped while "Body" stays, since field names are compared in
// lower case but passed on as written.
test.each([
  ['mailto:anna@a.example', 'mailto:anna@a.example'],
  ['mailto:a@b.c?subject=Hi%20you&attach=/etc/passwd&Body=x', 'mailto:a@b.c?subject=Hi%20you&Body=x'],
  ['file:///etc/passwd', undefined],
])('the link %s opens as %s', async (address, expected) => {
  const openExternal = vi.fn(async () => {})
  const requests = createOpenerRequests({ openExternal } as unknown as ShellOpener, () => true, quiet)
  expect(await requests.openExternal(address)).toEqual({ success: expected !== undefined })
  expect(openExternal.mock.calls).toEqual(expected ? [[expected]] : [])
})

test.skipIf(process.platform === 'win32')('a local page is known by its path or its own address', () => {
  // The path is decoded, whereas fileUrl keeps the address exactly as given, with its fragment.
  expect(resolveBrowserFileTarget('file://localhost/a%20b.html#top')).toEqual({
    filePath: '/a b.html',
    fileUrl: 'file://localhost/a%20b.html#top',
    hasUrlState: true,
  })
  expect(resolveBrowserFileTarget('/a b.html')).toMatchObject({ fileUrl: 'file:///a%20b.html', hasUrlState: false })
  // In turn: nothing, a relative path, a foreign host, a foreign protocol, and an encoded slash
  // that fileURLToPath rejects.
  for (const foreign of ['', 'a.html', 'file://server/a.html', 'https://localhost/a.html', 'file:///a%2Fb']) {
    expect(resolveBrowserFileTarget(foreign), foreign).toBeUndefined()
  }
})

test('a local page opens by its path, or by its address when that says more', async () => {
  const file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-page-')), 'a.html')
  fs.writeFileSync(file, '')
  const openPath = vi.fn(async () => '')
  // The browser call fails on purpose: a success can then only have come from openPath, and the
  // address with "?x=1" must end in an error.
  const opener = { openPath, openExternal: () => Promise.reject(new Error('no browser')) } as unknown as ShellOpener
  const requests = createOpenerRequests(opener, (target) => !target.includes('secret'), quiet)
  expect(await requests.openFileInBrowser(file)).toEqual({ success: true })
  expect(openPath).toHaveBeenCalledWith(file)
  await expect(requests.openFileInBrowser(`file://${file}?x=1`)).rejects.toThrow('[BROWSER_FILE_OPEN_FAILED]')
  // This file does not exist, so its absence is reported before its kind is looked at.
  await expect(requests.openFileInBrowser(`${file}.sh`)).rejects.toThrow('[BROWSER_FILE_NOT_FOUND]')
  // The guard is asked before the disk, so the answer does not tell whether a refused file exists.
  await expect(requests.openFileInBrowser('/secret.html')).rejects.toThrow('[BROWSER_FILE_PATH_NOT_ALLOWED]')
  expect(await requests.openPath('a.html')).toEqual({ success: false, error: 'Path must be absolute' })
  expect(await requests.openPath('/secret')).toEqual({ success: false, error: '不允许访问该路径' })
  fs.rmSync(path.dirname(file), { recursive: true })
})
