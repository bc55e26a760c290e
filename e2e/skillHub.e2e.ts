/*
 * Tests the skills tab of the settings against a small hub that runs inside the test. The first
 * test goes from entering the hub's address through searching and installing to an update; the
 * second signs in with a token, publishes a skill and sees it rejected. Both change hub.skills
 * while the app runs, which stands for what happens at the hub meanwhile. Results are checked on
 * the page, in the kept skill files and in what the hub recorded as published.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { type PublishedSkill, startHub } from '../src/main/skills/hub/hub.testing'
import { sharedApp } from './support/sharedApp'

/**
 * Names the folder for screenshots; some of them also switch the colour scheme to dark.
 */
const SHOTS = process.env.SHOTS
const openApp = sharedApp()

/**
 * Sets the hub address through the bridge, or clears it with null, and then moves to the skills
 * tab. The reload comes last, so that the page starts with the address already in place, whatever
 * an earlier test left on the shared app.
 */
async function openSkills(hubAddress: string | null) {
  const app = await openApp()
  await app.page.evaluate(async (address) => {
    await (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.skillhub.setAddress(address)
    location.hash = '#/settings?tab=skills'
  }, hubAddress)
  await app.page.reload()
  return app
}

/**
 * Builds a skill as the hub lists it. From 'tidy-up' come the display name 'Tidy up' and the
 * description 'Use it to tidy up.'. It counts as published 30 hours ago. `more` is spread last, so
 * it can replace any of these fields, the files included.
 */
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
  const { page, dataDir } = await openSkills(null)
  await page.getByRole('region', { name: 'From Marnu' }).waitFor()
  const where = page.getByRole('radiogroup', { name: 'Where to look' })
  // With no hub address there is only one place to look, so the choice between places must not be
  // offered.
  expect(await where.count()).toBe(0)
  const address = page.getByRole('region', { name: 'Skill hub' }).getByRole('textbox')
  // An address with plain http has to be refused with a hint before the real one is entered. The
  // hub of the test itself is accepted at the address it reports.
  await address.fill('http://hub.example')
  await page.keyboard.press('Enter')
  await page.getByText('An address begins with https://').waitFor()
  await address.fill(hub.url)
  await page.keyboard.press('Enter')
  await where.getByRole('radio', { name: 'Skill hub' }).click()
  await page.getByText('Write letters', { exact: true }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hub.png` })

  await page.getByRole('searchbox', { name: 'Search the skill hub' }).fill('tidy')
  // The search has to finish first: while both skills are listed, 'Install' would match more than
  // one button.
  await page.getByText('Write letters', { exact: true }).waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Install' }).click()
  const dialog = page.getByRole('dialog')
  // What the skill asks to be allowed has to be visible before the user confirms the install.
  await dialog.getByText('allowed-tools: Bash(mv *)').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubSkill.png` })
  await dialog.getByRole('button', { name: 'Install' }).click()
  await page.getByText('Installed', { exact: true }).waitFor()
  if (SHOTS) {
    await page.emulateMedia({ colorScheme: 'dark' })
    await page.screenshot({ path: `${SHOTS}/hubDark.png` })
    await page.emulateMedia({ colorScheme: 'light' })
  }

  // Puts version 1.1.0 in the place of 1.0.0 at the hub. The reload makes the page compare again
  // and offer the update.
  hub.skills[0] = skill('tidy-up', '1.1.0', 'Tidy well.')
  await page.reload()
  const yours = page.getByRole('region', { name: 'Your skills' })
  await yours.getByRole('button', { name: 'Update to 1.1.0' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubUpdate.png` })
  await dialog.getByRole('button', { name: 'Update' }).click()
  await yours.getByText('Version 1.1.0').waitFor()
  // Once the version is current, no further update may be offered. The file is read as well, since
  // the label alone would not prove that the text was replaced.
  expect(await yours.getByRole('button', { name: /^Update to/ }).count()).toBe(0)
  expect(fs.readFileSync(path.join(dataDir, 'skills/kept/tidy-up/SKILL.md'), 'utf8')).toContain('Tidy well.')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubUpdated.png` })
  hub.close()
})

test('a skill of the user is published, waits for its review, and stands beside those of the organisation', async () => {
  // The keys are the tokens the hub knows; the department is what the publish dialog later offers
  // as 'Sales'.
  const members = {
    'the-token': { name: 'Ann', membershipKind: 'org', departments: [{ id: 'sales', name: 'Sales' }] },
  }
  // Belongs to the organisation's catalogue, unlike 'tidy-up', and serves further down as a
  // pattern for the published entry.
  const ours = skill('greet-customers', '1.0.0', 'Say hello.', { catalogScope: 'team', ownerType: 'org' })
  const hub = await startHub([skill('tidy-up', '1.0.0', 'Tidy up.', { category: 'order' }), ours], members)
  const { page, dataDir } = await openSkills(hub.url)
  await page.evaluate(async () => {
    const { skills } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await skills.create({ name: 'write-offers', description: 'Writes offers', instructions: 'Be brief.' })
  })
  // Put in after the skill was created, so that publishing meets a file it has to leave out and
  // name in the dialog.
  fs.writeFileSync(path.join(dataDir, 'skills/kept/write-offers/.env'), 'KEY=secret')
  const connection = page.getByRole('region', { name: 'Skill hub' })
  const token = connection.getByRole('textbox', { name: 'Token' })
  // A wrong token comes first. It must be reported, and signing out must bring back the empty
  // state in which another can be entered.
  await token.fill('a-wrong-one')
  await page.keyboard.press('Enter')
  await connection.getByText('does not know this token').waitFor()
  await connection.getByRole('button', { name: 'Sign out' }).click()
  await connection.getByText('With it you publish skills').waitFor()
  await token.fill('the-token')
  await page.keyboard.press('Enter')
  await connection.getByText('You are Ann there.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubToken.png` })

  const yours = page.getByRole('region', { name: 'Your skills' })
  // Used twice: before publishing, and again afterwards, when the dialog has to notice that
  // nothing has changed.
  const openPublishing = async () => {
    await yours.getByRole('button', { name: 'More about “write-offers”' }).click()
    await page.getByRole('menuitem', { name: 'Publish…' }).click()
  }
  await openPublishing()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('stay here: .env').waitFor()
  await dialog.getByLabel('Name in the skill hub').fill('Write offers')
  await dialog.getByRole('checkbox', { name: 'Sales' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/publish.png` })
  await dialog.getByRole('button', { name: 'Publish', exact: true }).click()
  await page.getByText('“write-offers” is published').waitFor()
  // Ticking 'Sales' has to turn into a visibility limited to departments, with the id 'sales' and
  // not the shown name.
  expect(hub.published).toMatchObject([
    { name: 'write-offers', version: '1.0.0', visibility: 'DEPARTMENT_SCOPED', visibleSlugs: ['sales'] },
  ])
  await yours.getByText('Version 1.0.0').waitFor()
  await openPublishing()
  await dialog.getByText('is the same as yours').waitFor()
  if (SHOTS) {
    await page.emulateMedia({ colorScheme: 'dark' })
    await page.screenshot({ path: `${SHOTS}/publishDark.png` })
  }
  await dialog.getByRole('button', { name: 'Cancel' }).click()

  // Index 2 follows the two skills the hub began with. Fields of `ours` fill in what that entry
  // lacks, its own fields win over them, and the rejection with its finding is laid over both.
  hub.skills[2] = { ...ours, ...hub.skills[2], moderationStatus: 'rejected', findings: ['It promises too much.'] }
  await page.getByRole('radio', { name: 'Skill hub' }).click()
  const catalogue = page.getByRole('combobox', { name: 'Catalogue' })
  await catalogue.click()
  await page.getByRole('option', { name: 'My organization' }).click()
  await page.getByText('Greet customers', { exact: true }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubTeam.png` })
  await catalogue.click()
  await page.getByRole('option', { name: 'Published by me' }).click()
  // The organisation's skill has to vanish first, since the list of the previous catalogue may
  // still be showing.
  await page.getByText('Greet customers', { exact: true }).waitFor({ state: 'detached' })
  // Anchored at the end only, so other text may stand before the status.
  await page.getByText(/Rejected$/).waitFor()
  await page.getByRole('button', { name: 'View' }).click()
  await dialog.getByText('It promises too much.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/hubRejected.png` })
  hub.close()
})
