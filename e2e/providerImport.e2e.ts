/*
 * Follows pasted shell variables into a new provider, and then a second key for the same address
 * into a replacement of the first. The model server records each request, which shows when the app
 * first makes contact and which key it uses. The last part makes sure that a stored key doesn't go
 * to an address that was merely typed.
 */
import { expect, test } from 'vitest'
import { startApp } from './support/app'
import { modelServer } from './support/modelServer'

/**
 * Both keys begin with `sk-e2e`, so one search further down covers either of them.
 */
const first = 'sk-e2e-import-4f1c9a7be2d0'
const second = 'sk-e2e-import-77aa01c3ff42'

test('what somebody pastes becomes a provider that works, and later its new key, each only after a look at it', async () => {
  // It offers a single model, hence “1 of 1 models in use” later on.
  const server = await modelServer([], { models: ['model-one'] })
  const { page } = await startApp()
  const openProviders = async () => {
    await page.evaluate(() => {
      location.hash = '#/settings?tab=providers'
    })
    await page.getByRole('heading', { name: 'Model providers' }).waitFor()
  }
  const dialog = page.getByRole('dialog')
  const variables = (key: string) => `export ANTHROPIC_BASE_URL=${server.url}\nexport ANTHROPIC_AUTH_TOKEN=${key}\n`
  /** As Ctrl+V does it, without the clipboard of the computer. */
  const paste = (text: string) =>
    dialog.getByLabel('Link or text').evaluate((field, pasted) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text', pasted)
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    }, text)

  await openProviders()
  await page.getByRole('button', { name: /^Import…/ }).click()
  await paste('nothing of use')
  await dialog.getByText('This can’t be imported.').waitFor()
  // The rejected text is cleared so that the next paste stands alone.
  await dialog.getByLabel('Link or text').fill('')
  await paste(variables(first))
  await dialog.getByText('will be added as a new provider').waitFor()
  await dialog.getByText(server.url).waitFor()
  expect(await dialog.innerText()).not.toContain(first)
  // Looking at what will be imported must not contact the server; only “Test now” does.
  expect(server.requests).toEqual([])
  await dialog.getByRole('button', { name: 'Test now' }).click()
  await dialog.getByText(/^Works/).waitFor()
  await dialog.getByRole('button', { name: 'Add provider' }).click()
  // The first provider is all that it takes to begin.
  await page.getByRole('heading', { name: 'New session' }).waitFor()

  await openProviders()
  await page.getByText('1 of 1 models in use').waitFor()
  await page.getByRole('button', { name: 'Import…' }).click()
  await paste(variables(second))
  // The address is known already, so this paste offers to replace the key and not to add a
  // provider.
  await dialog.getByText(/The key of .* will be replaced/).waitFor()
  await dialog.getByRole('button', { name: 'Save key' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Test now' }).click()
  await page.getByText(/^Works/).waitFor()

  // An address that is only typed yet is tried without the stored key.
  await page.getByText('Details for each agent').click()
  const details = page.getByRole('tabpanel')
  // A second server that refuses everything, so its record holds just what was sent to the typed
  // address.
  const other = await modelServer([{ answer: { status: 401, error: 'who are you?' } }])
  await details.getByLabel('Address', { exact: true }).fill(other.url)
  await page.getByRole('button', { name: 'Test now' }).last().click()
  await page.getByText('Enter an API key.').waitFor()
  expect(JSON.stringify(other.requests.map(({ headers }) => headers))).not.toContain('sk-e2e')
  await other.close()

  // The first test ran with the first key, and the last request must carry the new one.
  const keys = server.requests.map(({ headers }) => headers['x-api-key'])
  expect([keys[0], keys.at(-1)]).toEqual([first, second])
  await server.close()
})
