/*
 * Checks that a conversation stays readable: with extreme content, with pictures from elsewhere,
 * while new messages arrive, and when it is thousands of messages long. The tests share one way to
 * open the app but begin sessions in folders of their own. Most of them script an answer, wait for
 * the page to come to rest, and then compare positions or recorded requests with those noted
 * before. Listeners and routes are in place before the message is sent, as a request made earlier
 * would go unnoticed.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { idle, leadToConversation, openSession, say } from './support/conversation'
import { settled } from './support/host'
import { RESULT_END, writeConversation } from './support/longConversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const scrollTop = (page: Page) => page.getByRole('log').evaluate((element) => element.scrollTop)

const openApp = sharedApp()

test('nothing that an answer holds takes the window down, and the rest of it is there to read', async () => {
  // Each level draws the one below it ten times, so "l12" stands for 10^12 circles, although the
  // file itself stays small.
  const levels = Array.from(
    { length: 12 },
    (_, level) => `<g id="l${level + 1}">${`<use href="#l${level}"/>`.repeat(10)}</g>`,
  )
  const picture = `<svg xmlns="http://www.w3.org/2000/svg"><defs><circle id="l0" r="1"/>${levels.join('')}</defs><use href="#l12"/></svg>`
  // Deep nesting of fractions, powers, quotes and lists, a letter under 60,000 accents, 40,000
  // links that are not closed, and 600 runs of backticks with no two of the same length, so that
  // none closes another. The plain last part shows that the page got through all of it.
  const parts = [
    `$${'\\frac{1}{'.repeat(150)}x${'}'.repeat(150)}$`,
    `$${'x^{'.repeat(200)}x${'}'.repeat(200)}$`,
    `${'>'.repeat(2500)} quoted`,
    `${'- '.repeat(5000)}listed`,
    '![Endless](endless.svg) ![Inside](http://127.0.0.1:9/a.png)',
    `e${'\u0301'.repeat(60_000)}`,
    '[a]('.repeat(40_000),
    Array.from({ length: 600 }, (_, length) => `${'`'.repeat(length + 1)} a`).join(' '),
    'The end of the answer.',
  ]
  const model = await modelServer([{ user: 'show me', answer: { text: parts.join('\n\n') } }])
  const app = await openApp()
  const { page } = app
  // The answer names the picture by a relative path, so the file has to lie in the session's
  // folder before the answer comes.
  fs.writeFileSync(path.join(await openSession(app, model, ownFolder(app)), 'endless.svg'), picture)
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  await say(page, 'show me')
  // The first round reads the answer as it came in, the second as it is loaded again. The request
  // listener outlives the reload and covers both.
  for (const _ of ['at first', 'after a reload']) {
    await page.getByText('The end of the answer.').waitFor()
    await page.getByText('This image is too complex to show here: Endless').waitFor()
    await page.getByRole('link', { name: 'Inside' }).waitFor()
    await page.reload()
  }
  expect(asked.filter((url) => url.includes('127.0.0.1:9/'))).toEqual([])
  await model.close()
})

test('a picture elsewhere is asked for only when the user wants to see it', async () => {
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  // One picture stands alone, with a query that loading it would pass on; the other is wrapped in
  // a link.
  const text =
    '![Chart](https://pictures.example/a.png?told=secret)\n\n[![Badge](https://badges.example/b.png)](https://a.example)'
  const model = await modelServer([{ user: 'draw', answer: { text } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  const asked: string[] = []
  // Answers https requests of the page here, so nothing goes out to the network, and notes which
  // host was asked.
  await page.route(/^https:/, (route) => {
    asked.push(new URL(route.request().url()).host)
    return route.fulfill({ contentType: 'image/png', body: Buffer.from(dot, 'base64') })
  })
  await say(page, 'draw')
  await page.getByRole('button', { name: 'Show image from badges.example: Badge' }).waitFor()
  // A request that came late would slip past the check below if the turn were still running.
  await idle(page)
  expect(asked).toEqual([])
  await page.getByRole('button', { name: 'Show image from pictures.example: Chart' }).click()
  await page.getByRole('img', { name: 'Chart' }).waitFor()
  // Allowing one picture must not load the other: the host of the badge is still missing.
  expect(asked).toEqual(['pictures.example'])
  await model.close()
})

test('who reads further up stays there: when a waiting message begins, and when steps are opened', async () => {
  const commands = Array.from({ length: 44 }, (_, index) => ({ name: 'Bash', input: { command: `echo ${index}` } }))
  const long = Array.from({ length: 60 }, (_, line) => `Paragraph ${line}.\n\n`)
  // Keeps the first answer open after its last paragraph, so that "and then" has to wait until the
  // reader has scrolled up.
  let isReading = false
  const model = await modelServer([
    { user: 'tell me', answer: { text: long, until: () => isReading } },
    { user: 'and then', answer: { text: 'That was the next one.' } },
    { user: 'look around', answer: { toolCalls: commands } },
    { toolResult: /./, answer: { text: 'I have looked around.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'tell me')
  await page.getByText('Paragraph 59.').waitFor()
  await say(page, 'and then')
  await page.getByRole('region', { name: 'Waiting messages' }).getByText('and then').waitFor()
  const end = await scrollTop(page)
  await page.getByRole('log').hover()
  await page.mouse.wheel(0, -400)
  await until('the conversation to move', async () => (await scrollTop(page)) < end)
  // The wheel may move the log for a moment longer. A place noted too early would make the
  // comparison fail for no reason.
  const place = await settled('the conversation to stand still', () => scrollTop(page))
  isReading = true
  // The second request is the waiting message. Its answer is added at the end and must not pull
  // the reader down.
  await until('the waiting message to be answered', async () => model.requests.length > 1)
  await idle(page)
  expect(Math.abs((await scrollTop(page)) - place)).toBeLessThan(3)

  await say(page, 'look around')
  await page.getByText('I have looked around.').waitFor()
  await idle(page)
  const steps = page.getByRole('button', { name: 'Ran 44 commands' })
  const topOf = async () => (await steps.boundingBox())?.y ?? 0
  const top = await topOf()
  await steps.click()
  // Gives the opened steps time to unfold, so that a late shift counts too. The button itself has
  // to stay where it was, within 3 pixels.
  await page.waitForTimeout(500)
  expect(Math.abs((await topOf()) - top)).toBeLessThan(3)
  await model.close()
})

test('a message far up opens at once, and the conversation reads on from there in both directions', async () => {
  const model = await modelServer()
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  const longId = page.url().split('/').at(-1) ?? ''
  // Opens a second session, so that the long one is not on the page while its 3000 messages are
  // written; the reload then makes the page read them.
  await openSession(app, model, ownFolder(app))
  writeConversation(app.home, longId, 3000)
  await page.reload()
  await page.getByRole('main').getByRole('textbox').focus()
  await page.evaluate((link) => navigator.clipboard.writeText(link), `marnu://session/${longId}?message=${longId}-1009`)
  await page.keyboard.press('Control+v')
  await page.locator('[data-mention-kind=session]').click()

  const log = page.getByRole('log')
  // The full stop matters: without it, the search for message 100 would find message 1009 as well.
  const shown = (index: number) => log.getByText(`message ${index}.`)
  await shown(1009).waitFor()
  // NaN fails every comparison, so a message that has vanished cannot pass for one that has not
  // moved.
  const placeOf = async (index: number) => (await shown(index).boundingBox())?.y ?? Number.NaN
  const place = await placeOf(1009)
  await page.waitForTimeout(700)
  // What was loaded above and below has moved nothing.
  expect(Math.abs((await placeOf(1009)) - place)).toBeLessThan(3)

  await log.getByRole('button', { name: /make part-1009/ }).click()
  await log.getByRole('button', { name: 'Show all 201 lines' }).click()
  // The end of the long result may lie out of sight; it is enough that it is in the page.
  await log.getByText(RESULT_END).waitFor({ state: 'attached' })
  await log.getByRole('button', { name: /make part-1009/ }).click()

  /** The number of the first message in sight. */
  const firstShown = () =>
    log.evaluate((element) => {
      const { top } = element.getBoundingClientRect()
      // A message counts while its lower edge is below the top of the log, even if its beginning
      // is cut off. With none there the number becomes NaN.
      const messages = [...element.querySelectorAll('article')].filter(
        (one) => one.getBoundingClientRect().bottom > top,
      )
      return Number(/message (\d+)/.exec(messages[0]?.textContent ?? '')?.[1])
    })
  await log.hover()
  // Goes up from 1009 past 945, then back down past 1075, so that pages have to come in at both
  // ends.
  for (const [direction, target] of [
    [-1, 945],
    [1, 1075],
  ] as const) {
    let last = await firstShown()
    await until(
      `message ${target}`,
      async () => {
        await page.mouse.wheel(0, direction * 800)
        await page.waitForTimeout(30)
        const first = await firstShown()
        // A busy computer draws the rows a moment later.
        if (Number.isNaN(first)) return false
        // A page that comes in takes nobody elsewhere.
        expect(Math.abs(first - last)).toBeLessThan(20)
        last = first
        // Turns true one message beyond the target: 944 on the way up gives -1 * (944 - 945) = 1,
        // while 945 itself gives 0.
        return direction * (first - target) > 0
      },
      60_000,
    )
  }
  await log.press('Home')
  await shown(0).waitFor()
  await page.waitForTimeout(700)
  // Gives false when the log has lost the focus, and false is no number, so the comparison fails.
  // The End key below needs that focus.
  expect(await log.evaluate((element) => element === document.activeElement && element.scrollTop)).toBeLessThan(30)
  await page.keyboard.press('End')
  await log.getByText('the last message').waitFor()
  await model.close()
})

test('a conversation is copied as a whole, goes on in a new session, and is found again by a link to it', async () => {
  const model = await modelServer([{ user: 'begin', answer: { text: 'The **first** word.' } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  const firstId = page.url().split('/').at(-1) ?? ''
  await say(page, 'begin')
  await page.getByText('The first word.').waitFor()
  await idle(page)
  const choose = async (name: string) => {
    await page.getByRole('button', { name: 'Conversation menu' }).press('Enter')
    await page.getByRole('menuitem', { name }).click()
  }
  await choose('Copy conversation as Markdown')
  await page.getByText('The conversation was copied').waitFor()
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  // The copy holds the Markdown source with its asterisks, while the page shows the words without
  // them.
  expect(copied).toBe('## User\n\nbegin\n\n## Marnu\n\nThe **first** word.')

  await leadToConversation(page, () => choose('Continue in a new session'))
  expect(page.url()).not.toContain(firstId)
  // The scheme is in capitals on purpose: the link has to work regardless of case.
  model.script({ user: 'where was that', answer: { text: `Look [over there](MARNU://session/${firstId}).` } })
  await say(page, 'where was that')
  await page.getByRole('link', { name: 'over there' }).waitFor()
  await idle(page)
  // Renames and archives the first session from outside the page. After the reload a link has to
  // show the new title, and the one in the answer still has to open the session, as it goes by the
  // id.
  await page.evaluate(async (id) => {
    const { sessions } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.localDb
    await sessions.rename(id, 'Where it began')
    await sessions.setStatus(id, 'archived')
  }, firstId)
  await page.reload()
  await page.getByRole('link', { name: 'Where it began' }).waitFor()
  await page.getByRole('link', { name: 'over there' }).click()
  await until('the earlier session', async () => page.url().endsWith(firstId))
  await model.close()
})
