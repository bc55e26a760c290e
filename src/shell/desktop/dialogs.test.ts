/*
 * Runs the dialogs from call to answer, with two kinds of counterpart. Without a browser, a shell
 * script named zenity is put into the test's folder, which is also the PATH, and its output and
 * exit code play the user. With a browser, userWho serves the real page over HTTP and lets
 * Playwright press its keys and buttons. The folder is new for each test and removed afterwards,
 * so scripts and files don't meet those of another test. The browser tests share one browser, but
 * each dialog gets its own server and page.
 */
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { AppWindow, MessageBox } from '../types'
import { createBuses } from './buses'
import { temporaryFolder, testDeps } from './desktop.testing'
import { createDialogs } from './dialogs'
import { createPrograms } from './programs'
import { createTroubles } from './troubles'
import type { DesktopDeps, DialogPage } from './types'

let root: string
beforeEach(async () => {
  root = await temporaryFolder()
})
afterEach(() => rm(root, { recursive: true }))

/**
 * Programs are looked up with the env of the deps, so a test decides through PATH which ones
 * exist.
 */
const dialogsWith = (deps: DesktopDeps) => createDialogs(deps, createPrograms(deps.env), createBuses(deps))
/**
 * The message has markup, quotes and a backslash, so finding the page by this exact name shows
 * that they arrive as text. Default 1 and cancel 2 differ, and neither is 0, so the resulting
 * index tells which way led to it.
 */
const box: MessageBox = {
  type: 'question',
  message: 'Delete <b>all</b> of "C:\\new"?',
  detail: 'It can not be undone.',
  buttons: ['Delete', 'Keep', 'Ask later'],
  defaultId: 1,
  cancelId: 2,
}

describe('a message box without a browser', () => {
  test.each([
    { name: 'the chosen button', script: 'echo Keep; exit 1', expected: 1 },
    { name: 'the cancel button when it is closed', script: 'exit 1', expected: 2 },
    { name: 'an error without a screen', script: 'echo "cannot open display: :9" >&2; exit 1', expected: null },
    {
      name: 'an error where Enter would take the wrong button',
      script: 'echo Delete; exit 1',
      defaultId: 1,
      expected: null,
    },
  ])('answers $name', async ({ script, defaultId, expected }) => {
    await writeFile(path.join(root, 'zenity'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    // The first three rows have no defaultId, and the spread then replaces the 1 of the box with
    // undefined. Only the last row asks with a default button.
    const answer = dialogsWith(testDeps({ root, env: { PATH: root, DISPLAY: ':9' } })).showMessageBox({
      ...box,
      defaultId,
    })
    // Null marks a rejection: the program gave no usable answer, so the error of the page that
    // couldn't be shown comes through.
    if (expected === null) await expect(answer).rejects.toThrow('no page is open')
    else expect(await answer).toBe(expected)
  })
})

test('the dialog of the system says what it is for, also when nobody has named it', async () => {
  // The script prints its own title argument. What it prints counts as the chosen path, so the
  // answer is the title that was passed.
  const script = 'for one in "$@"; do case "$one" in --title=*) echo "$one";; esac; done'
  await writeFile(path.join(root, 'zenity'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  const dialogs = dialogsWith(testDeps({ root, env: { PATH: root, DISPLAY: ':9' } }))
  expect(await dialogs.openDirectory({})).toBe('--title=Choose folder')
  expect(await dialogs.openDirectory({ title: 'Where to' })).toBe('--title=Where to')
})

test('the dialog of the system offers several files', async () => {
  // Two paths are printed only if --multiple was passed. openFile doesn't pass it, so it reads
  // nothing and answers null. The blank in "/a b" shows that paths are split at line ends, not at
  // blanks.
  await writeFile(path.join(root, 'zenity'), '#!/bin/sh\ncase "$*" in *--multiple*) printf "/a b\\n/c\\n";; esac\n', {
    mode: 0o755,
  })
  const dialogs = dialogsWith(testDeps({ root, env: { PATH: root, DISPLAY: ':9' } }))
  expect(await dialogs.openFiles({})).toEqual(['/a b', '/c'])
  expect(await dialogs.openFile({})).toBeNull()
})

test('file dialogs and the messages of the shell speak the language that was set last', async () => {
  const shown: string[] = []
  const showDialogPage = async ({ html }: DialogPage) => void shown.push(html)
  const dialogs = dialogsWith(testDeps({ root, showDialogPage }))
  // Made before the language changes, so the Japanese text at the end shows that it is looked up
  // for each message.
  const troubles = createTroubles(dialogs)
  await dialogs.openDirectory({})
  dialogs.setLocale('ja')
  await dialogs.openDirectory({})
  expect(shown.map((html) => html.includes('フォルダーを選択'))).toEqual([false, true])
  expect(troubles.dataGone('/data')).toContain('見つかりません：/data')
})

test('the question about a window that hangs goes by itself when the window answers', async () => {
  // This page ends only by the abort of its signal. Were the question not withdrawn, the promise
  // would stay open and the test would time out.
  const showDialogPage = ({ closed }: DialogPage) =>
    new Promise<void>((resolve) => closed.addEventListener('abort', () => resolve()))
  const listeners = new Map<string, () => void>()
  // Map.set returns the map, which is truthy, so "on" stores the listener and returns a function
  // that does nothing.
  const window = { on: (event: string, listener: () => void) => listeners.set(event, listener) && (() => {}) }
  const troubles = createTroubles(dialogsWith(testDeps({ root, showDialogPage })))
  const again = troubles.askAboutHungWindow(window as unknown as AppWindow)
  // The delay leaves time for the question to be asked and the listener to be registered before
  // the window answers.
  setTimeout(() => listeners.get('responsive')?.(), 20)
  expect(await again).toBe(false)
})

/**
 * With neither browser installed, the whole group below is skipped rather than failed.
 */
const executablePath = ['/usr/bin/chromium', '/usr/bin/google-chrome'].find(existsSync)

describe.skipIf(!executablePath)('with a page of our own', () => {
  let browser: Browser
  beforeAll(async () => {
    // Chromium refuses to start as root with its sandbox on, which is the usual case in
    // containers.
    browser = await chromium.launch({ executablePath, args: process.getuid?.() === 0 ? ['--no-sandbox'] : [] })
  })
  afterAll(() => browser.close())

  /** Serves the dialog as the shell does, lets the user act, and closes when the dialog wishes so. */
  function userWho(act: (page: Page) => Promise<void>): DesktopDeps {
    const showDialogPage = async (dialog: DialogPage) => {
      // A POST carries a message of the page as JSON to the host of the dialog, and the reply goes
      // back as JSON. Other requests get the page itself.
      const server = http.createServer(async (request, response) => {
        if (request.method !== 'POST') return response.setHeader('content-type', 'text/html').end(dialog.html)
        return response.end(JSON.stringify(await dialog.answer(await json(request))))
      })
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
      const page = await browser.newPage({ viewport: { width: dialog.width, height: dialog.height } })
      await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
      // Registered before the user acts, because an abort event isn't repeated for those who
      // listen later.
      const closed = new Promise((resolve) => dialog.closed.addEventListener('abort', resolve))
      await act(page)
      // A user who closes the page settles nothing, so the signal may never abort and waiting for
      // it would hang. Returning without an answer is what makes the dialog count as cancelled.
      if (!page.isClosed()) await closed
      await page.close()
      server.close()
    }
    return testDeps({ root, showDialogPage })
  }

  test.each([
    { name: 'Enter takes the default', act: (page: Page) => page.keyboard.press('Enter'), expected: 1 },
    { name: 'Escape cancels', act: (page: Page) => page.keyboard.press('Escape'), expected: 2 },
    { name: 'closing the window cancels', act: (page: Page) => page.close(), expected: 2 },
    { name: 'a click', act: (page: Page) => page.getByRole('button', { name: 'Delete' }).click(), expected: 0 },
  ])('message box: $name', async ({ act, expected }) => {
    const answer = dialogsWith(
      userWho(async (page) => {
        expect(await page.getByRole('alertdialog', { name: box.message }).count()).toBe(1)
        await act(page)
      }),
    ).showMessageBox(box)
    expect(await answer).toBe(expected)
  })

  test('what must be read is answered by no key before that, and a click leads on to its end', async () => {
    // Sixty lines make the text longer than the page. The default is "Ask later", so an Enter that
    // got through would give 2 instead of the expected 0.
    const long = { ...box, detail: 'A line.\n'.repeat(60), defaultId: 2, mustBeRead: true }
    const answer = dialogsWith(
      userWho(async (page) => {
        await page.keyboard.press('Enter')
        const yes = page.getByRole('button', { name: 'Delete' })
        await expect.poll(() => page.getByRole('button', { name: 'Ask later' }).isEnabled()).toBe(true)
        expect(await yes.isEnabled()).toBe(false)
        // Playwright would wait for a disabled button to become enabled; force clicks it
        // regardless. Each such click leads further through the text, until the end is reached and
        // the button can be used.
        while (!(await yes.isEnabled())) await yes.click({ force: true })
        await yes.click()
      }),
    ).showMessageBox(long)
    expect(await answer).toBe(0)
  })

  test('a file is found through its folders with the keyboard', async () => {
    await mkdir(path.join(root, 'pictures/<old>'), { recursive: true })
    for (const name of ['b.PNG', 'a.txt', '.hidden.png']) await writeFile(path.join(root, 'pictures', name), '')
    const deps = userWho(async (page) => {
      const entries = page.getByRole('listbox', { name: 'Content' })
      await entries.getByRole('option', { name: 'pictures' }).waitFor()
      await page.keyboard.press('p')
      await page.keyboard.press('Enter')
      await entries.getByRole('option', { name: 'b.PNG' }).waitFor()
      // "a.txt" fails the filter and ".hidden.png" is hidden, while "b.PNG" passes although the
      // filter says "png". The name "<old>" must show up as text, not as a tag.
      expect(await entries.getByRole('option').allTextContents()).toEqual(['<old>', 'b.PNG'])
      await entries.selectOption('b.PNG')
      await page.getByRole('button', { name: 'Open' }).click()
    })
    const filters = [{ name: 'Pictures', extensions: ['png'] }]
    expect(await dialogsWith(deps).openFile({ filters })).toBe(path.join(root, 'pictures/b.PNG'))
  })

  test('several files are chosen at once, and a folder among them stays behind', async () => {
    await mkdir(path.join(root, 'more'))
    for (const name of ['a.txt', 'b.txt', 'c.txt']) await writeFile(path.join(root, name), '')
    const deps = userWho(async (page) => {
      const entries = page.getByRole('listbox', { name: 'Content' })
      await entries.getByRole('option', { name: 'c.txt' }).waitFor()
      // The folder "more" is selected along with two files, but must be missing from the result.
      await entries.selectOption(['more', 'a.txt', 'c.txt'])
      await page.getByRole('button', { name: 'Open' }).click()
    })
    const files = await dialogsWith(deps).openFiles({ defaultPath: root })
    expect(files).toEqual([path.join(root, 'a.txt'), path.join(root, 'c.txt')])
  })

  test.each([
    { when: 'before the first folder is read', isRead: false },
    { when: 'while it comes into sight', isRead: true },
  ])('a folder that was typed $when counts at once, however slowly folders are read', async ({ isRead }) => {
    await mkdir(path.join(root, 'typed'))
    const choosing = userWho(async (page) => {
      let letRead = () => {}
      const mayRead = new Promise<void>((resolve) => {
        letRead = resolve
      })
      // Holds back the messages of the page, such as those that read a folder, until letRead is
      // called. The page itself is fetched with GET and isn't delayed.
      await page.route('**', async (route) => {
        if (route.request().method() === 'POST') await mayRead
        await route.continue()
      })
      // The page was loaded before this route existed. Loading it again brings its first reading
      // under the control of the test.
      await page.reload()
      const folder = page.getByRole('textbox', { name: 'Folder', exact: true })
      await folder.fill(`${root}/`)
      if (isRead) {
        letRead()
        await page.getByRole('option', { name: 'typed' }).waitFor()
      }
      await page.keyboard.type('typed')
      // The list that arrives in the meantime must not overwrite or complete what was typed.
      expect(await folder.inputValue()).toBe(path.join(root, 'typed'))
      await page.getByRole('button', { name: 'Choose folder' }).click()
      // In the first case the click has been made while all readings were still held, and only now
      // can they go on. In the second this changes nothing, as the promise is already resolved.
      letRead()
    })
    expect(await dialogsWith(choosing).openDirectory({ defaultPath: root })).toBe(path.join(root, 'typed'))
  })

  test('saving over a file asks first, and a new folder can be chosen', async () => {
    const file = path.join(root, 'notes.md')
    await writeFile(file, '')
    const saving = userWho(async (page) => {
      // The file exists, so this click only brings up the question. "Replace" gives the answer.
      await page.getByRole('button', { name: 'Save' }).click()
      await page.getByRole('status').filter({ hasText: 'already exists' }).waitFor()
      await page.getByRole('button', { name: 'Replace' }).click()
    })
    expect(await dialogsWith(saving).saveFile({ defaultPath: file })).toBe(file)

    const choosing = userWho(async (page) => {
      await page.getByRole('button', { name: 'New folder' }).click()
      const name = page.getByRole('textbox', { name: 'New folder' })
      // A name that leads out of the folder is refused with a message, and the field stays open
      // for another try.
      await name.fill('../outside')
      await name.press('Enter')
      await page.getByRole('status').filter({ hasText: 'Not a name' }).waitFor()
      await name.fill('project')
      await name.press('Enter')
      // The folder is made by a message to the host, so the new path appears in the field a moment
      // later.
      await expect
        .poll(() => page.getByRole('textbox', { name: 'Folder', exact: true }).inputValue())
        .toMatch(/project$/)
      await page.getByRole('button', { name: 'Choose folder' }).click()
    })
    expect(await dialogsWith(choosing).openDirectory({ defaultPath: root })).toBe(path.join(root, 'project'))
  })
})
