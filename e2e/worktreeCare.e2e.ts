/*
 * Checks the care of git worktrees in the real app: putting them away, bringing them back,
 * deleting, merging, rebasing and restoring files. The steps go through the page, while the
 * results are read from the disk and from git itself. The tests get their app from one
 * `sharedApp`, so each works in a folder of its own name, and closes the sidebar or settings that
 * it opened. The scripted models run real shell commands, which change the files that the app then
 * has to show or take back.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { git, makeRepository, openInWorktree } from './support/worktrees'

const openApp = sharedApp()

test('worktrees are put away, brought back and deleted in the settings', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  const project = makeRepository(ownFolder(app, 'garden'))
  await openSession(app, model, project)
  const worktree = await openInWorktree(app, project, 'roses')
  await say(page, 'plant roses')
  await idle(page)
  // The file is never committed, so no branch holds it. Only if putting away keeps such files,
  // too, can it be there again after `Bring back`.
  fs.writeFileSync(path.join(worktree, 'roses.txt'), 'red')

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'Worktrees', exact: true }).click()
  const group = page.getByRole('region', { name: 'garden' })
  await group.getByText(/^plant roses · In use · .*[MG]B$/).waitFor()
  const question = page.getByRole('alertdialog')
  // Only opens the question and checks that it names the conversation. The caller presses the
  // button in it, since the two rounds below end differently.
  const putAway = async () => {
    await group.getByRole('button', { name: 'Put away' }).click()
    await question.getByText(/archived.*plant roses/).waitFor()
  }
  // Nobody has to leave a worktree that stays.
  fs.writeFileSync(path.join(worktree, '.worktree-keep'), '')
  await putAway()
  await question.getByRole('button', { name: 'Put away' }).click()
  await page.getByText('The file .worktree-keep keeps it.').waitFor()
  // The refusal must change nothing: the worktree is still listed as in use.
  await group.getByText(/^plant roses · In use/).waitFor()
  fs.rmSync(path.join(worktree, '.worktree-keep'))
  await putAway()
  await question.getByRole('button', { name: 'Put away' }).click()
  await group.getByText(/plant roses \(archived\) · Put away/).waitFor()
  expect(fs.existsSync(worktree)).toBe(false)

  await group.getByRole('button', { name: 'Bring back' }).click()
  await group.getByText(/Not in use/).waitFor()
  expect(fs.readFileSync(path.join(worktree, 'roses.txt'), 'utf8')).toBe('red')

  await group.getByRole('button', { name: 'Delete…' }).click()
  await question.getByText('roses.txt').waitFor()
  // What is written while the question stands is not deleted with the rest.
  fs.writeFileSync(path.join(worktree, 'tulips.txt'), 'yellow')
  await question.getByRole('button', { name: 'Delete' }).click()
  await page.getByText(/changed there since you were asked/).waitFor()
  expect(fs.existsSync(path.join(worktree, 'tulips.txt'))).toBe(true)
  await group.getByRole('button', { name: 'Delete…' }).click()
  await question.getByText('tulips.txt').waitFor()
  await question.getByRole('button', { name: 'Delete' }).click()
  await page.getByText('No worktrees', { exact: true }).waitFor()
  // `git worktree list` prints a line for each worktree, the main folder included. One line
  // therefore means that git has forgotten the deleted one, not just that its folder is gone.
  expect([fs.existsSync(worktree), git(project, 'worktree', 'list').trim().split('\n').length]).toEqual([false, 1])
  await page.getByRole('button', { name: 'Back' }).click()
  await model.close()
})

test('the branch of a worktree is merged from the review, or nothing happens', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  const project = makeRepository(ownFolder(app, 'orchard'))
  await openSession(app, model, project)
  const worktree = await openInWorktree(app, project, 'apples')
  await say(page, 'plant apples')
  await idle(page)
  fs.writeFileSync(path.join(worktree, 'apples.txt'), 'green\n')
  git(worktree, 'add', '.')
  git(worktree, 'commit', '-qm', 'apples')
  // An untracked file in the main folder, which the merge has to leave alone. It is the one entry,
  // `?? notes.txt`, in the status below.
  fs.writeFileSync(path.join(project, 'notes.txt'), 'mine')

  // The dialog is opened anew for each action, so what it shows is read from the repository as it
  // is by then.
  const openDialog = async () => {
    await page.getByRole('region', { name: 'Review' }).getByRole('button', { name: 'More options' }).click()
    await page.getByRole('menuitem', { name: 'Merge or rebase…' }).click()
    return page.getByRole('dialog', { name: 'Merge or rebase' })
  }
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  let dialog = await openDialog()
  await dialog.getByRole('radio', { name: 'Merge this there' }).click()
  await dialog.getByText('Commits of marnu/apples that come into main: 1.').waitFor()
  await dialog.getByRole('button', { name: 'Merge', exact: true }).click()
  await page.getByText('marnu/apples is merged into main.').waitFor()
  expect(fs.readFileSync(path.join(project, 'apples.txt'), 'utf8')).toBe('green\n')
  expect(git(project, 'status', '--porcelain')).toBe('?? notes.txt\n')

  // Both branches now change `plants.txt` in different ways, so the rebase must run into a
  // conflict. `commit -a` takes up tracked files only, which leaves `notes.txt` out.
  for (const [folder, content] of [
    [project, 'oak\n'],
    [worktree, 'elm\n'],
  ] as const) {
    fs.writeFileSync(path.join(folder, 'plants.txt'), content)
    git(folder, 'commit', '-qam', content)
  }
  const before = git(worktree, 'rev-parse', 'HEAD')
  dialog = await openDialog()
  await dialog.getByRole('radio', { name: 'Rebase' }).click()
  await dialog.getByRole('button', { name: 'Rebase', exact: true }).click()
  await dialog.getByRole('alert').getByText('plants.txt').waitFor()
  // An unchanged HEAD alone would not do, as a rebase that stopped halfway could leave changed
  // files behind. The status shows that the folder is clean as well.
  expect([git(worktree, 'rev-parse', 'HEAD'), git(worktree, 'status')]).toEqual([
    before,
    expect.stringContaining('nothing to commit'),
  ])
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Hide right sidebar' }).click()
  await model.close()
})

test('two agents work side by side on one repository, and the user reviews, commits and merges what both did', async () => {
  // Each ends only when the other one has begun.
  const paint = (thing: string, colour: string, other: string) =>
    bash(
      `paint the ${thing}`,
      `touch ../${thing}; until test -e ../${other}; do sleep 0.1; done; echo ${colour} > ${thing}.txt`,
    )
  // The door's command makes `../door` and waits for `../wall`; the wall's does the reverse. The
  // marks lie in the folder above the worktree, where both can see them. If the app ran one agent
  // after the other, the first would wait without end and the test would run into its time limit.
  const model = await modelServer([
    paint('door', 'red', 'wall'),
    paint('wall', 'blue', 'door'),
    { toolResult: /./, answer: { text: 'It is painted.' } },
  ])
  const app = await openApp()
  const { page } = app
  const project = makeRepository(ownFolder(app, 'house'))
  await openSession(app, model, project)
  // The answer isn't awaited within the loop: the first agent can't finish before the second has
  // begun.
  for (const thing of ['door', 'wall']) {
    await openInWorktree(app, project, thing)
    await say(page, `paint the ${thing}`)
    await page.getByRole('button', { name: 'Allow', exact: true }).click()
  }
  await idle(page)

  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  for (const [thing, colour] of [
    ['wall', 'blue'],
    ['door', 'red'],
  ] as const) {
    // Choosing the conversation also decides which worktree the review shows. The wait for the
    // colour makes sure that the right changes are there before they are committed.
    await page.getByRole('treeitem', { name: `paint the ${thing}` }).click()
    const review = page.getByRole('region', { name: 'Review' })
    await review.getByText(colour, { exact: true }).waitFor()
    await review.getByRole('textbox', { name: 'Commit message' }).fill(`The ${thing} is ${colour}`)
    await review.getByRole('button', { name: 'Commit all' }).click()
    // The merge takes commits only, so everything has to be committed before the dialog opens.
    await review.getByText('Everything is committed').waitFor()
    await review.getByRole('button', { name: 'More options' }).click()
    await page.getByRole('menuitem', { name: 'Merge or rebase…' }).click()
    const dialog = page.getByRole('dialog', { name: 'Merge or rebase' })
    await dialog.getByRole('radio', { name: 'Merge this there' }).click()
    await dialog.getByRole('button', { name: 'Merge', exact: true }).click()
    await page.getByText(`marnu/${thing} is merged into main.`).waitFor()
  }
  // The empty string comes from the line break at the end of the log and sorts first; `first`
  // comes last because capitals sort before small letters. The commit made by the second merge is
  // left out, as main had moved on by then.
  expect(git(project, 'log', '--format=%s', '--no-merges').split('\n').sort()).toEqual([
    '',
    'The door is red',
    'The wall is blue',
    'first',
  ])
  // The folder of the worktrees lies within the project, yet the status has to stay empty, so git
  // must not see it as untracked.
  expect([fs.readdirSync(project).sort(), git(project, 'status', '--porcelain')]).toEqual([
    ['.git', '.marnu-worktrees', 'door.txt', 'plants.txt', 'wall.txt'],
    '',
  ])
  await page.getByRole('button', { name: 'Hide right sidebar' }).click()
  await model.close()
})

test('the files go back to before a turn, whatever has changed them', async () => {
  const model = await modelServer([
    bash('prune', 'sh prune.sh'),
    { toolResult: /./, answer: { text: 'It is pruned.' } },
  ])
  const app = await openApp()
  const { page } = app
  const project = makeRepository(ownFolder(app, 'hedge'))
  const file = (name: string) => path.join(project, name)
  // No list of changed files tells what a script does.
  const heap = 'for n in $(seq 12); do echo leaves > heap/leaves$n.txt; done; echo leaves > heap/leaves.txt'
  // The script deletes one file, changes another and makes a folder with thirteen new ones, so the
  // restore has to handle all three cases. The agent's command is just `sh prune.sh` and names
  // none of them.
  fs.writeFileSync(file('prune.sh'), `rm plants.txt; echo cut > mine.txt; mkdir heap; ${heap}\n`)
  // This file isn't committed, so git has no copy of it. It has no line break at its end, which
  // sets it apart from the `cut\n` that `echo` writes.
  fs.writeFileSync(file('mine.txt'), 'grown for years')
  await openSession(app, model, project)
  await say(page, 'prune')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('It is pruned.').waitFor()
  await idle(page)
  expect(fs.readFileSync(file('mine.txt'), 'utf8')).toBe('cut\n')

  await page
    .getByRole('article')
    .filter({ hasText: 'prune' })
    .first()
    .getByRole('button', { name: 'More actions' })
    .press('Enter')
  await page.getByRole('menuitem', { name: /Restore files from before this turn/ }).click()
  const question = page.getByRole('alertdialog')
  await question.getByText('heap/leaves.txt').waitFor()
  // Whoever can't restore yet is told that the list goes on.
  await question.getByRole('button', { name: 'More below' }).evaluate(async (button: HTMLElement) => {
    // The button stays only as long as there is more below. Running the loop inside the page keeps
    // check and click together, so the button can't vanish between them, and the wait for a frame
    // lets the page scroll and draw before the next look.
    while (button.isConnected) {
      button.click()
      await new Promise(requestAnimationFrame)
    }
  })
  await question.getByRole('button', { name: 'Restore' }).click()
  // The file may be missing for a moment while it is replaced, so its existence is checked before
  // it is read.
  const mineIs = (text: string) => fs.existsSync(file('mine.txt')) && fs.readFileSync(file('mine.txt'), 'utf8') === text
  // One condition for each kind of change: the deleted file is back, the new folder is gone, and
  // the changed file has its old text.
  await until(
    'the files to return',
    async () => fs.existsSync(file('plants.txt')) && !fs.existsSync(file('heap')) && mineIs('grown for years'),
  )
  await page.getByRole('button', { name: 'Undo' }).click()
  // Undo has to bring back all three changes of the script, the heap of new files included.
  await until(
    'the files to go',
    async () => !fs.existsSync(file('plants.txt')) && fs.existsSync(file('heap/leaves.txt')) && mineIs('cut\n'),
  )
  await model.close()
})

test('while the list of worktrees is damaged, the agent does not begin in the main folder instead', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  await openSession(app, model, makeRepository(ownFolder(app, 'meadow')))
  const list = path.join(app.dataDir, 'worktrees/registry.json')
  // Earlier tests in the shared app may have left a list. Its bytes are kept, or undefined if
  // there is none, so that the end can put back exactly what was there.
  const whole = fs.existsSync(list) ? fs.readFileSync(list) : undefined
  fs.mkdirSync(path.dirname(list), { recursive: true })
  // A lone brace is no valid JSON, as after a write that broke off.
  fs.writeFileSync(list, '{')

  await page.getByRole('link', { name: /New session/ }).click()
  await page.getByRole('button', { name: 'Fresh worktree' }).click()
  await page.getByRole('textbox', { name: 'What should the agent do?' }).click()
  await page.keyboard.type('mow it')
  await page.keyboard.press('Enter')
  await page.getByText(/the list of worktrees cannot be read/).waitFor()
  // The damaged file must stay as it is, since an empty list written over it would lose the
  // entries for good. An empty `requests` shows that no agent has begun anywhere.
  expect([fs.readFileSync(list, 'utf8'), model.requests]).toEqual(['{', []])

  // Without this, later work in the shared app would still meet the damaged list.
  if (whole) fs.writeFileSync(list, whole)
  else fs.rmSync(list)
  await page.getByRole('button', { name: 'Fresh worktree' }).click()
  await model.close()
})
