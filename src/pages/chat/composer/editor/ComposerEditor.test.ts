/*
 * Drives the composer's editor in a real Chromium, with keys, input methods and pastes, and checks
 * the text and the submits that it reports. The editor is bundled once into a script in memory,
 * and one browser page serves all tests. Before each test the page is emptied and the script runs
 * again, so no text or undo history carries over. Page and tests meet in window.seen: the editor's
 * events write to it, and the tests read it and call its functions to speak or to finish a search.
 */
import { build } from 'esbuild'
import { type Browser, type CDPSession, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../../../../shell/findBrowser'

// Input methods, the clipboard and clicks need a real browser.
let browser: Browser
let page: Page
let keyboard: CDPSession

beforeAll(async () => {
  // The entry that is bundled. A search for a pasted path stays open until the test calls
  // seen.find, so the test decides what happens in between. Each new search replaces that
  // function.
  const contents = `
    import { ComposerEditor } from './ComposerEditor'
    import { documentText, fromStored } from './documentText'
    import { nothingHeard, writeSpoken } from '../voice/spokenText'
    const seen = (window.seen = { text: '', submits: 0 })
    const events = {
      onChange: (document) => { seen.text = documentText(fromStored(document)).text },
      onTrigger: () => {}, onFiles: () => {}, onMenuKey: () => false,
      onSubmit: () => { seen.submits++ },
      labelPastedText: () => 'folded',
      nameSession: () => 'a session',
      findPastedPath: (text) =>
        text.startsWith('/w/') ? new Promise((found) => { seen.find = () => found({ kind: 'file', path: text.slice(3), label: 'it' }) }) : undefined,
    }
    const editor = new ComposerEditor(document.body, { document: undefined, attributes: { role: 'textbox' }, events: () => events })
    editor.focus()
    let words = nothingHeard('run')
    seen.speak = (text) => editor.speak('run', (state) => {
      const written = writeSpoken(state, words, text, false)
      words = written.words
      return written.tr
    })`
  // The entry has no file of its own, so resolveDir makes its relative imports start from this
  // folder.
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: import.meta.dirname, loader: 'ts' },
    bundle: true,
    write: false,
    format: 'iife',
  })
  const script = outputFiles[0]?.text ?? ''
  const executablePath = (await findBrowser()) ?? ''
  browser = await chromium.launch({ executablePath, args: ['--no-sandbox'] })
  page = await browser.newPage()
  keyboard = await page.context().newCDPSession(page)
  // An exposed function outlives navigation, so once is enough for all tests.
  await page.exposeFunction('editorScript', () => script)
})
afterAll(() => browser?.close())

beforeEach(async () => {
  await page.goto('about:blank')
  await page.setContent('<style>[role=textbox] { white-space: pre-wrap } svg { width: 12px; height: 12px }</style>')
  // Indirect eval runs the bundle in the global scope. The promise is awaited, so the editor
  // stands and has the focus when the test begins.
  await page.evaluate('editorScript().then((script) => (0, eval)(script))')
})

const seen = () => page.evaluate('seen') as Promise<{ text: string; submits: number }>
const paste = (text: string) =>
  page.evaluate((pasted) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', pasted)
    // The event carries its own data and leaves the system clipboard alone. For a scripted event
    // the browser inserts nothing itself, so what appears is the editor's work.
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('[role=textbox]')?.dispatchEvent(event)
  }, text)

test.each([
  ['nihao', '你好'],
  ['にほんご', '日本語'],
  ['ㅎㅏㄴ', '한'],
])('the Enter that ends the composition of %s does not send', async (typed, text) => {
  await keyboard.send('Input.imeSetComposition', {
    text: typed,
    selectionStart: typed.length,
    selectionEnd: typed.length,
  })
  const enter = { type: 'rawKeyDown', key: 'Enter', code: 'Enter' } as const
  // 229 is the key code of a key that the input method handles. This Enter comes during the
  // composition; the next one comes after the text is written, when only the code still tells it
  // from a real Enter.
  await keyboard.send('Input.dispatchKeyEvent', { ...enter, windowsVirtualKeyCode: 229 })
  await keyboard.send('Input.insertText', { text })
  // Some input methods tell the key only after the text.
  await keyboard.send('Input.dispatchKeyEvent', { ...enter, windowsVirtualKeyCode: 229 })
  // Polled, because the editor may take in the composed text a moment later.
  await expect.poll(seen).toEqual({ text, submits: 0 })
  await page.keyboard.press('Enter')
  expect(await seen()).toEqual({ text, submits: 1 })
})

test('a typed list goes on with each new line and ends with an empty one', async () => {
  await page.keyboard.type('Do:')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('1. one')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('two')
  // The first opens an empty third item, the second ends the list there, so "Thanks" gets no
  // number.
  for (let count = 0; count < 2; count++) await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('Thanks')
  expect(await seen()).toEqual({ text: 'Do:\n1. one\n2. two\nThanks', submits: 0 })
})

test('a pasted path names its file once that is found, wherever it stands by then, unless it was changed', async () => {
  await paste('/w/a.ts')
  await page.keyboard.type('is new')
  // A moment after it got the focus the editor sets its caret anew. Nobody types that fast.
  await page.waitForTimeout(300)
  await page.keyboard.press('Home')
  // Four characters in front move the remembered range of the path from 1–8 to 5–12. What is typed
  // right at either end stays outside it.
  await page.keyboard.type('See ')
  await page.evaluate('seen.find()')
  await page.keyboard.type('that ')
  expect((await seen()).text).toBe('See that @a.ts is new')
  await page.keyboard.press('End')
  await page.keyboard.press('Shift+Enter')
  await paste('/w/b.ts')
  // The range no longer holds what was pasted, so the file that is found must not replace it.
  await page.keyboard.press('Backspace')
  await page.evaluate('seen.find()')
  expect((await seen()).text).toBe('See that @a.ts is new\n/w/b.t')
})

test('pasted text keeps its lines; a long one is folded until it is clicked', async () => {
  await paste('a\n\n  b')
  expect((await seen()).text).toBe('a\n\n  b')
  // Only about 230 characters, but 30 lines, and more than 15 are folded.
  const long = Array.from({ length: 30 }, (_, line) => `line ${line}`).join('\n')
  await paste(`\n${long}`)
  expect(await page.getByRole('textbox').innerText()).not.toContain('line 7')
  expect((await seen()).text).toBe(`a\n\n  b\n${long}`)
  await page.getByText('folded').click()
  expect(await page.getByRole('textbox').innerText()).toContain('line 7')
  expect((await seen()).text).toBe(`a\n\n  b\n${long}`)
})

test('undoing takes back all that was said at once, and leaves what was typed before', async () => {
  await page.keyboard.type('Say ')
  // Each call gives the whole wording so far and replaces the last one. They share one name, so
  // they are one undo step, apart from the typed "Say ".
  for (const text of ['one', 'one too', 'one two three']) await page.evaluate(`seen.speak('${text}')`)
  expect((await seen()).text).toBe('Say one two three')
  await page.keyboard.press('Control+Z')
  expect((await seen()).text).toBe('Say')
})
