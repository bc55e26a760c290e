/*
 * Lays out a project with instructions, a server, a skill and two subagents for Claude Code, then
 * checks how the settings show them and how they are carried over to Codex. The files are written
 * before the session opens on their folder. The preview comes before any writing, and the files on
 * disk are checked on both sides of the confirmation.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const sharedHost = sharedApp()

test('the user sees what the agents find in a project, and carries it over with the keyboard', async () => {
  const app = await sharedHost()
  const { page } = app
  const folder = ownFolder(app)
  const files = {
    'CLAUDE.md': 'Claude Code, be brief.',
    '.mcp.json': '{"mcpServers": {"notes": {"command": "notes", "env": {"KEY": "top-secret"}}}}',
    '.claude/skills/tidy/SKILL.md': '---\nname: tidy\ndescription: Tidies up after you\n---\nTidy.',
    '.claude/agents/critic.md': '---\nname: critic\ndescription: Finds faults\nmodel: opus\n---\nFind faults.',
    '.claude/agents/scout.md': '---\nname: scout\ndescription: Looks ahead\nmodel: kimi-k9\n---\nLook ahead.',
  }
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), text)
  }
  // No message is sent in this test, so there is nothing to script; the server only has to offer
  // its model.
  const model = await modelServer([])
  await openSession(app, model, folder)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=customizations'
  })
  const skills = page.getByRole('region', { name: 'Skills' })
  await skills.getByText('Tidies up after you').waitFor()
  await skills.getByText('.claude/skills/tidy').waitFor()
  const subagents = page.getByRole('region', { name: 'Subagents' })
  await subagents.getByText('No provider of yours has the model kimi-k9. You could use: scripted-model').waitFor()
  // Two subagents name a model, but only the one with `kimi-k9` may get the remark.
  expect(await subagents.getByText('No provider of yours').count()).toBe(1)
  expect(await page.getByRole('region', { name: 'MCP servers' }).innerText()).not.toContain('secret')

  await page.getByRole('radio', { name: 'Claude Code' }).focus()
  await page.keyboard.press('ArrowRight')
  await page.getByRole('button', { name: 'Preview' }).press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Carry over from Claude Code to Codex' })
  await dialog.getByText('critic comes without: model.').waitFor()
  await dialog.getByText('AGENTS.md', { exact: true }).click()
  await dialog.getByText('Codex, be brief.').waitFor()
  // The preview already shows the new text, with the name of the agent changed, while nothing has
  // been written yet.
  expect(fs.existsSync(path.join(folder, 'AGENTS.md'))).toBe(false)
  // The servers stay behind.
  await dialog.getByRole('checkbox', { name: '.mcp.json → .codex/config.toml' }).press('Space')
  const carryOver = dialog.getByRole('button', { name: 'Carry over' })
  // It counts only once the user could read what will be written.
  await carryOver.click({ trial: true })
  // The trial click made all the checks of a click without clicking, so this press is the first
  // that counts.
  await carryOver.press('Enter')
  await dialog.getByRole('button', { name: 'Done' }).press('Enter')

  await subagents.getByText('.codex/agents/critic.toml').waitFor()
  expect(fs.readFileSync(path.join(folder, 'AGENTS.md'), 'utf8')).toBe('Codex, be brief.')
  // With the box of the servers cleared there must be no `config.toml` beside the agents.
  expect(fs.readdirSync(path.join(folder, '.codex'))).toEqual(['agents'])
  await model.close()
})
