/*
 * Works with the file panel through the window and compares what it shows with what lies on disk.
 * `startWithFiles` lays out a project, opens a session in it with the panel beside it, and returns
 * helpers that read and write past the app, as another program would. The tests wait for rows,
 * texts and focus before they go on, because the panel learns of changes on disk in its own time
 * and keys go to whatever has the focus. Tests that close, kill or restart the app use a home of
 * their own; the others work in the shared app.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer, type Rule } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { showRightSidebar } from './support/window'

// The files of a session beside its conversation: the real window, the real disk.

async function openPanel(page: Page): Promise<void> {
  await showRightSidebar(page)
  await page.getByRole('tab', { name: 'Files' }).click()
}

const openApp = sharedApp()

/** Who ends the app names a home, and gets an app there. */
async function startWithFiles(files: Readonly<Record<string, string>>, home?: string, rules: readonly Rule[] = []) {
  const app = home === undefined ? await openApp() : await startApp({ home })
  const project = ownFolder(app)
  // A name may contain folders, such as `deep/down/long.txt`. With `recursive` they are made as
  // needed, and one that exists already is no error.
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(project, name)), { recursive: true })
    fs.writeFileSync(path.join(project, name), text)
  }
  const model = await modelServer([...rules])
  await openSession(app, model, project)
  await openPanel(app.page)
  // Without `exact`, a name would also match rows that merely contain it.
  const row = (name: string) => app.page.getByRole('treeitem', { name, exact: true })
  const read = (name: string) => fs.readFileSync(path.join(project, name), 'utf8')
  const write = (name: string, text: string) => fs.writeFileSync(path.join(project, name), text)
  return { app, page: app.page, project, model, row, read, write }
}

/**
 * The name of the file is part of the label, so finding the editor also shows which file is open.
 */
const editor = (page: Page, name: string) => page.getByRole('textbox', { name: `Text of ${name}` })

test('the keyboard alone finds, makes, names and removes files', async () => {
  const { page, project, model, row } = await startWithFiles({ 'src/app.ts': 'one', 'notes.txt': 'two' })
  await row('notes.txt').waitFor()
  await page.getByRole('tree', { name: 'Files of the session' }).focus()
  // Home goes to the first row, the folder `src`. The first ArrowRight opens it, the second steps
  // to `app.ts` inside, and F2 then has to ask for the new name of just that file.
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowRight')
  await row('app.ts').waitFor()
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('F2')
  // Keys go to the focused element, so typing has to wait until the field has the focus and not
  // just until it is there.
  await page.getByRole('textbox', { name: 'New name of app.ts' }).and(page.locator(':focus')).waitFor()
  // Only the part before the ending is replaced: typing "main" turns `app.ts` into `main.ts`.
  await page.keyboard.type('main')
  await page.keyboard.press('Enter')
  await row('main.ts').waitFor()
  expect(fs.readdirSync(path.join(project, 'src'))).toEqual(['main.ts'])

  // A name that is taken stays with its owner.
  fs.writeFileSync(path.join(project, 'src/taken.ts'), 'mine')
  await row('taken.ts').waitFor()
  await page.keyboard.press('F2')
  await page.getByRole('textbox', { name: 'New name of main.ts' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('taken')
  await page.keyboard.press('Enter')
  await page.getByText('“taken.ts” exists already').waitFor()
  // After the refusal the tree has the focus again, with `main.ts` still chosen; the Delete below
  // relies on that.
  await page.getByRole('tree', { name: 'Files of the session' }).and(page.locator(':focus')).waitFor()
  expect(fs.readFileSync(path.join(project, 'src/taken.ts'), 'utf8')).toBe('mine')

  await page.keyboard.press('Delete')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Move to trash' }).press('Enter')
  await row('main.ts').waitFor({ state: 'detached' })
  expect(fs.readdirSync(path.join(project, 'src'))).toEqual(['taken.ts'])
  await model.close()
})

test('after a click beside the conversation, letters go to the message; from the keyboard they find a file', async () => {
  const { page, model, row } = await startWithFiles({ 'src/app.ts': 'one', 'notes.txt': 'two' })
  const message = page.getByRole('main').getByRole('textbox')
  await row('src').click()
  // The row was chosen with the mouse, so the letters go to the message and don't search the tree.
  await page.keyboard.type('not')
  expect(await message.innerText()).toBe('not')
  await page.getByRole('tab', { name: 'Files' }).click()
  await page.keyboard.type('now')
  // A click on the tab changes nothing about that; the letters are added to those already there.
  expect(await message.innerText()).toBe('notnow')
  await row('src').click()
  // One key that moves through the tree is enough to turn the letters into a search. "not" now
  // finds `notes.txt`, and the message stays as it was.
  await page.keyboard.press('Home')
  await page.keyboard.type('not')
  await page.keyboard.press('Enter')
  await editor(page, 'notes.txt').waitFor()
  expect(await message.innerText()).toBe('notnow')
  await model.close()
})

test('what is written is saved, follows the disk, and never replaces the work of others unasked', async () => {
  // The line ends with `\r\n`, which saving has to keep. The cursor goes to the empty last line,
  // so the expected text is `const a = 1\r\n// mine`.
  const { page, model, row, read, write } = await startWithFiles({ 'a.ts': 'const a = 1\r\n', 'b.ts': 'b' })
  await row('a.ts').click()
  const text = editor(page, 'a.ts')
  await text.click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type('// mine')
  await page.keyboard.press('Control+s')
  await until('the saved text', async () => read('a.ts') === 'const a = 1\r\n// mine')

  // Nothing is unsaved at this point, so the editor may take over the new text without a question.
  write('a.ts', 'by an agent\r\n')
  await text.getByText('by an agent').waitFor()
  await page.keyboard.type('mine ')
  // Now there is unsaved text, and the same kind of change may only bring a notice.
  write('a.ts', 'by an agent again\r\n')
  await page.getByText('This file has changed on disk').waitFor()
  await page.keyboard.press('Control+s')
  const question = page.getByRole('alertdialog')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await question.waitFor({ state: 'detached' })
  // After Cancel the text of the other writer still stands on disk. Only Replace, below, may
  // overwrite it.
  expect(read('a.ts')).toBe('by an agent again\r\n')
  await page.keyboard.press('Control+s')
  await question.getByRole('button', { name: 'Replace' }).click()
  await until('the replaced text', async () => read('a.ts').includes('mine '))
  await model.close()
})

test('a table of a Markdown file is edited as a grid', async () => {
  const table = '| Place | High |\n| --- | --- |\n| Brest | 04:12 |\n'
  const { page, model, row, read } = await startWithFiles({ 'tides.md': `# Tides\n\n${table}` })
  await row('tides.md').click()
  await page.getByRole('cell', { name: 'Brest' }).click()
  // The header counts as row 1 and the line of dashes doesn't count, so Brest stands in row 2.
  await page.getByRole('textbox', { name: 'Row 2, column 1' }).and(page.locator(':focus')).waitFor()
  // A bar would end the cell in Markdown, so it has to be saved as `\|`.
  await page.keyboard.type(' | Kiel')
  await page.keyboard.press('Tab')
  // The first Tab goes to column 2; the second leaves the last cell of the table and adds row 3.
  await page.keyboard.press('Tab')
  await page.getByRole('textbox', { name: 'Row 3, column 1' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Emden')
  await page.keyboard.press('Control+s')
  await until('the saved table', async () => read('tides.md').includes('Emden'))
  // `slice(2)` drops the heading and the empty line after it. The cell that was left empty is
  // still written, and the last empty string comes from the final line break.
  expect(read('tides.md').split('\n').slice(2)).toEqual([
    '| Place | High |',
    '| --- | --- |',
    '| Brest \\| Kiel | 04:12 |',
    '| Emden |     |',
    '',
  ])
  await model.close()
})

test('a sign that turns the name of a file is seen', async () => {
  // U+202E makes the letters after it run from right to left: `gnp.exe` would be seen as
  // `exe.png`, and the program would pass for a picture. So the sign itself has to be shown in the
  // row, the heading and the tab.
  const { page, model, row } = await startWithFiles({ 'photo\u202Egnp.exe': 'no picture' })
  await row('photo⟦U+202E⟧gnp.exe').click()
  await page.getByRole('heading', { name: 'photo⟦U+202E⟧gnp.exe' }).waitFor()
  await page.getByRole('tab', { name: 'photo⟦U+202E⟧gnp.exe' }).waitFor()
  await model.close()
})

test('text that isn’t saved outlives a crash, and is asked about before another file opens', async () => {
  const home = freshHome()
  const { app, page, row, read } = await startWithFiles({ 'a.txt': 'old', 'b.txt': 'b' }, home)
  await row('a.txt').click()
  await editor(page, 'a.txt').click()
  await page.keyboard.type(' and precious')
  // Nothing on the page tells when the unsaved text has been put aside, so the test gives it a
  // second before the app is killed.
  await page.waitForTimeout(1000)
  await app.kill()
  // The text was kept somewhere else; the file itself must not change without a save.
  expect(read('a.txt')).toBe('old')

  const again = await startApp({ home })
  await openPanel(again.page)
  await editor(again.page, 'a.txt').getByText('old and precious').waitFor()
  await again.page.getByText('Your unsaved changes are back.').waitFor()
  // Leaving the file and opening it again must not lose the text that was brought back.
  await again.page.getByRole('button', { name: 'Back to the files' }).click()
  await again.page.getByRole('treeitem', { name: 'a.txt', exact: true }).click()
  await editor(again.page, 'a.txt').getByText('old and precious').waitFor()
  await again.page.keyboard.press('Control+s')
  await until('the saved text', async () => read('a.txt') === 'old and precious')
})

test('finds files by name and by text, and leads to the line', async () => {
  const lines = Array.from({ length: 300 }, (_, line) => `line ${line + 1}`).join('\n')
  const { page, model, row } = await startWithFiles({ 'deep/down/long.txt': lines, 'tide.ts': 'none' })
  await row('tide.ts').waitFor()
  const field = page.getByRole('searchbox', { name: 'Search files' })
  await field.fill('line 250')
  await page.getByText('1 match in 1 file').waitFor()
  await field.press('Enter')
  // Enter moves the focus from the field to the results, where the arrow keys work.
  await page.getByRole('tree', { name: 'Search results' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await editor(page, 'long.txt').getByText('line 250', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Back to the files' }).click()
  // The text of `tide.ts` is "none", so it can only be found by its name.
  await field.fill('tide')
  await row('tide.ts').waitFor()
  await model.close()
})

test('a diagram of draw.io is drawn, follows the disk, and is shown as text where it is none', async () => {
  const diagram = (label: string) => {
    // The third cell is left open here. Its size goes inside it, and the closing tag follows in
    // `graph`.
    const cells = `<mxCell id="0"/><mxCell id="1" parent="0"/><mxCell id="2" value="${label}" vertex="1" parent="1">`
    const size = '<mxGeometry x="10" y="10" width="120" height="60" as="geometry"/>'
    const graph = `<mxGraphModel><root>${cells}${size}</mxCell></root></mxGraphModel>`
    return `<mxfile><diagram name="One">${graph}</diagram></mxfile>`
  }
  const { page, model, row, write } = await startWithFiles({ 'plan.drawio': diagram('Greenhouse') })
  await row('plan.drawio').click()
  // A frame locator is looked up anew at each use, so it still works if the frame is loaded again
  // after a change on disk.
  const frame = page.frameLocator('iframe[title="plan.drawio"]')
  await frame.getByText('Greenhouse').waitFor()
  write('plan.drawio', diagram('Shed'))
  await frame.getByText('Shed').waitFor()
  // Text that breaks off in the middle, as when a file is read while it is being written.
  write('plan.drawio', 'half a diagr')
  await page.getByText('This diagram can’t be drawn').waitFor()
  await page.getByRole('button', { name: 'Show text' }).last().click()
  await editor(page, 'plan.drawio').getByText('half a diagr').waitFor()
  await model.close()
})

test('a file that is dragged into the conversation goes with the next message', async () => {
  const { page, model, row } = await startWithFiles({ 'a.txt': 'a' })
  await row('a.txt').dragTo(page.getByRole('main').getByRole('textbox'))
  await page.locator('[data-attachment]').getByText('a.txt').waitFor()
  // A lone line break is what the empty field reads as: the file has become an attachment and left
  // no text behind.
  expect(await page.getByRole('main').getByRole('textbox').innerText()).toBe('\n')
  await model.close()
})

test('a file that is named in an answer opens beside it, at its line', async () => {
  const lines = Array.from({ length: 300 }, (_, line) => `line ${line + 1}`).join('\n')
  const rules = [{ user: 'where', answer: { text: 'Look at `src/long.txt:250`.' } }]
  const { page, model, row } = await startWithFiles({ 'src/long.txt': lines }, undefined, rules)
  // Waits until the panel has listed the folder, before the answer leads to a file in it.
  await row('src').waitFor()
  await say(page, 'where')
  // The path with its line number, given as code in the answer, becomes a button.
  await page.getByRole('log').getByRole('button', { name: 'src/long.txt:250' }).click()
  await editor(page, 'long.txt').getByText('line 250', { exact: true }).waitFor()
  await model.close()
})

test('text that isn’t saved goes with its file to another name', async () => {
  const { page, model, row, read } = await startWithFiles({ 'src/a.txt': 'old' })
  await row('src').click()
  await row('a.txt').click()
  await editor(page, 'a.txt').click()
  await page.keyboard.type(' and new')
  await page.getByRole('button', { name: 'Back to the files' }).click()
  // Renames the folder and not the file, so the unsaved text has to follow from `src/a.txt` to
  // `lib/a.txt`.
  await row('src').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.getByRole('textbox', { name: 'New name of src' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('lib')
  await page.keyboard.press('Enter')
  await row('lib').waitFor()
  await row('lib').click()
  await row('a.txt').click()
  await editor(page, 'a.txt').getByText('old and new').waitFor()
  await page.keyboard.press('Control+s')
  // Saving has to go to the new place, although the text was typed under the old one.
  await until('the saved text', async () => read('lib/a.txt') === 'old and new')
  await model.close()
})

const tabNames = (page: Page) => page.getByRole('tablist', { name: 'Right sidebar' }).getByRole('tab').allInnerTexts()

/**
 * The row of the file has to be in sight, so the tab with the files must be shown first. Returns
 * once the editor is there.
 */
async function openInNewTab(page: Page, file: string): Promise<void> {
  await page.getByRole('treeitem', { name: file, exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new tab' }).click()
  await editor(page, file).waitFor()
}

test('a session keeps its tabs as the user has put them, and closes none with unsaved text unasked', async () => {
  const home = freshHome()
  const { app, page, read, project } = await startWithFiles({ 'a.txt': 'one', 'b.txt': 'two' }, home)
  const tab = (name: string) => page.getByRole('tab', { name })
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Resources' }).click()
  await tab('Files').click()
  await openInNewTab(page, 'a.txt')
  await editor(page, 'a.txt').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' more')
  await tab('Files').first().click()
  await openInNewTab(page, 'b.txt')
  expect(await tabNames(page)).toEqual(['Review', 'Files', 'Resources', 'a.txt', 'b.txt'])

  // The drop point lies 60 pixels into the tab, so that Review lands behind Resources. The order
  // is then Files, Resources, Review, which puts Review at index 2.
  await tab('Review').dragTo(tab('Resources'), { targetPosition: { x: 60, y: 10 } })
  await until('the tab in its new place', async () => (await tabNames(page))[2] === 'Review')
  // Moves `b.txt` one place to the left, before `a.txt`. Delete then closes Resources, and the
  // focus passes to its neighbour Review.
  await tab('b.txt').press('Control+Shift+PageUp')
  await tab('Resources').press('Delete')
  await tab('Review').and(page.locator(':focus')).waitFor()
  expect(await tabNames(page)).toEqual(['Files', 'Review', 'b.txt', 'a.txt'])

  // For a long text it takes the room of the conversation, until that is wanted again.
  await page.getByRole('button', { name: 'Cover the conversation' }).click()
  // While it is covered, the conversation is inert, so neither the keyboard nor the mouse reaches
  // what lies beneath.
  await page.locator('[inert]').getByRole('main').waitFor()
  await page.getByRole('button', { name: 'Show the conversation again' }).click()
  await page.locator('[inert]').waitFor({ state: 'detached' })

  // Its text is out of sight, but not forgotten.
  const question = page.getByRole('dialog', { name: 'Save your changes first?' })
  // A middle click closes a tab without showing it first, so the question has to come for a text
  // that isn't on screen.
  await tab('a.txt').click({ button: 'middle' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  await question.waitFor({ state: 'detached' })
  await tab('a.txt').click()
  await editor(page, 'a.txt').getByText('one more').click()
  await page.keyboard.press('Control+Shift+W')
  // The text has to be on disk by the time the tab has gone, which is what the next two steps
  // check.
  await question.getByRole('button', { name: 'Save and close' }).click()
  await tab('a.txt').waitFor({ state: 'detached' })
  expect(read('a.txt')).toBe('one more')
  await app.quit()

  // Deleted while the app is off. The tab must come back all the same, still selected, and say
  // what has happened.
  fs.rmSync(path.join(project, 'b.txt'))
  const { page: again } = await startApp({ home })
  await again.getByRole('tab', { name: 'b.txt', selected: true }).waitFor()
  await again.getByText('This file is no longer there').waitFor()
  expect(await tabNames(again)).toEqual(['Files', 'Review', 'b.txt'])
})

test('two windows of a session have the same tabs and the same unsaved text', async () => {
  const { app, page, model, read } = await startWithFiles({ 'a.txt': 'one' })
  await page
    .getByRole('tree', { name: 'Sessions' })
    .getByRole('treeitem', { selected: true })
    .click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  // The new window passes through a page at `/boot` first. It is taken only when it has left that,
  // since the panel can't be opened before.
  const second = await until('the second window', async () =>
    app.pages().find((one) => one.url().includes('secondaryWindow=1') && !one.url().includes('/boot')),
  )
  await openPanel(second)
  // Opened in the first window only; the second has to show the tab without being told.
  await openInNewTab(page, 'a.txt')
  await second.getByRole('tab', { name: 'a.txt' }).click()
  await editor(page, 'a.txt').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' two')
  // Unsaved text crosses over in both directions: the second window adds to what the first has
  // typed, and the first sees the addition.
  await editor(second, 'a.txt').getByText('one two').click()
  await second.keyboard.press('Control+End')
  await second.keyboard.type(' three')
  await editor(page, 'a.txt').getByText('one two three').waitFor()
  await second.keyboard.press('Control+s')
  await until('the saved text', async () => read('a.txt') === 'one two three')
  // Closing the tab in one window closes it in the other.
  await second.getByRole('tab', { name: 'a.txt' }).press('Delete')
  await page.getByRole('tab', { name: 'a.txt' }).waitFor({ state: 'detached' })
  await model.close()
})

test('the sidebar goes into a window of its own with all that was written, and comes back', async () => {
  const home = freshHome()
  const rules = [{ user: 'where', answer: { text: 'Look at `src/b.txt:2`.' } }]
  const files = { 'a.txt': 'one', 'src/b.txt': 'first\nsecond' }
  const { app, page, row } = await startWithFiles(files, home, rules)
  // Takes the app as an argument, because the same window is looked for again after the restart.
  const sidebarOf = (from: typeof app) =>
    until('the window of the sidebar', async () => from.pages().find((one) => one.url().includes('sidebarWindow=1')))
  await row('a.txt').click()
  await editor(page, 'a.txt').click()
  await page.keyboard.press('Control+End')
  // Left unsaved on purpose: the text has to move into the new window and be saved from there.
  await page.keyboard.type(' two')
  await page.getByRole('button', { name: 'Open in a window of its own' }).click()
  const sidebar = await sidebarOf(app)
  await page.getByRole('complementary', { name: 'Right sidebar' }).waitFor({ state: 'detached' })
  await editor(sidebar, 'a.txt').getByText('one two').click()
  await sidebar.keyboard.press('Control+s')

  // What the conversation leads to opens there.
  await say(page, 'where')
  await page.getByRole('log').getByRole('button', { name: 'src/b.txt:2' }).click()
  await editor(sidebar, 'b.txt').getByText('second').waitFor()
  await app.quit()

  const again = await startApp({ home })
  // The app was quit with the sidebar in its own window, so the next start has to open that window
  // again, with the file last shown.
  const second = await sidebarOf(again)
  await editor(second, 'b.txt').getByText('second').waitFor()
  await second.getByRole('button', { name: 'Back to the main window' }).click()
  await editor(again.page, 'b.txt').getByText('second').waitFor()
  // With the sidebar back in its place, the main window is the only one left.
  await until('the window to close', async () => again.pages().length === 1)
})
