/*
 * Checks that skills kept by the app reach every kind of agent, and that they can be taken over
 * from an agent's own folder. The first test writes a skill in the settings, calls it from each
 * agent and then switches skills off, judging by the last request the model server received. The
 * second imports a skill, renames it, links it for terminals, updates it and removes it, judging
 * by files in the home and data folders. Both prepare the home before the app starts.
 */
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

/**
 * Puts the folder of the codex program on the PATH, so that the app started with it can find that
 * agent.
 */
const env = { PATH: pathWith(path.dirname(codexProgram)) }
const SHOTS = process.env.SHOTS

/**
 * Changes the address inside the running page and waits for a region of the tab, so callers can go
 * on at once. It is used again after conversations, which leave the page elsewhere.
 */
async function openSettings(page: Page): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=skills'
  })
  await page.getByRole('region', { name: 'From Marnu' }).waitFor()
}

test('one skill of the app serves all three agents, and none gets what is switched off', async () => {
  const home = freshHome()
  installPi(home)
  // Two skills in the agents' own folders, one under .claude and one under .agents. They show that
  // switching off also works for skills the app does not keep itself.
  const own = { 'tidy-up': '.claude/skills/tidy-up', 'peek-in': '.agents/skills/peek-in' }
  for (const [name, folder] of Object.entries(own)) {
    fs.mkdirSync(path.join(home, folder), { recursive: true })
    const text = `---\nname: ${name}\ndescription: Does the ${name}\n---\nHow to ${name}.`
    fs.writeFileSync(path.join(home, folder, 'SKILL.md'), text)
  }
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  // Which answer comes depends on the user's text: 'Ann' for the round with skills on, 'who is
  // there' for the round with them off.
  const model = await modelServer([
    { user: /who is there/, answer: { text: 'Nobody.' } },
    { user: /Ann/, answer: { text: 'Hello Ann!' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  const providerId = await addProviderForAll(page, model)
  // A function, since the latest request is a different one after each message. It searches the
  // whole body as text, wherever an agent puts its skills.
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body)

  await openSettings(page)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skills.png` })
  await page.getByRole('button', { name: 'Write skill' }).click()
  const dialog = page.getByRole('dialog')
  // The name is typed with a space and capitals, and is expected in the list as 'wave-hello'.
  await dialog.getByLabel('Name', { exact: true }).fill('Wave Hello')
  await dialog.getByLabel('When to use it').fill('Greets people: whenever somebody comes')
  await dialog.getByLabel('Instructions').fill('Lift the left hand and say the name.')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skillWritten.png` })
  // Escape with unsaved text must ask first. Cancelling that question has to leave the dialog open
  // with its fields filled, or the Save below would have nothing to press.
  await page.keyboard.press('Escape')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  const yours = page.getByRole('region', { name: 'Your skills' })
  await yours.getByText('wave-hello').waitFor()

  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId)
    await say(page, '/wave-hello Ann')
    await page.getByText('Hello Ann!').waitFor({ timeout: 60_000 })
    // The user typed only '/wave-hello Ann', so the instructions can be in the request only if the
    // agent got the skill. The second argument names the agent in a failure.
    expect(lastRequest(), agentKind).toContain('Lift the left hand')
    expect(lastRequest(), agentKind).toContain('office-documents')
    await idle(page)
    await page.getByRole('main').getByRole('textbox').click()
    // '/off' is typed but not sent; it narrows the command list to where 'office-documents' has to
    // appear, marked as coming from the app.
    await page.keyboard.type('/off')
    const named = page.getByRole('listbox', { name: 'Commands' }).getByRole('option', { name: '/office-documents' })
    await named.getByText('Marnu', { exact: true }).waitFor()
  }

  await openSettings(page)
  await yours.getByRole('button', { name: 'More about “wave-hello”' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  // One use for each of the three agents in the loop above.
  await dialog.getByText('Used 3 times in the last 30 days').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skillUse.png` })
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  for (const name of ['wave-hello', 'tidy-up', 'peek-in', 'office-documents']) {
    await page.getByRole('switch', { name }).click()
    // Waits until the switch is seen to be off, so the new sessions do not start before the change
    // has taken hold.
    await page.getByRole('switch', { name, checked: false }).waitFor()
  }
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skillsOff.png` })
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId)
    await say(page, 'who is there?')
    await page.getByText('Nobody.').waitFor({ timeout: 60_000 })
    // 'scheduled-work' was left on. Finding it shows that skills are still passed on, so the
    // absence of the other four means something.
    expect(lastRequest(), agentKind).toContain('scheduled-work')
    expect(lastRequest(), agentKind).not.toMatch(/wave-hello|tidy-up|peek-in|office-documents/)
    await idle(page)
  }
  // The app must not leave its own skills in the agent's folder: only the one put there at the
  // start remains.
  expect(fs.readdirSync(path.join(home, '.claude/skills'))).toEqual(['tidy-up'])
  await model.close()
  // Six starts of agents.
}, 240_000)

test('a skill is imported from the folder of one agent, renamed, linked for terminals, updated and removed', async () => {
  const home = freshHome()
  // The original in the agent's folder. It is changed later to offer an update, and has to outlive
  // the removal of the imported copy.
  const source = path.join(home, '.claude/skills/tidy-up/SKILL.md')
  fs.mkdirSync(path.dirname(source), { recursive: true })
  fs.writeFileSync(source, '---\nname: tidy-up\ndescription: Tidies\nallowed-tools: Bash(mv *)\n---\nTidy up.')
  const { page, dataDir } = await startApp({ home })
  await openSettings(page)
  await page.getByRole('button', { name: 'More about “tidy-up”' }).click()
  await page.getByRole('menuitem', { name: 'Import for all agents' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('allowed-tools: Bash(mv *)').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skillImport.png` })
  await dialog.getByRole('button', { name: 'Import' }).click()
  const yours = page.getByRole('region', { name: 'Your skills' })
  // Opens the menu of one of the user's skills and picks an entry. The role matters because 'Use
  // in terminals, too' is a checkbox entry, which a search for 'menuitem' would not find.
  const choose = async (name: string, entry: string, role: 'menuitem' | 'menuitemcheckbox' = 'menuitem') => {
    await yours.getByRole('button', { name: `More about “${name}”` }).click()
    await page.getByRole(role, { name: entry }).click()
  }

  await choose('tidy-up', 'Edit')
  // This name belongs to a skill of the app, so saving has to fail and keep the dialog open for
  // another name.
  await dialog.getByLabel('Name', { exact: true }).fill('office-documents')
  await dialog.getByLabel('Instructions').fill('Tidy my way.')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.getByText('Another skill has this name.').waitFor()
  await dialog.getByLabel('Name', { exact: true }).fill('order')
  await page.keyboard.press('Enter')
  await yours.getByText('order', { exact: true }).waitFor()

  await choose('order', 'Use in terminals, too', 'menuitemcheckbox')
  await yours.getByText('In terminals, too').waitFor()
  // Reading SKILL.md through both paths shows that they lead to the edited text, not to the one
  // that was imported.
  const links = ['.claude/skills/order', '.agents/skills/order'].map((link) => path.join(home, link))
  for (const link of links) expect(fs.readFileSync(path.join(link, 'SKILL.md'), 'utf8')).toContain('Tidy my way.')

  // The source now asks for 'rm *' where it had 'mv *'. With the edit made above, the update has
  // two things to ask about.
  fs.writeFileSync(source, fs.readFileSync(source, 'utf8').replace('mv *', 'rm *'))
  await choose('order', 'Update from its source')
  // The questions come one after the other: first the new permission, then the loss of the user's
  // own changes. Filtering by text keeps the second click from landing on the first question.
  for (const said of ['allowed-tools: Bash(rm *)', 'Replace your changes to “order”?']) {
    const question = page.getByRole('alertdialog').filter({ hasText: said })
    await question.getByRole('button', { name: 'Update from its source' }).click()
  }
  await page.getByText('“order” is up to date').waitFor()
  // The text of the source is back in place of 'Tidy my way.', while the skill keeps its new name.
  expect(fs.readFileSync(path.join(dataDir, 'skills/kept/order/SKILL.md'), 'utf8')).toContain('Tidy up.')
  if (SHOTS) {
    await page.emulateMedia({ colorScheme: 'dark' })
    await page.screenshot({ path: `${SHOTS}/skillsDark.png` })
  }

  await choose('order', 'Remove')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await page.getByText('No skills of your own yet').waitFor()
  // lstat looks at the link itself, so a link whose target is gone would still be found. With
  // throwIfNoEntry off, a missing path gives undefined and drops out of the list.
  expect(links.filter((link) => fs.lstatSync(link, { throwIfNoEntry: false }))).toEqual([])
  expect(fs.existsSync(source)).toBe(true)
})
