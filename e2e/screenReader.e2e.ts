/*
 * Tests what Chromium would have a screen reader announce, by reading the accessibility tree over
 * the DevTools protocol. The helper spoken gathers the text inside live regions, and the test
 * samples it while an answer streams in, after it has ended and around each question. The scripted
 * model holds the answer back until the test has taken its samples.
 */
import type { CDPSession } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

/**
 * The tree arrives as a flat list, and parentId is the link to the node above.
 */
interface AxNode {
  readonly nodeId: string
  readonly parentId?: string
  readonly role?: { readonly value: string }
  readonly name?: { readonly value: string }
  readonly properties?: readonly { readonly name: string; readonly value: { readonly value: unknown } }[]
}

/** The words in the regions that the browser itself reports to a screen reader when they change. */
async function spoken(client: CDPSession): Promise<string> {
  const { nodes } = (await client.send('Accessibility.getFullAXTree')) as { nodes: readonly AxNode[] }
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  // A text seldom carries the setting itself, so this climbs to the nearest node that has one.
  // Text without it inside a "polite" region counts as "polite". Above the root nothing is found,
  // and the result is "off".
  const livenessOf = (node: AxNode | undefined): unknown => {
    if (!node) return 'off'
    const own = node.properties?.find(({ name }) => name === 'live')?.value.value
    return own ?? livenessOf(byId.get(node.parentId ?? ''))
  }
  const texts = nodes.filter((node) => node.role?.value === 'StaticText' && livenessOf(node) !== 'off')
  return texts.map(({ name }) => name?.value ?? '').join(' ')
}

test('a screen reader hears each answer once and each question, and nothing while the agent works', async () => {
  // Keeps the answer unfinished until the last word has been on the page and the silence has been
  // sampled.
  let isHeard = false
  const words = Array.from({ length: 40 }, (_, word) => `word${word} `)
  const look = { name: 'WebFetch', input: { url: 'https://pages.test/one', prompt: 'Sum it up' } }
  const model = await modelServer([
    { user: 'tell me', answer: { text: ['**First** ', ...words], delayMs: 60, until: () => isHeard } },
    bash('make a file', 'touch made.txt'),
    { toolResult: /./, times: 2, answer: { toolCalls: [look], delayMs: 400 } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  const client = await page.context().newCDPSession(page)
  await say(page, 'tell me')
  await page.getByRole('log').getByText('word3').first().waitFor()
  const heard = new Set<string>()
  // Samples until the last of the 40 words is shown. The set drops repeats, and the empty samples
  // are filtered out below, so anything left was spoken too early.
  while (!(await page.getByRole('log').getByText('word39').count())) heard.add((await spoken(client)).trim())
  expect([...heard].filter(Boolean)).toEqual([])
  isHeard = true
  await idle(page)
  // The whole answer is told from its first to its last word, without the Markdown stars around
  // "First".
  await until('the answer to be told', async () => /^First word0 .*word39$/.test((await spoken(client)).trim()))
  const { nodes } = (await client.send('Accessibility.getFullAXTree')) as { nodes: readonly AxNode[] }
  const speakers = nodes.filter(({ role }) => role?.value === 'article').map(({ name }) => name?.value)
  expect(speakers).toEqual(['You', 'Agent'])

  await say(page, 'make a file')
  await until('the question to be told', async () =>
    (await spoken(client)).includes('Waiting for you: Run this command? touch made.txt'),
  )
  // The same question is told each time it is asked.
  for (const answer of ['Allow', 'Deny']) {
    // "Allow" answers the command and "Deny" the first address, which brings up the second. Both
    // address questions read alike, so the test must see the old one vanish before it looks for
    // the next.
    await page.getByRole('button', { name: answer, exact: true }).click()
    await until('the end of the last one', async () => !(await spoken(client)).includes('Waiting for you'))
    await until('the next question to be told', async () =>
      (await spoken(client)).includes('Waiting for you: Open this address? https://pages.test/one'),
    )
  }
  await model.close()
})
