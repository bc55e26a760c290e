import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { type PublishedSkill, startHub } from '../src/main/skills/hub/testing'
import { startApp } from './support/app'

const SHOTS = process.env.SHOTS

const skill = (name: string, latestVersion: string, text: string, more: Partial<PublishedSkill> = {}) => ({
  name,
  latestVersion,
  displayName: name.replace(/^./, (first) => first.toUpperCase()).replaceAll('-', ' '),
  description: `Use it to ${name.replaceAll('-', ' ')}.`,
  authorName: 'Ann',
  publishedAt: new Date(Date.now() - 30 * 3_600_000).toISOString(),
  downloads: 1200,
  files: [
    {
      name: 'SKILL.md',
      content: `---\nname: ${name}\ndescription: Use it to ${name}\nallowed-tools: Bash(mv *)\n---\n${text}`,
    },
  ],
  ...more,
})

test('a skill is found in the hub, looked at, installed and updated', async () => {
  const hub = await startHub([
    skill('tidy-up', '1.0.0', 'Tidy up.', { category: 'order' }),
    skill('write-letters', '2.1.0', 'Dear all.', { category: 'office' }),
  ])
  const { page, dataDir } = await startApp()
  await page.evaluate(() => {
    location.hash = '#/settings?tab=skills'
  })
  await page.getByRole('region', { name: 'From Marnu' }).waitFor()
  const where = page.getByRole('radiogroup', { name: 'Where to look' })
  expect(await where.count()).toBe(0)
  const address = page.getByRole('region', { name: 'Skill hub' }).getByRole('textbox')
  await address.fill('http://hub.example')
  await page.keyboard.press('Enter')
  await page.getByText('An address begins with https://').waitFor()
  await address.fill(hub.url)
  await page.keyboard.press('Enter')
  await where.getByRole('radio', { name: 'Skill hub' }).click()
  await page.getByText('Write letters', { exact: true }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hub.png` })

  await page.getByRole('searchbox', { name: 'Search the skill hub' }).fill('tidy')
  await page.getByText('Write letters', { exact: true }).waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Install' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('allowed-tools: Bash(mv *)').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubSkill.png` })
  await dialog.getByRole('button', { name: 'Install' }).click()
  await page.getByText('Installed', { exact: true }).waitFor()
  if (SHOTS) {
    await page.emulateMedia({ colorScheme: 'dark' })
    await page.screenshot({ path: `${SHOTS}/hubDark.png` })
    await page.emulateMedia({ colorScheme: 'light' })
  }

  hub.skills[0] = skill('tidy-up', '1.1.0', 'Tidy well.')
  await page.reload()
  const yours = page.getByRole('region', { name: 'Your skills' })
  await yours.getByRole('button', { name: 'Update to 1.1.0' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubUpdate.png` })
  await dialog.getByRole('button', { name: 'Update' }).click()
  await yours.getByText('Version 1.1.0').waitFor()
  expect(await yours.getByRole('button', { name: /^Update to/ }).count()).toBe(0)
  expect(fs.readFileSync(path.join(dataDir, 'skills/kept/tidy-up/SKILL.md'), 'utf8')).toContain('Tidy well.')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubUpdated.png` })
  hub.close()
})
