/*
 * Links two running apps, `desk` and `tower`, through one cloud, with scripted servers in the
 * place of models. The first provider of the desk answers with a usage limit, so the text that
 * appears there has to come from one that steps in. The tower must share its provider before the
 * desk can switch it on. Then the tower goes away, in the middle of an answer or before the
 * session begins.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { startCloud } from '../src/main/cloud/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

/**
 * The id is passed as an argument because the function runs in the page, where variables of the
 * test don't exist.
 */
const openProvider = (page: Page, id: string) =>
  page.evaluate((provider) => {
    location.hash = `#/settings?tab=providers&provider=${provider}`
  }, id)

test('another computer steps in with its own key, and when it is off the next one does', async () => {
  // `there` answers the later question in 600 slow pieces, which leaves time to end the tower
  // while it still writes. Its second rule serves the three agents before that.
  const [cloud, limited, there, last] = await Promise.all([
    startCloud(),
    modelServer([{ answer: { status: 429, error: 'Usage limit reached. Resets in 3 hours' } }]),
    modelServer([
      { user: 'and now?', answer: { text: Array.from({ length: 600 }, () => 'half '), delayMs: 100 } },
      { answer: { text: 'from the tower' } },
    ]),
    modelServer([{ answer: { text: 'from the last one' } }]),
  ])
  onTestFinished(async () => void (await Promise.all([cloud, limited, there, last].map((one) => one.close()))))
  const [desk, tower] = await linkedApps(cloud, 2, { env: { PATH: pathWith(path.dirname(codexProgram)) } })
  if (!desk || !tower) throw new Error('both apps are needed')
  const theirs = await addProviderForAll(tower.page, there, { name: 'Theirs', key: 'key-of-the-tower' })
  await openProvider(tower.page, theirs)
  await tower.page.getByRole('switch', { name: 'Let my other computers use it' }).click()

  await addProviderForAll(desk.page, last, { name: 'Last' })
  const first = await addProviderForAll(desk.page, limited, { name: 'First' })
  await openProvider(desk.page, first)
  await desk.page.getByRole('switch', { name: 'Last' }).click()
  await desk.page.getByRole('switch', { name: /^Theirs/ }).click()
  // The last one to be switched on stands at the end.
  await desk.page.getByRole('switch', { name: /^Theirs/ }).press('Alt+ArrowUp')
  // With the other order `Last` would answer and the tower would never be asked, so the place is
  // checked before a session begins.
  await desk.page.getByText('Now at place 1 of 2.').waitFor()
  if (SHOTS) await desk.page.screenshot({ path: `${SHOTS}/stand-ins-elsewhere.png` })

  installPi(desk.home)
  for (const agent of ['pi', 'codex', 'claude-code'] as const) {
    const workingDir = path.join(desk.home, agent)
    fs.mkdirSync(workingDir)
    await beginSession(desk.page, agent, workingDir, first)
    await say(desk.page, 'hello')
    await desk.page.getByText('from the tower').waitFor()
    await idle(desk.page)
  }
  const usedAt = () =>
    tower.page.evaluate(async () => {
      const { spending } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await spending.readHistory(7)).days.map(({ providerId, outputTokens }) => [providerId, outputTokens])
    })
  // Three agents with one answer each make three entries of 7 output tokens, booked on the tower
  // under its own provider. It is polled because an entry may come later than the text.
  await expect.poll(usedAt).toEqual([7, 7, 7].map((tokens) => [theirs, tokens]))
  expect(cloud.deviceLink.frames.some(({ text }) => text.includes('key-of-the-tower'))).toBe(false)

  // It goes in the middle of an answer.
  await say(desk.page, 'and now?')
  // Three requests came from the loop, so the fourth is this one. Without the wait the tower could
  // be gone before it was asked, and nothing would break off.
  await expect.poll(() => there.requests.length, { timeout: 20_000 }).toBe(4)
  await tower.kill()
  await desk.page.getByText('from the last one').waitFor({ timeout: 60_000 })
  await idle(desk.page)
  expect(await desk.page.getByRole('alert').count()).toBe(0)
  await openProvider(desk.page, first)
  await desk.page.getByText(/is off\. Last seen/).waitFor()
  if (SHOTS) await desk.page.screenshot({ path: `${SHOTS}/stand-ins-tower-off.png` })
}, 200_000)

test('a session that waits for the end of a limit goes on as soon as a computer is back that can step in', async () => {
  // 7200 seconds are two hours, far more than the test may take, so an answer can't come from the
  // limit having ended.
  const [cloud, limited, there] = await Promise.all([
    startCloud(),
    modelServer([{ answer: { status: 429, error: 'Usage limit reached', headers: { 'retry-after': '7200' } } }]),
    modelServer([{ answer: { text: 'from the tower' } }]),
  ])
  onTestFinished(async () => void (await Promise.all([cloud, limited, there].map((one) => one.close()))))
  const [desk, tower] = await linkedApps(cloud, 2)
  if (!desk || !tower) throw new Error('both apps are needed')
  await openProvider(tower.page, await addProviderForAll(tower.page, there, { name: 'Theirs' }))
  await tower.page.getByRole('switch', { name: 'Let my other computers use it' }).click()
  const first = await addProviderForAll(desk.page, limited, { name: 'First' })
  await openProvider(desk.page, first)
  await desk.page.getByRole('switch', { name: /^Theirs/ }).click()
  await desk.page.getByRole('combobox', { name: 'Use them' }).waitFor()
  // With the tower gone before the first prompt, nobody can step in and the session has to wait.
  await tower.quit()

  const workingDir = path.join(desk.home, 'project')
  fs.mkdirSync(workingDir)
  await beginSession(desk.page, 'claude-code', workingDir, first)
  await say(desk.page, 'hello')
  await desk.page.getByText(/usage limit is reached.*continues at/).waitFor({ timeout: 60_000 })
  // The same home brings back the shared provider. Nothing more is said on the desk, so the
  // session must go on by itself.
  await startApp({ home: tower.home, env: cloud.environment() })
  await desk.page.getByText('from the tower').waitFor({ timeout: 60_000 })
}, 200_000)
