/*
 * Puts theme files into a fresh home and checks what the windows make of them. The first test
 * imports a theme through the file dialog, follows its background into a second window and over a
 * restart, and then changes back. The second gives a theme a logo and measures how the page crops
 * it. Colours are read from the computed style of the body, so they are compared as rgb() text and
 * not as the hex values of the theme.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

const NIGHT = {
  name: 'Night Sky',
  colors: { 'editor.background': '#102030', 'editor.foreground': '#e0e6ee', 'button.background': '#2050a0' },
}

const background = (page: Page) => page.evaluate(() => getComputedStyle(document.body).backgroundColor)
/**
 * The colour is also the name of what is waited for, so a timeout can tell which one did not come.
 */
const shows = (page: Page, color: string) => until(color, async () => (await background(page)) === color)

test('a theme of another editor is imported, shown in all windows at once, and there from the first frame', async () => {
  const home = freshHome()
  fs.writeFileSync(path.join(home, 'night.json'), JSON.stringify(NIGHT))
  const themes = path.join(home, '.marnu/themes')
  fs.mkdirSync(themes, { recursive: true })
  // 'Dark' with a capital is not one of the two accepted values. The settings must report the
  // file, and the import below must work beside it.
  fs.writeFileSync(path.join(themes, 'broken.json'), '{ "id": "broken", "name": "Broken", "type": "Dark" }')
  const app = await startApp({ home })
  const { page } = app
  await page
    .getByRole('link', { name: 'Settings' })
    .or(page.getByRole('button', { name: 'Settings' }))
    .first()
    .click()
  await page.getByText("Invalid 'type': expected 'light' or 'dark'.").waitFor()
  await page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.resourceUsageWindow.open())
  const other = await until('the second window', async () =>
    app.pages().find((one) => one.url().includes('view=resource-usage')),
  )
  // Seen white before the import, so that the later change in this window can only come after it.
  await shows(other, 'rgb(255, 255, 255)')

  await page.getByRole('button', { name: 'Import…' }).click()
  // The dialog is a page of its own, known by being neither of the two windows.
  const dialog = await until('the file dialog', async () => app.pages().find((one) => one !== page && one !== other))
  await dialog.getByRole('option', { name: 'night.json' }).dblclick()
  await page.getByRole('combobox', { name: 'Dark theme' }).getByText('Night Sky').waitFor()
  // #102030 in decimal: 0x10 is 16, 0x20 is 32 and 0x30 is 48.
  await shows(page, 'rgb(16, 32, 48)')
  await shows(other, 'rgb(16, 32, 48)')
  // The app must have written the colour to disk before it quits, as the second start has nothing
  // but the home to go by.
  await until('the remembered background', async () =>
    fs.readFileSync(path.join(home, 'data/window-theme.json'), 'utf8').includes('#102030'),
  )
  await app.quit()

  const again = await startApp({ home })
  await shows(again.page, 'rgb(16, 32, 48)')
  await again.page.getByRole('combobox', { name: 'Dark theme' }).click()
  await again.page.getByRole('option', { name: 'Marnu' }).click()
  await shows(again.page, 'rgb(28, 28, 31)')
})

test('the logo of a theme stands where a session begins, without its empty edges', async () => {
  const home = freshHome()
  const themes = path.join(home, '.marnu/themes')
  fs.mkdirSync(themes, { recursive: true })
  // The rectangle leaves 100 of 400 free at the left and right and 50 of 200 at the top and
  // bottom, a quarter on each side.
  const picture =
    '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="200"><rect x="100" y="50" width="200" height="100"/></svg>'
  fs.writeFileSync(path.join(themes, 'own.svg'), picture)
  const theme = { id: 'own', name: 'Own', type: 'light', colors: {}, brand: { logo: 'own.svg', icon: 'own.svg' } }
  fs.writeFileSync(path.join(themes, 'own.json'), JSON.stringify(theme))
  const model = await modelServer([])
  const app = await startApp({ home })
  const { page } = app
  await openSession(app, model)
  await page.getByRole('link', { name: /^Settings/ }).click()
  await page.getByRole('combobox', { name: 'Light theme' }).click()
  await page.getByRole('option', { name: 'Own' }).click()
  await until('the icon', () =>
    page.evaluate(() => document.querySelector<HTMLLinkElement>('link[rel=icon]')?.href.includes('own.svg')),
  )
  await page.keyboard.press('Control+n')
  const logo = page.getByRole('main').locator('img[src*="own.svg"]')
  // The whole picture and its visible part are both twice as wide as high (400 to 200, 200 to
  // 100), so the ratio alone would not show the crop; the inset of 25% does. Without a box yet, 0
  // / 1 fails and the wait goes on.
  await until('the part that can be seen', async () => {
    const { width = 0, height = 1 } = (await logo.boundingBox()) ?? {}
    return (
      width / height === 2 &&
      (await logo.evaluate((image) => getComputedStyle(image).getPropertyValue('object-view-box') === 'inset(25%)'))
    )
  })
  await model.close()
})
