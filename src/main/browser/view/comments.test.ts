/*
 * Points at things on a small page in Chromium and checks what the script reports and what it
 * changes there. The script is bundled and the browser started once, while each test gets a fresh
 * page in which the script is evaluated. Steps go in through `marnuPage.takeCommentStep`, and
 * captures come back through the exposed `tellMarnu` into one shared array. A test that captures
 * twice has to empty that array in between, as `captured` waits for exactly one.
 */
import type { CommentStep, PageCapture } from '@marnu/maker-shared/webBrowserView'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { browserProgram } from '../../../shell/findBrowser'
import { buildPageScripts } from './pageScripts.testing'

// The script in pages that lets people point at things, on the real browser.

const CLASS_OF = (length: number) => `c${'x'.repeat(length - 1)}`
/**
 * From 0 to 200 the things start 40 pixels apart and are 30 high, so a height alone picks one: 50
 * falls on the first p, which covers 40 to 70. The button and the frame set the title when
 * clicked, which gives away a click that gets through to them.
 */
const PAGE = `<!doctype html><style>
    body { margin: 0; background: rgb(20, 20, 30); color: white }
    body > * { position: absolute; left: 0; width: 300px; height: 30px; margin: 0; padding: 0 }
    @media all { .offer { color: rgb(1, 2, 3) } }
  </style>
  <span id="a" style="top:300px">Monthly</span><span id="b" style="top:340px">price</span>
  <button style="top:0" class="offer ${CLASS_OF(41)} more" onclick="document.title = 'clicked'"><b>Buy</b> now</button>
  <p style="top:40px" class="${CLASS_OF(42)} x12345" aria-labelledby="a b">9 €</p>
  <a style="top:80px">no link</a>
  <input style="top:120px" type="range" title="Size">
  <p style="top:160px;color:red" class="plain">Some words to mark</p>
  <iframe style="top:200px;border:0" srcdoc="<body onclick='parent.document.title = 1'>" title="Map"></iframe>`

let browser: Browser
let page: Page
let script = ''
let captures: PageCapture[] = []

beforeAll(async () => {
  script = (await buildPageScripts()).beside
  browser = await chromium.launch({ executablePath: await browserProgram(process.env), args: ['--no-sandbox'] })
})
afterAll(() => browser.close())
beforeEach(async () => {
  captures = []
  page = await browser.newPage({ viewport: { width: 400, height: 400 } })
  await page.exposeFunction('tellMarnu', (text: string) => {
    const word = JSON.parse(text)
    if (word.type === 'capture') captures.push(word.capture)
  })
  await page.setContent(PAGE)
  await page.evaluate(script)
  await take({ do: 'start', markerNumber: 3, validMarkerNumbers: [] })
  return () => page.close()
})

/**
 * The step travels as JSON within an expression, and an error thrown in the page rejects here.
 * `object` also lets through steps that don't fit `CommentStep`.
 */
const take = (step: CommentStep | object) =>
  page.evaluate(`marnuPage.takeCommentStep(${JSON.stringify(step)})`) as Promise<unknown>
const captured = async () => {
  await expect.poll(() => captures.length).toBe(1)
  return captures[0]
}
/**
 * The click lands two pixels beside the move, at x 12, where the marker is expected later on.
 */
const pointAt = async (y: number) => {
  await page.mouse.move(10, y)
  await page.mouse.click(12, y)
  return captured()
}

// The button's selector keeps a class of 41 characters. The p has only one of 42 and `x12345`, so
// its place among its kind is expected instead.
test.each([
  [
    10,
    {
      targetTag: 'button',
      targetLabel: 'Buy now',
      targetRole: 'button',
      targetSelector: `button.offer.${CLASS_OF(41)}`,
    },
  ],
  [50, { targetTag: 'p', targetLabel: 'Monthly price', targetRole: null, targetSelector: 'p:nth-of-type(1)' }],
  [90, { targetTag: 'a', targetLabel: 'no link', targetRole: null }],
  [130, { targetTag: 'input', targetLabel: 'Size', targetRole: 'slider' }],
  [210, { targetTag: 'iframe', targetLabel: 'Map', targetRole: null }],
])('what lies at %i is described so that an agent finds it', async (y, target) => {
  expect(await pointAt(y)).toMatchObject({
    ...{ ...target, kind: 'element', markerNumber: 3, themeVariant: 'dark', immediate: true, selectedText: null },
    viewport: { width: 400, height: 400 },
  })
  expect(await page.title()).toBe('')
})

test('a style comes with the rule that sets it', async () => {
  expect((await pointAt(10))?.designBaseline).toMatchObject({
    styles: { color: 'rgb(1, 2, 3)' },
    sources: { color: 'selector .offer' },
    text: null,
  })
})

test('marked text and marked regions are told as such', async () => {
  const drag = async (from: [number, number], to: [number, number]) => {
    await page.mouse.move(...from)
    await page.mouse.down()
    await page.mouse.move(...to, { steps: 3 })
    await page.mouse.up()
  }
  // Runs along the words of `.plain`, from before the first to past the last, so that all of them
  // are marked.
  await drag([1, 170], [250, 170])
  expect(await captured()).toMatchObject({
    kind: 'text',
    selectedText: 'Some words to mark',
    immediate: false,
    region: null,
  })
  await take({ do: 'preview', styles: { color: 'blue' }, text: 'changed' })
  expect(await page.locator('.plain').textContent()).toBe('Some words to mark')
  await take({ do: 'discard', validMarkerNumbers: [] })
  captures = []
  // x 310 is beyond the things, which are 300 wide, so this marks a region: 380 - 310 = 70 wide
  // and 60 - 20 = 40 high.
  await drag([310, 20], [380, 60])
  expect(await captured()).toMatchObject({ kind: 'region', region: { x: 310, y: 20, width: 70, height: 40 } })
})

test('what is tried out is taken back, by one change, by discarding and once its marker counts no more', async () => {
  const button = page.locator('button')
  const style = () => button.getAttribute('style')
  const before = await button.innerHTML()
  await pointAt(10)
  await take({ do: 'preview', styles: { color: 'blue', 'font-size': '30px' }, text: 'Order' })
  expect(await button.innerHTML()).toBe('Order')
  // A preview replaces the one before it: without `font-size` and `text`, the size goes and the
  // old markup with its b element is back.
  await take({ do: 'preview', styles: { color: 'blue' } })
  expect(await style()).toBe('top: 0px; color: blue !important;')
  expect(await button.innerHTML()).toBe(before)
  await take({ do: 'commit', nextMarkerNumber: 0 })
  await expect(take({ do: 'commit' })).rejects.toThrow('missing pending comment')

  captures = []
  // The 0 in the commit doesn't set the count back: after 3 comes 4.
  expect(await pointAt(10)).toMatchObject({ markerNumber: 4 })
  await take({ do: 'preview', styles: { color: 'green' } })
  // What came first goes first, and leaves the later one as it is.
  await take({ do: 'keep', validMarkerNumbers: [], markers: [] })
  expect(await style()).toBe('top: 0px; color: green !important;')
  await take({ do: 'discard', validMarkerNumbers: [] })
  // Taking back the green must not bring back the blue that it had covered.
  expect(await style()).toBe('top: 0px;')

  await take({ do: 'end' })
  await button.click()
  expect(await page.title()).toBe('clicked')
})

test('a page that has loaded anew gets its markers and changes again, also where things come late', async () => {
  const { targetSelector, fromTarget } = (await pointAt(50)) ?? {}
  const kept = { number: 3, targetSelector, fromTarget, styles: { color: 'rgb(0, 0, 255)' }, text: 'Free' }
  const devtools = await page.context().newCDPSession(page)
  const markers = async () => {
    // `pierce` goes into shadow roots and frames too, so markers are found wherever the script
    // puts them.
    const { root } = await devtools.send('DOM.getDocument', { depth: -1, pierce: true })
    return [...JSON.stringify(root).matchAll(/left: (\d+)px; top: (\d+)px; transform/g)].map(([, x, y]) => [x, y])
  }
  expect(await markers()).toEqual([['12', '50']])
  await page.reload()
  await page.evaluate(script)
  // The reload has left an empty document, so the marker has no target until the next step fills
  // the page.
  await take({ do: 'keep', validMarkerNumbers: [3], markers: [kept] })
  await page.evaluate(`document.documentElement.innerHTML = ${JSON.stringify(PAGE.replace('<!doctype html>', ''))}`)
  await expect.poll(markers, { timeout: 5000 }).toEqual([['12', '50']])
  expect(await page.locator('p').first().textContent()).toBe('Free')
  await take({ do: 'keep', validMarkerNumbers: [], markers: [] })
  expect(await markers()).toEqual([])
  expect(await page.locator('p').first().textContent()).toBe('9 €')
})
