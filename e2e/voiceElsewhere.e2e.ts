/*
 * Dictates into windows of other programs on an X desktop and checks where the words end up. The
 * first test plays the user with xdotool, reads the clipboard back with xclip, and compares each
 * result with the last run the speech server recorded. It walks one app through a terminal, a
 * browser form, a window that closes in mid-speech and the app's own composer, so every step
 * starts from the focus and clipboard the step before left. The second test sets WAYLAND_DISPLAY
 * and sends its keys through the app's page instead. Both put what they start on one shared list,
 * which is emptied after each test.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { chromium } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { TONE_WORDS } from '../src/main/voice/testing/tones'
import { browserProgram } from '../src/shell/findBrowser'
import { freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { closedEnvironment } from './support/host'
import { modelServer } from './support/modelServer'
import { listenWith, speakingBrowser } from './support/speaking'

/**
 * Looks at fixed paths, so a program installed anywhere but /usr/bin counts as absent and the
 * first test is skipped.
 */
const hasPrograms = ['openbox', 'xterm', 'xdotool', 'xclip'].every((name) => fs.existsSync(`/usr/bin/${name}`))
/** A machine that has too much to do swallows one now and then. */
const SOME_WORDS = /two|three|four|five/
/**
 * Closers run in reverse, so the second browser goes before the window manager it stands in.
 * Taking them out with splice leaves the next test an empty list.
 */
const ends: (() => unknown)[] = []
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end()
})

test.skipIf(!hasPrograms)(
  'what is said stands in a terminal, which runs nothing, and in a text field, with the keys held; a picture stays in the clipboard',
  async () => {
    const home = freshHome()
    const env = closedEnvironment(home)
    const start = (program: string, ...args: readonly string[]): ChildProcess => {
      const child = spawn(program, args, { env, stdio: ['pipe', 'pipe', 'ignore'] })
      ends.push(() => child.kill())
      return child
    }
    // Throws when xdotool exits with an error, which is why isInFront needs its catch.
    const hands = (...args: readonly string[]) => execFileSync('xdotool', args, { env, encoding: 'utf8' }).trim()
    const isInFront = async (name: string) => {
      try {
        return hands('getactivewindow', 'getwindowname').includes(name)
      } catch {
        return false // just now there is none
      }
    }
    const copied = async () => {
      const parts: Buffer[] = []
      const reader = start('xclip', '-selection', 'clipboard', '-t', 'image/png', '-out')
      reader.stdout?.on('data', (part) => parts.push(part))
      // The close event comes after the output has been read to its end; exit could come earlier
      // and cost the last part of the picture.
      await once(reader, 'close')
      return Buffer.concat(parts)
    }

    const speech = await speechServer()
    ends.push(speech.close)
    start('openbox')
    const app = await startApp({
      home,
      env: { TOVRA_SHELL_BROWSER: await speakingBrowser(home, TONE_WORDS) },
    })
    const { page, pages } = app
    await listenWith(page, speech)
    const overlay = await until('the small window', async () =>
      pages().find((one) => one.url().includes('voice-overlay')),
    )
    await overlay.getByRole('main').waitFor()

    // No real PNG, just the word repeated up to 500,000 bytes. xclip hands the bytes on under the
    // type it is told, and -quiet keeps it in the foreground, so killing the child also ends the
    // offer.
    const picture = Buffer.alloc(500_000, 'picture')
    start('xclip', '-selection', 'clipboard', '-t', 'image/png', '-in', '-quiet').stdin?.end(picture)
    const said = path.join(home, 'said')
    // The shell creates the file once it has read a whole line, so the file's existence shows that
    // Return was pressed. The sleep keeps the window open for the later steps, for at most 99
    // seconds after that.
    const terminal = start(
      'xterm',
      '-T',
      'the terminal',
      '-e',
      'sh',
      '-c',
      `read -r line; printf %s "$line" > ${said}; sleep 99`,
    )
    await until('the terminal', () => isInFront('the terminal'))

    // While it tells why nobody listens, the keys begin anew.
    speech.refuse(401)
    hands('key', 'ctrl+alt+space')
    await overlay.getByText('Your own server doesn’t accept the key.').waitFor()
    speech.refuse(undefined)

    // Here the three keys stay down while the words are spoken. The terminal has to remain in
    // front meanwhile, or the small window would have taken the focus from it.
    hands('keydown', 'ctrl', 'keydown', 'alt', 'keydown', 'space')
    await overlay.getByText(SOME_WORDS).waitFor()
    expect(await isInFront('the terminal')).toBe(true)
    // Letting go of the space bar alone ends the dictation. Ctrl and Alt stay down until the words
    // have been delivered, so this also covers text arriving while modifiers are held.
    hands('keyup', 'space')
    const idle = () => until('the end', async () => !(await overlay.getByRole('main').innerText()).trim())
    await idle()
    hands('keyup', 'alt', 'keyup', 'ctrl')
    // The words came without a line end: the shell is still waiting for Return.
    expect(fs.existsSync(said)).toBe(false)
    hands('key', 'Return')
    await until('the line', async () => fs.existsSync(said))
    // Compared with what the server heard last and not with the full list of words, since a word
    // may be missing from the run.
    expect(fs.readFileSync(said, 'utf8')).toBe(speech.runs.at(-1)?.words.join(' '))
    expect((await copied()).equals(picture)).toBe(true)

    // A tap begins, and the next one ends, whatever is in front by then.
    const address = 'data:text/html,<title>the form</title><textarea autofocus></textarea>'
    // A profile folder of its own keeps this browser apart from the one the app runs in. The page
    // focuses its text field by itself, so the keys need no click first.
    const other = await chromium.launchPersistentContext(path.join(home, 'other'), {
      ...{ env, headless: false, executablePath: await browserProgram(process.env) },
      args: ['--no-sandbox', `--app=${address}`],
    })
    ends.push(() => other.close())
    const form = await until('the form', async () => other.pages().find((one) => one.url() === address))
    await until('the form', () => isInFront('the form'))
    hands('key', 'ctrl+alt+space')
    await overlay.getByText(SOME_WORDS).waitFor()
    // The focus moves away in mid-speech. The words still have to reach the form, where the first
    // tap was made.
    hands('search', '--name', 'the terminal', 'windowactivate')
    await until('the terminal', () => isInFront('the terminal'))
    hands('key', 'ctrl+alt+space')
    await idle()
    expect(await form.locator('textarea').inputValue()).toBe(speech.runs.at(-1)?.words.join(' '))
    expect((await copied()).equals(picture)).toBe(true)

    // The window has gone meanwhile: nothing else gets the words.
    hands('search', '--name', 'the terminal', 'windowactivate')
    await until('the terminal', () => isInFront('the terminal'))
    hands('key', 'ctrl+alt+space')
    await overlay.getByText(SOME_WORDS).waitFor()
    terminal.kill()
    await until('another window', async () => !(await isInFront('the terminal')))
    hands('key', 'ctrl+alt+space')
    await overlay.getByText('The window in which you began is closed.').waitFor()
    await overlay.getByRole('button', { name: 'Settings of dictation' }).click()
    await page.waitForURL(/tab=voice/)
    // Asks for text, where copied asks for the picture. With their window gone, the words have
    // taken the picture's place in the clipboard.
    const readText = () => execFileSync('xclip', ['-selection', 'clipboard', '-out'], { env, encoding: 'utf8' })
    const kept = readText()
    expect(kept).toBe(speech.runs.at(-1)?.words.join(' '))

    // In front of the app itself its composer gets them.
    const model = await modelServer()
    ends.push(model.close)
    await openSession(app, model)
    // xdotool reads the name as a regular expression; the $ asks for a title that ends there.
    hands('search', '--name', 'Marnu$', 'windowactivate')
    await until('the app', () => isInFront('Marnu'))
    const composer = page.getByRole('main').getByRole('textbox')
    hands('key', 'ctrl+alt+space')
    await composer.getByText(SOME_WORDS).waitFor()
    hands('key', 'ctrl+alt+space')
    await until(
      'the last words',
      async () => speech.runs.at(-1)?.words.join(' ') === (await composer.innerText()).trim(),
    )

    // What waits in the clipboard outlives the app.
    await app.quit()
    // Under X the clipboard is served by the program that owns it, so a text held by the app alone
    // would vanish when it quits.
    expect(readText()).toBe(kept)
  },
  180_000,
)

test('where programs are kept from each other, the keys work in the windows of the app, and the settings say so', async () => {
  const home = freshHome()
  const [speech, model] = await Promise.all([speechServer(), modelServer()])
  ends.push(speech.close, model.close)
  const app = await startApp({
    home,
    env: { TOVRA_SHELL_BROWSER: await speakingBrowser(home, TONE_WORDS), WAYLAND_DISPLAY: 'elsewhere' },
  })
  const { page, pages } = app
  await listenWith(page, speech)
  await openSession(app, model)
  const composer = page.getByRole('main').getByRole('textbox')
  await page.getByRole('button', { name: 'Speak instead of typing' }).waitFor()
  // These keys go to the app's page and not to the desktop, so this test needs none of the
  // programs checked above.
  for (const key of ['Control', 'Alt', 'Space']) await page.keyboard.down(key)
  await composer.getByText(SOME_WORDS).waitFor()
  for (const key of ['Space', 'Alt', 'Control']) await page.keyboard.up(key)
  await page.getByRole('button', { name: 'Speak instead of typing' }).waitFor()
  expect(speech.runs.at(-1)?.words.join(' ')).toBe((await composer.innerText()).trim())
  // The page of the app is the only one: no small window was opened for this dictation.
  expect(pages()).toHaveLength(1)
  await page.getByText('Settings', { exact: true }).click()
  await page.getByRole('tab', { name: 'Voice' }).click()
  await page.getByText('Works in Marnu’s own windows.').waitFor()
}, 120_000)
