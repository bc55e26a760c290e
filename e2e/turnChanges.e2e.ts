/*
 * Drives the whole app in a browser against a model server with prepared answers, and checks the
 * cards that list the files changed during a turn. Each test prepares the answers first, then
 * starts the app, makes the session's folder a git repository and says something that leads to a
 * shell command. It then presses the buttons of a card and compares the page with the files on
 * disk. The answers are picked by what the user said or by a tool's result, so the words passed to
 * `say` have to fit the prepared list.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

/**
 * For the test that runs over several agents: codex is one of them, and the folder of its program
 * goes into the PATH.
 */
const env = { PATH: pathWith(path.dirname(codexProgram)) }

test('what a turn changed is shown under it, taken back and put back, and savepoints hold it', async () => {
  // One file that exists is changed and one is made in a folder that does not exist yet, which
  // gives the two files of the card. The doubled backslashes leave `\n` for the shell's `printf`,
  // so `new.txt` gets two lines.
  const command = "sed -i s/old/changed/ old.txt && mkdir -p src && printf 'a\\nb\\n' > src/new.txt"
  // The first answer serves the request for a description of the change, not the turn itself. Its
  // text comes back twice below: as the subject of the savepoint and in the dialog that restores
  // files.
  const model = await modelServer([
    { user: '描述这次改动', answer: { text: 'Changes “old” and adds a file.' } },
    bash('change the files', command),
    { toolResult: /./, answer: { text: 'The files are changed.' } },
  ])
  // Made here and not by `startApp`, because a settings file has to be gone from it before the app
  // starts.
  const home = freshHome()
  // The tests' own setting is that no small model says anything.
  fs.rmSync(path.join(home, 'data/auxiliary-model-settings.json'))
  const app = await startApp({ home })
  const { page } = app
  const folder = await openSession(app, model)
  // Git reads its settings from the app's home and skips those of the system, so what is set up on
  // the machine can't change what these calls do or print.
  const environment = { PATH: process.env.PATH, HOME: app.home, GIT_CONFIG_NOSYSTEM: '1' }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8', env: environment })
  // Nothing is ever committed here: `old.txt` stays untracked and the repository has no HEAD. What
  // the file held before the turn can't be had from the user's own history.
  git('init', '-q')
  const file = path.join(folder, 'old.txt')
  fs.writeFileSync(file, 'old\n')
  await say(page, 'change the files')
  // Without `exact`, a name that merely contains “allow” would match too, and Playwright refuses
  // to click when several elements fit.
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('The files are changed.').waitFor()
  await idle(page)

  const card = page.getByRole('region', { name: '2 files changed' })
  // Without a mouse the review is one key away, and so is the way back.
  await card.getByRole('button', { name: 'Review' }).press('Enter')
  // The tree has to hold the focus, not just be visible; otherwise the keyboard would have no way
  // on from here.
  await page.getByRole('tree', { name: 'Changed files' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Control+Shift+Backslash')
  await card.getByRole('button', { name: 'Review' }).and(page.locator(':focus')).waitFor()

  await card.getByRole('button', { name: 'Take back' }).click()
  // The other button is the sign that taking back is done. Reading the files before it shows could
  // still find the changed ones.
  await card.getByRole('button', { name: 'Put back' }).waitFor()
  expect(fs.readFileSync(file, 'utf8')).toBe('old\n')
  // The command made the folder as well, so it has to go along with the file in it.
  expect(fs.existsSync(path.join(folder, 'src'))).toBe(false)

  // Taking back left `old\n`, so this stands for an edit of the user's own in between. Putting
  // back must not write over it: the card names the file in an alert and the file keeps `mine\n`.
  fs.writeFileSync(file, 'mine\n')
  await card.getByRole('button', { name: 'Put back' }).click()
  await card.getByRole('alert').filter({ hasText: 'old.txt' }).waitFor()
  expect(fs.readFileSync(file, 'utf8')).toBe('mine\n')

  // Git prints nothing while there is no savepoint, so `until` asks again. With one savepoint the
  // text is its full ref name; with two it would be two lines and no name that `git show` takes.
  const savepoints = () => git('for-each-ref', '--format=%(refname)', 'refs/marnu/savepoints/').trim()
  const ref = await until('the savepoint', async () => savepoints())
  // The savepoint's commit holds the files as the turn left them, and its parent holds them as
  // they were before. The later `mine\n` is in neither.
  expect(git('show', `${ref}:old.txt`)).toBe('changed\n')
  expect(git('show', `${ref}~:old.txt`)).toBe('old\n')

  // The description may come later than the savepoint, so the subject is read afresh each time
  // until it begins like the model's sentence.
  await until('the savepoint to say what was changed', async () =>
    git('log', '-1', '--format=%s', ref).startsWith('Ch'),
  )
  const message = page.getByRole('article').filter({ hasText: 'change the files' }).first()
  await message.getByRole('button', { name: 'More actions' }).press('Enter')
  await page.getByRole('menuitem', { name: /Restore files from before this turn/ }).click()
  // The dialog is only read, never confirmed, so no files are restored here.
  await page.getByRole('alertdialog').getByText('Changes “old” and adds a file').waitFor()
  await model.close()
})

// Each agent has its own name for the shell tool, and codex calls the argument `cmd` where the
// others say `command`. `run` turns the same command line into the call that the agent
// understands.
test.each([
  ['claude-code', (command: string) => ({ name: 'Bash', input: { command } })],
  ['codex', (cmd: string) => ({ name: 'exec_command', input: { cmd } })],
  ['pi', (command: string) => ({ name: 'bash', input: { command } })],
] as const)('what a formatter changes in a turn of %s is listed and goes back', async (agent, run) => {
  const home = freshHome()
  // Done for each of the three agents, though one alone is pi, and before the app starts.
  installPi(home)
  const model = await modelServer([
    { user: 'tidy up', answer: { toolCalls: [run('sh format.sh')] } },
    { toolResult: /./, answer: { text: 'All is tidy.' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  const folder = await openSessionWith(agent, app, model)
  const names = Array.from({ length: 10 }, (_, at) => `part-${at}.txt`)
  const read = () => names.map((name) => fs.readFileSync(path.join(folder, name), 'utf8'))
  // The files have to be there before the message is sent, or they would count as made by the turn
  // and not as changed.
  for (const name of names) fs.writeFileSync(path.join(folder, name), 'old\n')
  // The pattern `part-*` leaves out `format.sh` itself, so ten files change and not eleven. Each
  // goes from `old\n` to `old\ntidy\n`.
  fs.writeFileSync(path.join(folder, 'format.sh'), 'for file in part-*; do echo tidy >> "$file"; done\n')
  const before = read()
  execFileSync('git', ['init', '-q'], { cwd: folder })
  await say(page, 'tidy up')
  await page.getByText('All is tidy.').waitFor({ timeout: 60_000 })
  await idle(page)
  const card = page.getByRole('region', { name: '10 files changed' })
  await card.getByRole('button', { name: 'Take back' }).click()
  await card.getByRole('button', { name: 'Put back' }).waitFor()
  expect(read()).toEqual(before)
  await model.close()
})

test('what the user saves beside a command in the background stays, unless they take it back', async () => {
  // The call returns while the command still sleeps, so the command is running when the user saves
  // a file beside it.
  const start = { name: 'Bash', input: { command: 'touch started; sleep 30', run_in_background: true } }
  // The answers are written before the session has a folder, so the folder is handed over later
  // through this list. The second answer is held back until `mine.txt` is found in it, which keeps
  // the turn open until the user has saved.
  const folders: string[] = []
  const model = await modelServer([
    { user: 'serve it', answer: { toolCalls: [start] } },
    {
      toolResult: /./,
      answer: { text: 'It runs now.', until: () => fs.existsSync(path.join(folders[0] ?? '', 'mine.txt')) },
    },
  ])
  const app = await startApp()
  const { page } = app
  const folder = await openSession(app, model)
  execFileSync('git', ['init', '-q'], { cwd: folder })
  await say(page, 'serve it')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  // A request that carries a tool result shows that the command was started. A file saved earlier
  // would not have come beside it.
  await until('the answer', async () => model.requests.some(({ toolResults }) => toolResults.length))
  fs.writeFileSync(path.join(folder, 'mine.txt'), 'by the user\n')
  // Comes after the file is written: from here on the held answer finds `mine.txt` and the turn
  // can end.
  folders.push(folder)
  // The file is listed under a heading that leaves open who made it, and is taken back by its own
  // name. Until that click it stays where the user saved it.
  const card = page.getByRole('region', { name: 'Perhaps your own changes' })
  await card.getByText('mine.txt').waitFor({ timeout: 60_000 })
  await card.getByRole('button', { name: 'Take back mine.txt' }).click()
  await card.getByRole('button', { name: 'Put back mine.txt' }).waitFor()
  expect(fs.existsSync(path.join(folder, 'mine.txt'))).toBe(false)
  await model.close()
})
