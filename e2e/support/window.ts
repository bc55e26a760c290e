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
