import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const scrollTop = (page: Page) => page.getByRole('log').evaluate((element) => element.scrollTop)

const openApp = sharedApp()

test('nothing that an answer holds takes the window down, and the rest of it is there to read', async () => {
  const levels = Array.from(
    { length: 12 },
    (_, level) => `<g id="l${level + 1}">${`<use href="#l${level}"/>`.repeat(10)}</g>`,
  )
  const picture = `<svg xmlns="http://www.w3.org/2000/svg"><defs><circle id="l0" r="1"/>${levels.join('')}</defs><use href="#l12"/></svg>`
  const parts = [
    `$${'\\frac{1}{'.repeat(150)}x${'}'.repeat(150)}$`,
    `$${'x^{'.repeat(200)}x${'}'.repeat(200)}$`,
    `${'>'.repeat(2500)} quoted`,
    `${'- '.repeat(5000)}listed`,
    '![Endless](endless.svg) ![Inside](http://127.0.0.1:9/a.png)',
    'The end of the answer.',
  ]
  const model = await modelServer([{ user: 'show me', answer: { text: parts.join('\n\n') } }])
  const app = await openApp()
  const { page } = app
  fs.writeFileSync(path.join(await openSession(app, model, ownFolder(app)), 'endless.svg'), picture)
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  await say(page, 'show me')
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
  const text =
    '![Chart](https://pictures.example/a.png?told=secret)\n\n[![Badge](https://badges.example/b.png)](https://a.example)'
  const model = await modelServer([{ user: 'draw', answer: { text } }])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  const asked: string[] = []
  await page.route(/^https:/, (route) => {
    asked.push(new URL(route.request().url()).host)
    return route.fulfill({ contentType: 'image/png', body: Buffer.from(dot, 'base64') })
  })
  await say(page, 'draw')
  await page.getByRole('button', { name: 'Show image from badges.example: Badge' }).waitFor()
  await idle(page)
  expect(asked).toEqual([])
  await page.getByRole('button', { name: 'Show image from pictures.example: Chart' }).click()
  await page.getByRole('img', { name: 'Chart' }).waitFor()
  expect(asked).toEqual(['pictures.example'])
  await model.close()
})

test('who reads further up stays there: when a waiting message begins, and when steps are opened', async () => {
  const commands = Array.from({ length: 44 }, (_, index) => ({ name: 'Bash', input: { command: `echo ${index}` } }))
  const long = Array.from({ length: 60 }, (_, line) => `Paragraph ${line}.\n\n`)
  const model = await modelServer([
    { user: 'tell me', answer: { text: long, delayMs: 60 } },
    { user: 'and then', answer: { text: 'That was the next one.' } },
    { user: 'look around', answer: { toolCalls: commands } },
    { toolResult: /./, answer: { text: 'I have looked around.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'tell me')
  await page.getByText('Paragraph 30.').waitFor()
  await say(page, 'and then')
  await page.getByRole('log').hover()
  await page.mouse.wheel(0, -400)
  await page.waitForTimeout(300)
  const place = await scrollTop(page)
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
  await page.waitForTimeout(500)
  expect(Math.abs((await topOf()) - top)).toBeLessThan(3)
  await model.close()
})
