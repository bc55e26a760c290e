import path from 'node:path'
import type { Page } from 'playwright-core'
import { type RunningApp, until } from './host'

/** Chooses the folder of a new session, in the dialog that the app opens for it. */
export async function chooseFolder(app: RunningApp, folder: string): Promise<void> {
  const { page } = app
  await page.getByRole('button', { name: 'Choose a folder' }).first().click()
  await page.getByRole('menu').getByText('Choose a folder').click()
  await answerFolderDialog(app, folder)
  await page.getByRole('button', { name: `Folder: ${path.basename(folder)}` }).waitFor()
}

export async function answerFolderDialog({ page, pages }: RunningApp, folder: string): Promise<void> {
  const dialog = await until('the folder dialog', async () => pages().find((other) => other !== page))
  await dialog.getByLabel('Folder', { exact: true }).fill(folder)
  await dialog.keyboard.press('Enter')
  await dialog.locator('#ok').click()
}

export async function showRightSidebar(page: Page): Promise<void> {
  const button = page.getByRole('button', { name: /^(Show|Hide) right sidebar$/ })
  if ((await button.getAttribute('aria-label')) === 'Show right sidebar') await button.click()
}

/** Goes to what the sidebar has no place for yet. */
export async function openMore(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: new RegExp(`^${name}`) }).click()
}

/** Switches something that the rows of the session list can tell. */
export async function showInRows(page: Page, field: string): Promise<void> {
  await page.getByRole('button', { name: 'Arrange the list' }).click()
  await page.getByRole('menuitem', { name: 'Show in each row' }).click()
  await page.getByRole('menuitemcheckbox', { name: field }).click()
}

/** Presses a button of the message that the app shows in a window of its own. */
export async function answerDialog({ page, pages }: RunningApp, button: string): Promise<void> {
  const dialog = await until('the message', async () => pages().find((other) => other !== page))
  await dialog.getByRole('button', { name: button }).click()
}
