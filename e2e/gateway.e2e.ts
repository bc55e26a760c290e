/*
 * Runs the app against a local cloud that plays the account, the model gateway and the billing.
 * Both tests begin with the same helper, which signs in and waits until the account's models can
 * be used. One then sends the same question through every kind of agent, reads what was charged,
 * and starts the app again while account services hang. The other pays in a browser that is only a
 * script: the script notes the address in a file, and the test passes it to the cloud.
 */
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { startCloud } from '../src/main/cloud/testing'
import { installPi } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, say } from './support/conversation'
import { pathWith } from './support/host'
import { signIn } from './support/signIn'

// Three agents answer in turn here and the app is started twice, with up to 60 seconds for a
// single answer, so the limit of a test has to lie well above that.
vi.setConfig({ testTimeout: 300_000 })

const SHOTS = process.env.SHOTS
const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: path.join(SHOTS, `${name}.png`) })
}
/**
 * Code given to evaluate runs in the page, where the bridge hangs on the global object. The type
 * only serves the casts there.
 */
type Bridge = { readonly hostBridge: HostBridge }

/** The app of somebody who has just signed in with a mailed code. */
async function openSignedIn() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const home = freshHome()
  installPi(home)
  const browser = path.join(home, '.local/bin/xdg-open')
  // Takes the place of the system's opener because its folder is put on PATH. It has to be
  // executable, and it appends, so addresses nobody has removed would pile up in the file.
  fs.writeFileSync(browser, `#!/bin/sh\necho "$1" >> "${home}/opened"\n`, { mode: 0o755 })
  const env = {
    PATH: pathWith(path.dirname(browser), path.dirname(codexProgram)),
    ...cloud.environment(),
  }
  const app = await startApp({ home, env })
  const { page } = app
  await signIn(page, cloud, 'ada@example.com')
  // A signed-in page may not have its models yet, and the sessions made later name this provider,
  // so the helper returns only once it is connected.
  await until('the models of the account', () =>
    page.evaluate(async () => {
      const { maker } = (globalThis as unknown as Bridge).hostBridge
      const { providers } = await maker.listProviders()
      return providers.some(({ id, connected }) => id === 'pelim' && connected)
    }),
  )
  return { app, cloud, home, page, env }
}

test('all three agents work with the models of the account, and search the web', async () => {
  const { app, cloud, home, page, env } = await openSignedIn()
  const workingDir = path.join(app.home, 'project')
  fs.mkdirSync(workingDir, { recursive: true })
  const search = { query: 'why is the sky blue' }
  // The tool can carry a prefix that differs from agent to agent, so only the end of the name is
  // compared.
  const isSearch = (name: string) => /search_web$/.test(name)
  // Scripted once for all agents in the loop. The question is answered with a search, and the
  // result of that search with the closing text, which therefore shows that the search went
  // through.
  cloud.gateway.script(
    { toolResult: /It is so/, answer: { text: 'Because of the air.' } },
    {
      user: 'look it up',
      // The name is picked from the tools this request offers. The fixed one is used only when
      // none of them fits.
      answer: ({ toolNames }) => ({
        toolCalls: [{ name: toolNames.find(isSearch) ?? 'mcp__marnu_web__search_web', input: search }],
      }),
    },
  )
  for (const agentKind of AGENT_KINDS) {
    const address = await page.evaluate(
      async (session) => {
        // The function is sent to the page as text and can't see the variables of the test, so the
        // session's values come in as an argument.
        const { maker } = (globalThis as unknown as Bridge).hostBridge
        const { sessionId } = await maker.createSession({
          ...{ ...session, workspaceKind: 'project', providerId: 'pelim', effort: null },
          permissionMode: 'bypassPermissions',
        })
        return `#/cc-agent/${sessionId}`
      },
      { agentKind, workingDir, model: 'claude-opus-4-6' },
    )
    await openConversation(page, address)
    await say(page, 'look it up')
    await page.getByRole('log').getByText('Because of the air.').waitFor({ timeout: 60_000 })
    await idle(page)
    await shoot(page, `agent ${agentKind}`)
  }
  const spent = await page.evaluate(async () => {
    const { days } = await (globalThis as unknown as Bridge).hostBridge.spending.readHistory(1)
    return days.map(({ agentKind, basis, currency }) => [agentKind, basis, currency])
  })
  // One charged entry for each kind of agent and no more. Both sides are sorted, so the order of
  // the history doesn't matter.
  expect(spent.toSorted()).toEqual([...AGENT_KINDS].sort().map((agentKind) => [agentKind, 'charged', 'USD']))

  // The account's services are dead after the next start. The gateway isn't, and what was known of it is enough.
  const address = await page.evaluate(() => location.hash)
  // The address was read just before, since the page is gone after this. The services are made to
  // hang between the two runs, so the second start meets them from its first request on.
  await app.quit()
  for (const service of ['/endpoint.json', '/api/auth/refresh', '/api/model-access/credentials']) {
    cloud.fail(service, { kind: 'hang' })
  }
  // The same home and environment as before, so that whatever the first run stored there can be
  // found.
  const { page: next } = await startApp({ home, env })
  await openConversation(next, address)
  await next.getByRole('button', { name: 'Model: Claude Opus 4.6' }).waitFor()
  cloud.gateway.script({ user: 'once more', answer: { text: 'Still the air.' } })
  await say(next, 'once more')
  await next.getByRole('log').getByText('Still the air.').waitFor({ timeout: 60_000 })
})

test('credit and a plan are bought, changed for a smaller one, and the change is taken back', async () => {
  const { cloud, home, page } = await openSignedIn()
  const opened = path.join(home, 'opened')
  const payInBrowser = async () => {
    // A file that isn't there yet counts as an empty address, which keeps the wait going instead
    // of throwing.
    const address = () => (fs.existsSync(opened) ? fs.readFileSync(opened, 'utf8').trim() : '')
    await until('the page to pay at', async () => address() !== '')
    await cloud.browse(address())
    // Without this the next payment would find the old address at once and browse to it again.
    fs.rmSync(opened)
  }
  // For payments whose dialog stays open. The upgrade below closes its dialog first and therefore
  // uses payInBrowser alone.
  const pay = async () => {
    await payInBrowser()
    await page.getByText('Paid. What you bought is there.').waitFor()
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).first().click()
  }
  await page.evaluate(() => {
    location.hash = '#/settings?tab=account'
  })
  await page.getByText('6.00 credit').waitFor()
  await shoot(page, 'no plan')
  await page.getByRole('button', { name: 'Add credit' }).click()
  await shoot(page, 'credit')
  await page.getByRole('button', { name: 'Go to payment' }).click()
  await page.getByText('Waiting for your payment').waitFor()
  await shoot(page, 'paying')
  await pay()
  // 6.00 were there before, so the amount offered without a choice is 10.00.
  await page.getByText('16.00 credit').waitFor()
  await page.getByText('0.00 of 16.00 used').waitFor()

  await page.getByRole('button', { name: 'Choose a plan' }).click()
  await page.getByRole('radio', { name: /^Plus/ }).click()
  await shoot(page, 'plans')
  await page.getByRole('button', { name: 'Go to payment' }).click()
  await pay()
  await page.getByText('$20 a month').waitFor()

  // A larger plan that is paid later begins then, also when the dialog was closed meanwhile.
  cloud.billing.upgradesBy = 'REDIRECT'
  await page.getByRole('button', { name: 'Upgrade' }).click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Change plan' }).click()
  await page.getByText('Waiting for your payment').waitFor()
  await shoot(page, 'upgrade')
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).first().click()
  await page.getByText('The change to Pro waits for your payment.').waitFor()
  await shoot(page, 'unpaid upgrade')
  // Exact, because names match by part and without regard to case: `Pay` would also fit `Go to
  // payment`.
  await page.getByRole('button', { name: 'Pay', exact: true }).click()
  await payInBrowser()
  await page.getByText('Your plan is Pro now.').waitFor()
  await page.getByText('$100 a month').waitFor()
  await shoot(page, 'plan')

  await page.getByRole('button', { name: 'Change plan' }).click()
  await page.getByRole('radio', { name: /^Plus/ }).click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await shoot(page, 'change')
  // Looked for inside the dialog, because the page has a button of the same name, the one that
  // opened it.
  await page.getByRole('dialog').getByRole('button', { name: 'Change plan' }).click()
  await page.getByText(/your plan changes to Plus/).waitFor()
  await shoot(page, 'downgrade')
  await page.getByRole('button', { name: 'Keep current plan' }).click()
  await page.getByText(/your plan changes to Plus/).waitFor({ state: 'detached' })
  // The credit, the Plus plan and the upgrade to Pro make three. The change to a smaller plan and
  // taking it back must add none.
  expect(cloud.billing.payments).toBe(3)
})
