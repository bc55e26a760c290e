/*
 * Fills the voice dictionary by hand, from a file and by learning, and checks that it survives a
 * kill of the app. The app and the test work on the same file in turn: while the app is down, the
 * test opens the dictionary itself to play the part that learns. Later steps count on the words of
 * the earlier ones, so their order matters.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createVoiceDictionary } from '../src/main/voice/dictionary'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { freshHome, startApp } from './support/app'

test('names are added, imported and corrected; a kill loses none; what was learned is taken back for good', async () => {
  const speech = await speechServer()
  const home = freshHome()
  const list = path.join(home, 'names.csv')
  const words = Array.from({ length: 20 }, (_, index) => `Word ${index}`)
  fs.writeFileSync(list, ['Pelim', 'Åsa', 'Åsa', '"Smith, Jo"', 'a'.repeat(121), ...words].join('\r\n'))
  const app = await startApp({ home })
  const { page } = app
  await page.getByText('Settings', { exact: true }).click()
  await page.getByRole('button', { name: 'Show all' }).click()
  await page.getByRole('tab', { name: 'Voice' }).click()
  const dialog = page.getByRole('dialog')
  await page.getByRole('button', { name: 'Set up…' }).click()
  await dialog.getByText('Your own server').click()
  await dialog.getByLabel('Address').fill(speech.address)
  await dialog.getByLabel('Model').fill('tones')
  await dialog.getByRole('button', { name: 'Connect' }).click()

  await page.getByRole('button', { name: 'Add a word…' }).click()
  await dialog.getByLabel('Name or word').fill('Pelim')
  // One spelling a line; the list shows them joined by commas.
  await dialog.getByLabel('Often heard as').fill('pay limb\npelican')
  await dialog.getByRole('button', { name: 'Save' }).click()
  const dictionary = page.getByRole('listbox', { name: 'Dictionary' })
  await dictionary.getByText('heard as pay limb, pelican').waitFor()

  // Hands the file straight to the input, so no file dialog of the system opens.
  await page.locator('input[type=file]').setInputFiles(list)
  await dialog.getByText('22 words were added.').waitFor()
  expect(await dialog.getByRole('listitem').allInnerTexts()).toEqual([
    '1 was there already.',
    '1 line repeats a word.',
    '1 is longer than 120 characters.',
  ])
  await page.keyboard.press('Enter')
  // The search finds the entry by what it is heard as, since “pelican” isn't part of its name.
  await page.getByLabel('Search the dictionary').fill('pelican')
  await dictionary.getByText('Pelim').click()
  // “Åsa” came with the import, so the change is refused. The dialog stays open with the entry,
  // and the next name corrects it.
  await dialog.getByLabel('Name or word').fill('Åsa')
  await page.keyboard.press('Enter')
  await dialog.getByText('This word is there already.').waitFor()
  await dialog.getByLabel('Name or word').fill('Pelym')
  await page.keyboard.press('Enter')
  await dictionary.getByText('Pelym').waitFor()
  // Killed as soon as the new name shows, so the change must already be on disk by then.
  await app.kill()

  const filePath = findFile(home, 'voice-dictionary.json')
  // Opens the file anew at each call, so it sees what was stored and nothing that an earlier call
  // kept in memory.
  const openFile = () => createVoiceDictionary({ filePath, onChanged: () => {} })
  const learned = { action: 'add_entry', term: 'Kubernetes', aliases: ['cooper netties'] } as const
  expect(openFile().learn([learned])).toEqual(['Kubernetes'])
  const again = await startApp({ home })
  const rows = again.page.getByRole('listbox', { name: 'Dictionary' }).getByRole('option')
  await rows.getByText('Learned').waitFor()
  // The first line of a row is its word. The learned one stands before the one corrected by hand.
  expect((await rows.allInnerTexts()).slice(0, 2).map((row) => row.split('\n')[0])).toEqual(['Kubernetes', 'Pelym'])
  await rows.getByText('Kubernetes').hover()
  await rows.filter({ hasText: 'Kubernetes' }).locator('button').click()
  await again.page.getByText('“Kubernetes” was removed and won’t be learned again.').waitFor()
  // The same proposal that was taken before now yields nothing: the removal is stored as a refusal
  // and not only as a missing entry.
  expect(openFile().learn([learned])).toEqual([])
  // “Pelym” and the 22 imported words; the removed one isn't counted.
  expect(openFile().terms()).toHaveLength(23)
  await speech.close()
}, 120_000)

/**
 * Searches all folders below, so the test needn't know where the app keeps the file. The paths
 * found are relative to `folder` and are joined to it again. If nothing is found, the result is a
 * path directly in `folder` that need not exist.
 */
function findFile(folder: string, name: string): string {
  const found = fs
    .readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .find((file) => path.basename(file) === name)
  return path.join(folder, found ?? name)
}
