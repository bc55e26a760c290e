/*
 * Connects model providers and checks what becomes of them: after a restart, in a session that is
 * already open, and when the key is refused or the provider is paused, renamed or removed. Each
 * test starts its own app and scripted server, and moves between the settings and a conversation
 * by changing the address. Results are read from the page and from the requests that the server
 * recorded. Where neither can tell, the helpers at the end search the app's files and the
 * environment of running processes.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, type RunningApp, startApp } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

/**
 * The files of the app are searched for this text, so it must be too peculiar to turn up there by
 * chance.
 */
const key = 'sk-e2e-4f1c9a7be2d05c38'

/**
 * Waiting for the heading lets callers click at once without hitting the page that was open
 * before.
 */
async function openProviders({ page }: RunningApp): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers'
  })
  await page.getByRole('heading', { name: 'Model providers' }).waitFor()
}

test('a new user connects a server by address and key, chooses models, and finds all of it after a restart', async () => {
  const server = await modelServer([], { models: ['model-one', 'model-two'] })
  // The headers are searched as one string, whichever of them carries the key. A request without
  // it gets a 401, which is what refuses "sk-wrong" below.
  server.script({
    when: ({ headers }) => !JSON.stringify(headers).includes(key),
    answer: { status: 401, error: 'invalid api key' },
  })
  const home = freshHome()
  const app = await startApp({ home })
  const { page } = app
  await openProviders(app)
  // A screen reader notices a field only when the focus comes to it from elsewhere than what has just vanished.
  const focused = page.evaluate(
    () =>
      new Promise<string[]>((resolve) => {
        const names: string[] = []
        document.addEventListener('focusin', ({ target }) => {
          names.push((target as Element).tagName)
          if (names.at(-1) === 'INPUT') resolve(names)
        })
      }),
  )
  // The promise above is not awaited before this, because it resolves only when an input takes the
  // focus, which this key press brings about.
  await page.getByRole('button', { name: 'Other address' }).press('Enter')
  // Pressing a key on the button focuses it first, so earlier stops may be in the list. The last
  // two count: the heading, then the field.
  expect((await focused).slice(-2)).toEqual(['H2', 'INPUT'])
  await page.getByLabel('Address').fill(`${server.url}/v1`)

  // A wrong key says so, and what was typed outlives a stray Escape.
  const keyField = page.getByLabel(/^API key/)
  await keyField.fill('sk-wrong')
  await keyField.press('Enter')
  await page.getByText('This key was refused.').waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Other address' }).click()
  expect(await page.getByLabel('Address').inputValue()).toBe(`${server.url}/v1`)

  // A locator is looked up again at each use, so this one finds the field of the reopened form.
  await keyField.fill(key)
  await page.getByRole('button', { name: 'Connect' }).click()
  // The first provider is all that it takes to begin.
  await page.getByRole('heading', { name: 'New session' }).waitFor()
  await openProviders(app)
  // Both models are in use after connecting. Switching one off gives "1 of 2", the state that has
  // to return after the restart.
  await page.getByText('2 of 2 models in use').click()
  await page.getByRole('switch', { name: 'model-two' }).click()
  await page.getByRole('button', { name: 'Test now' }).click()
  await page.getByText(/^Works/).waitFor()
  await page.getByRole('button', { name: 'All providers' }).click()
  await page.getByText('1 of 2 models in use').waitFor()
  expect(await app.quit()).toBe(0)
  // Searched after the app has ended, when it writes no more. Finding the model's name proves that
  // the search reaches the stored settings; without that, an empty result for the key would mean
  // little.
  expect(filesWith('model-one', home)).not.toBe('')
  expect(filesWith(key, home)).toBe('')

  const again = await startApp({ home })
  await openProviders(again)
  await again.page.getByText('1 of 2 models in use').click()
  // The key is not typed again, so this works only if it was kept, in a form that the search for
  // its plain text did not find.
  await again.page.getByRole('button', { name: 'Test now' }).click()
  await again.page.getByText(/^Works/).waitFor()
  await server.close()
})

test('what is set for a model reaches a session that is open already, and a starred one is a click away', async () => {
  const server = await modelServer()
  const app = await startApp()
  const { page } = app
  await openSession(app, server)
  const session = await page.evaluate(() => location.hash)
  await say(page, 'first')
  await page.getByText('ok', { exact: true }).first().waitFor()
  await idle(page)

  await openProviders(app)
  await page.getByRole('button', { name: /^Scripted/ }).click()
  // A double click, whose second half falls beside the dialog that the first one has opened.
  await doubleClick(page.getByRole('button', { name: 'Options for Scripted model' }))
  // Stands for 80,000: the environment of the agent is expected to hold 80000 further down.
  await page.getByLabel('Context window').fill('80K')
  await page.getByRole('combobox', { name: 'Protocol' }).click()
  await page.getByRole('option', { name: 'OpenAI Chat Completions' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await openConversation(page, session)
  await say(page, 'second')
  // Tells the turns before and after the change apart: "first" went out as anthropic-messages,
  // "second" has to go out as openai-chat in the same session.
  const protocolOf = (text: string) => server.requests.find(({ userText }) => userText.includes(text))?.protocol
  await expect.poll(() => protocolOf('second')).toBe('openai-chat')
  expect(protocolOf('first')).toBe('anthropic-messages')
  // What the agent starts itself has it as well.
  expect([...new Set(agentVariables(app.home, 'CLAUDE_CODE_AUTO_COMPACT_WINDOW'))]).toEqual(['80000'])

  const selector = page.getByRole('button', { name: 'Model: Scripted model' })
  await selector.click()
  // The menu stays open after the shortcut, and the starred model can be chosen from its new group
  // at once.
  await page.keyboard.press('Control+d')
  await page.getByRole('group', { name: 'Favorites' }).getByRole('option', { name: 'Scripted model' }).click()
  await openProviders(app)
  await page.getByRole('switch', { name: 'Scripted' }).click()
  await openConversation(page, session)
  // The session keeps its model, and says that nobody answers for it.
  await selector.and(page.getByTitle(/switched off/)).waitFor()
  await server.close()
})

test('a session says why its provider no longer serves it, and goes on once it does', async () => {
  // The refusal is used up by one request, so "Try again" gets the server's usual "ok".
  const server = await modelServer([{ user: 'too early', times: 1, answer: { status: 401, error: 'expired' } }])
  const app = await startApp()
  const { page } = app
  await openSession(app, server)
  const selector = page.getByRole('button', { name: 'Model: Scripted model' })
  await say(page, 'too early')
  await page.getByRole('alert').filter({ hasText: 'does not accept the key' }).waitFor()
  // Both conditions must hold for one element: the reason has to stand in the title of the model
  // button itself.
  await selector.and(page.getByTitle(/refused the key/)).waitFor()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('ok', { exact: true }).waitFor()
  await expect.poll(() => selector.getAttribute('title')).toBeNull()

  // Goes through the host bridge instead of the settings page. The suspension is set on every
  // call: "pause" turns it on, "rename" and "remove" turn it off. That is why the provider serves
  // again after the renaming and "Try again" succeeds.
  const change = (what: 'pause' | 'rename' | 'remove') =>
    page.evaluate(async (what) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const provider = await maker.getCustomProvider('scripted')
      await maker.setProviderSuspended('scripted', what === 'pause')
      if (provider && what === 'rename') await maker.saveCustomProvider({ provider: { ...provider, name: 'Renamed' } })
      if (what === 'remove') await maker.disconnectCustomProvider('scripted')
    }, what)
  const isOut = page.getByRole('alert').filter({ hasText: 'is switched off, has no key, or was removed' })
  await idle(page)
  await change('pause')
  await say(page, 'while it is off')
  await isOut.waitFor()
  await change('rename')
  await page.getByRole('button', { name: 'Try again' }).click()
  // One "ok" has been there since the first retry; the second answers "while it is off".
  await expect.poll(() => page.getByText('ok', { exact: true }).count()).toBe(2)
  await idle(page)
  await change('remove')
  await say(page, 'after it is gone')
  await isOut.waitFor()
  // The alert shows what the user is told; the server's record shows that the message was not
  // sent.
  expect(server.requests.some(({ userText }) => userText.includes('after it is gone'))).toBe(false)
  await server.close()
})

/** All of it leaves at once, as from a hand: a slow page takes later clicks for others. */
async function doubleClick(target: Locator): Promise<void> {
  // Hovering also scrolls the target into view, so the box measured next is where the mouse events
  // will land.
  await target.hover()
  const { x = 0, y = 0 } = (await target.boundingBox()) ?? {}
  const input = await target.page().context().newCDPSession(target.page())
  const place = { x: x + 5, y: y + 5, button: 'left' } as const
  // Sends press and release with a click count of 1, then both with 2, which the browser takes for
  // a double click. The four replies are awaited together, so none of them holds up the next
  // event.
  await Promise.all(
    [1, 2].flatMap((clickCount) =>
      (['mousePressed', 'mouseReleased'] as const).map((type) =>
        input.send('Input.dispatchMouseEvent', { ...place, type, clickCount }),
      ),
    ),
  )
  await input.detach()
}

/** What the agents of this app were started with. */
function agentVariables(home: string, name: string): string[] {
  return fs.readdirSync('/proc').flatMap((pid) => {
    try {
      // Entries of /proc that are no process, such as "self", become NaN here; that path does not
      // exist, and the catch below drops them.
      const variables = fs.readFileSync(`/proc/${Number(pid)}/environ`, 'utf8').split('\0')
      const found = variables.find((variable) => variable.startsWith(`${name}=`))
      // The exact HOME entry keeps out processes of other apps. The name and its "=" are cut off,
      // leaving "80000" for example.
      return found && variables.includes(`HOME=${home}`) ? [found.slice(name.length + 1)] : []
    } catch {
      return [] // no process, or one that has just ended
    }
  })
}

/** Looks at every file that the app has written, the browser's profile included. */
function filesWith(text: string, folder: string): string {
  try {
    // -F takes the text literally, -a reads binary files as text too, and -l gives the paths of
    // the matching files instead of their contents.
    return execFileSync('grep', ['-rlaF', text, folder], { encoding: 'utf8' })
  } catch {
    return '' // grep ends with 1 when it finds nothing
  }
}
