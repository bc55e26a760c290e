/*
 * Checks that going back to an earlier message takes everything after it away: from the window,
 * from what the agent knows, and from the files that the agent changed. Each test talks to a
 * scripted model through talk, goes back with the dialog, and then reads the last request that the
 * model got, since that shows what the agent still remembers. The first test runs for three
 * agents, branches into a new session and restarts the app; the others look at files, pictures,
 * stopped answers and deleted messages.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { bash, idle, say, transcript } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer, type Rule } from './support/modelServer'

const env = { PATH: pathWith(path.dirname(codexProgram)) }

const words = ['first', 'second', 'third', 'fourth', 'changed']
// The latest first: an agent may be told what was said before together with the next message.
const answers: readonly Rule[] = words.toReversed().map((word) => ({
  user: `the ${word} one`,
  answer: { text: `Answer to the ${word}.` },
}))

const message = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text })

/**
 * Waits for the answer and then for the session to be idle, as the text can be visible before the
 * turn has ended. The requests and the transcript are settled only after that.
 */
async function talk(page: Page, word: string): Promise<void> {
  await say(page, `the ${word} one`)
  await page.getByText(`Answer to the ${word}.`).waitFor({ timeout: 40_000 })
  await idle(page)
}

/** With the keyboard alone. */
async function goBackTo(page: Page, word: string): Promise<void> {
  await message(page, `the ${word} one`).getByRole('button', { name: 'Edit and send again' }).focus()
  await page.keyboard.press('Enter')
  await page
    .getByRole('dialog', { name: 'Go back to before this message?' })
    .getByText(/leaves? the conversation/)
    .waitFor()
  await page.getByRole('button', { name: 'Go back', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The dialog closing is not enough: the message itself has to be gone before a test types the
  // next one.
  await message(page, `the ${word} one`).waitFor({ state: 'detached' })
}

test.each(['claude-code', 'codex', 'pi'] as const)('%s goes on from where the user went back to', async (agentKind) => {
  const home = freshHome()
  if (agentKind === 'pi') installPi(home)
  const model = await modelServer(answers)
  const app = await startApp({ home, env })
  const { page } = app
  await openSessionWith(agentKind, app, model)
  /** What of the conversation the agent had when it answered last. */
  const known = () => {
    // The last request was sent before its answer existed, so the answer to the newest message
    // can't be in it.
    const request = JSON.stringify(model.requests.at(-1)?.body)
    const said = [...words.map((word) => `the ${word} one`), ...words.map((word) => `Answer to the ${word}.`)]
    // The result follows the order of this list, not that of the request: first messages, then
    // answers. As earlier_conversation is looked for too, the exact comparisons below also demand
    // that it is absent.
    return [...said, 'earlier_conversation'].filter((text) => request.includes(text))
  }
  for (const word of ['first', 'second', 'third']) await talk(page, word)

  await goBackTo(page, 'third')
  await goBackTo(page, 'second')
  const composer = page.getByRole('main').getByRole('textbox')
  // Going back twice gathers both texts in the composer, with the earlier message before the one
  // that was already there.
  await expect.poll(() => composer.innerText()).toMatch(/the second one\s+the third one/)
  await composer.fill('')
  await talk(page, 'changed')
  // The second and third messages and their answers are gone, although the agent had been told
  // them before.
  expect(known()).toEqual(['the first one', 'the changed one', 'Answer to the first.'])
  const shown = [
    ['user', 'the first one'],
    ['assistant', 'Answer to the first.'],
    ['user', 'the changed one'],
    ['assistant', 'Answer to the changed.'],
  ].map(([role, content]) => ({ role, content }))
  expect(await transcript(page)).toEqual(shown)

  // The other session goes on from the first answer, and this one doesn't hear of it.
  await message(page, 'Answer to the first.').getByRole('button', { name: 'More actions' }).press('Enter')
  await page.getByRole('menuitem', { name: 'Continue from here in a new session' }).click()
  await message(page, 'the changed one').waitFor({ state: 'detached' })
  await talk(page, 'fourth')
  expect(known()).toEqual(['the first one', 'the fourth one', 'Answer to the first.'])
  // Two messages and two answers: the first pair was taken along, the fourth was added here. The
  // changed pair stays in the session that was left.
  expect(await transcript(page)).toHaveLength(4)
  await app.quit()

  // With the same home, the new process has to go back in a session that an earlier process wrote.
  const again = await startApp({ home, env })
  await again.page.getByText('Answer to the fourth.').waitFor()
  await goBackTo(again.page, 'fourth')
  await again.page.getByRole('main').getByRole('textbox').fill('')
  await talk(again.page, 'third')
  expect(known()).toEqual(['the first one', 'the third one', 'Answer to the first.'])
  await model.close()
})

// Both agents run the same shell command, but their tools take it under different names: cmd for
// codex, command for pi.
test.each([
  ['codex', (cmd: string) => ({ name: 'exec_command', input: { cmd } })],
  ['pi', (command: string) => ({ name: 'bash', input: { command } })],
] as const)('what %s has done to the files goes back with the message', async (agentKind, run) => {
  const home = freshHome()
  if (agentKind === 'pi') installPi(home)
  // The order matters. A tool result comes first and matches even when empty, as this command
  // prints nothing. The rule with the tool call has to precede the shared answers, which also
  // match the second message and would reply without touching a file.
  const model = await modelServer([
    { toolResult: /^/, answer: { text: 'Answer to the second.' } },
    { user: 'the second one', answer: { toolCalls: [run('sed -i s/old/changed/ file.txt; echo new > more.txt')] } },
    ...answers,
  ])
  const app = await startApp({ home, env })
  const folder = await openSessionWith(agentKind, app, model)
  execFileSync('git', ['init', '-q'], { cwd: folder })
  const file = path.join(folder, 'file.txt')
  fs.writeFileSync(file, 'old\n')
  await talk(app.page, 'first')
  await talk(app.page, 'second')
  expect(fs.readFileSync(file, 'utf8')).toBe('changed\n')
  await goBackTo(app.page, 'second')
  // Both kinds of change are undone: the edited file has its old line again, and more.txt, which
  // the command created, is gone.
  expect([fs.readFileSync(file, 'utf8'), fs.readdirSync(folder)]).toEqual(['old\n', ['.git', 'file.txt']])
  await model.close()
})

test('files and pictures go back with the message, and what was stopped or deleted is forgotten', async () => {
  const model = await modelServer([
    bash('change it', 'sed -i s/old/changed/ file.txt'),
    { toolResult: /./, answer: { text: 'It is changed.' } },
    { user: 'too slow', answer: { text: Array.from({ length: 200 }, (_, index) => `${index} `), delayMs: 100 } },
    ...answers,
  ])
  const app = await startApp()
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model)
  const file = path.join(folder, 'file.txt')
  fs.writeFileSync(file, 'old\n')
  const picture = fs.readFileSync(path.resolve(import.meta.dirname, '../resources/icon.png'))
  await page.locator('main input[type=file]').setInputFiles({ name: 'dot.png', mimeType: 'image/png', buffer: picture })
  await talk(page, 'first')
  await say(page, 'change it')
  await page.getByText('It is changed.').waitFor()
  await idle(page)

  // The user edits the file after the agent did, so it no longer holds what the agent left there.
  fs.writeFileSync(file, 'mine\n')
  await message(page, 'the first one').getByRole('button', { name: 'Edit and send again' }).press('Enter')
  const dialog = page.getByRole('dialog')
  // A locator looks its element up at each use, so these two also serve for the dialog that is
  // opened further down.
  const goBack = dialog.getByRole('button', { name: 'Go back', exact: true })
  await dialog.getByRole('listitem').filter({ hasText: 'file.txt' }).waitFor()
  await goBack.click()
  await dialog.getByRole('alert').filter({ hasText: 'file.txt' }).waitFor()
  // The refusal has to be complete: the user's text is still in the file and no message has left
  // the conversation.
  expect([fs.readFileSync(file, 'utf8'), (await transcript(page)).length > 3]).toEqual(['mine\n', true])
  // With the agent's own result back in place, the same button in the same dialog now succeeds.
  fs.writeFileSync(file, 'changed\n')
  await goBack.click()
  await dialog.waitFor({ state: 'detached' })
  expect([fs.readFileSync(file, 'utf8'), await transcript(page)]).toEqual(['old\n', []])
  await page.getByRole('listitem').filter({ hasText: 'dot.png' }).waitFor()
  // The composer has to have the focus by itself, since the next key press sends the restored
  // message and its picture without a click.
  await page.getByRole('main').getByRole('textbox').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Answer to the first.').waitFor()
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('image/png')
  await idle(page)

  // Its 200 delayed pieces leave time to press Stop in the middle of the answer.
  await say(page, 'too slow')
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await idle(page)
  await message(page, 'too slow').getByRole('button', { name: 'Edit and send again' }).press('Enter')
  await goBack.click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('main').getByRole('textbox').fill('')
  await talk(page, 'second')
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('too slow')

  await message(page, 'the first one').getByRole('button', { name: 'More actions' }).press('Enter')
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await message(page, 'the first one').waitFor({ state: 'detached' })
  await talk(page, 'third')
  const lastRequest = JSON.stringify(model.requests.at(-1)?.body)
  // Deleting takes out the one message and not what follows it, unlike going back: the second
  // message is still sent.
  expect(['the first one', 'the second one'].filter((text) => lastRequest.includes(text))).toEqual(['the second one'])
  await model.close()
})
