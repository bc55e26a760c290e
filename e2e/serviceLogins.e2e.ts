/*
 * Runs one end-to-end test in which two services are connected by a login. The first login ends
 * with a code confirmed on the service's side, the second through an address that the host reports
 * to the page. A session then gets its answer through the first service, while the second is tried
 * with its test button. The model server is handed to the login services, so it has to exist
 * before them and is closed first.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { beginSession } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { say } from './support/conversation'
import { loginServices } from './support/loginServices'
import { modelServer } from './support/modelServer'

type Page = Awaited<ReturnType<typeof startApp>>['page']

/**
 * Changing only the hash doesn't reload the page, so what a test has put on globalThis stays
 * there. The default adds nothing to the query.
 */
const openProviders = (page: Page, rest = '') =>
  page.evaluate((query) => {
    location.hash = `#/settings?tab=providers${query}`
  }, rest)

test('services connect by a login: one by a code, one by the browser; agents work with both', async () => {
  const server = await modelServer([{ answer: { text: 'by login' } }])
  const services = await loginServices(server)
  const home = freshHome()
  const { page } = await startApp({ home, env: services.environment(home) })

  await openProviders(page)
  await page.getByRole('button', { name: 'Nous Portal' }).click()
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await page.getByText('ABCD-1234').waitFor()
  services.confirm()
  await page.getByRole('heading', { name: 'New session' }).waitFor()
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  await beginSession(page, 'claude-code', workingDir, 'nous')
  await say(page, 'hello')
  await page.getByText('by login').waitFor()

  await page.evaluate(() => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // The listener has to be in place before “Sign in” is clicked, or the address could arrive
    // with nobody listening. It is kept on globalThis for a later evaluate to read.
    maker.onProviderLoginPage(({ address }) => Object.assign(globalThis, { loginPage: address }))
  })
  await openProviders(page, '&connect=openrouter')
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  const loginPage = await until('the login page', () =>
    page.evaluate(() => (globalThis as { loginPage?: string }).loginPage),
  )
  expect(await services.agree(loginPage)).toBe(200)
  await page.getByRole('button', { name: 'Test now' }).click()
  await page.getByText(/^Works/).waitFor()
  await server.close()
  await services.close()
})
