import { textOf } from '@marnu/maker-shared/records'
import type { Page } from 'playwright-core'
import { hideFieldNodes, readAccessibilityTree } from './accessibilityTree'
import { bounded, isNumber } from './numbers'
import type { PageFacts, PageFields } from './protocol'
import { PageRefusal } from './refusal'
import { pageScript } from './scripts'
import { type BuiltSnapshot, buildAiSnapshot, buildRoleSnapshot, type SnapshotOptions, statsOf } from './snapshotText'
import type { KnownRefs, Tab } from './tab'
import { withoutLog } from './targets'

const READ_MS = 10_000
const MAX_LINKS = 100
const TRUNCATED = '\n\n[...TRUNCATED - page too large]'

/** A page as agents read it: one line for each thing, with the name by which it can be reached. */
export async function readPage(tab: Tab, request: PageFields): Promise<Readonly<Record<string, unknown>>> {
  const { page, dialogs, secrets } = tab
  const format = textOf(request.snapshotFormat) ?? 'ai'
  const [dialog] = dialogs.open()
  if (dialog) {
    const stats = { lines: 0, chars: 0, refs: 0, interactive: 0 }
    return { format, url: page.url(), barrier: { kind: 'page-dialog', dialog }, stats }
  }
  if (format === 'aria') {
    const { nodes, refs } = await readAccessibilityTree(tab, request)
    tab.known = { mode: 'role', refs }
    const shown = secrets.hideIn(hideFieldNodes(nodes, await secrets.judgeFieldTexts()))
    const stats = { ...statsOf('', refs), lines: nodes.length, chars: JSON.stringify(shown).length }
    return { format, ...(await factsOf(page)), nodes: shown, stats }
  }
  const { snapshot, refs, mode, frame } = await readText(tab, request, format)
  tab.known = { mode, refs, ...(frame && { frame }) }
  const links = request.urls === true ? linkList(await collectPageLinks(page)) : ''
  const shown = await secrets.hideInSnapshot(snapshot)
  const whole = secrets.hideIn(`${shown}${links}`)
  const maxChars = isNumber(request.maxChars) && request.maxChars >= 1 ? Math.floor(request.maxChars) : undefined
  const isTooLong = maxChars !== undefined && whole.length > maxChars
  const text = isTooLong ? `${whole.slice(0, maxChars)}${TRUNCATED}` : whole
  const facts = await factsOf(page)
  return { format, ...facts, snapshot: text, stats: statsOf(text, refs), ...(isTooLong && { truncated: true }) }
}

type ReadText = BuiltSnapshot & Pick<KnownRefs, 'mode' | 'frame'>

async function readText({ page }: Tab, request: PageFields, format: string): Promise<ReadText> {
  const [selector, frame] = [textOf(request.selector), textOf(request.frame)]
  const timeout = bounded(request.timeoutMs, 500, 60_000, READ_MS)
  const options = optionsIn(request)
  if (format === 'ai' || request.refsMode === 'aria') {
    if (format !== 'ai' && (selector || frame)) {
      throw new PageRefusal('refs=aria does not support selector/frame snapshots yet.', { status: 400 })
    }
    const place = frame ? page.frameLocator(frame) : page
    const part = selector || frame ? place.locator(selector ?? ':root').first() : page
    const text = await part
      .ariaSnapshot({ mode: 'ai', timeout })
      .catch((error) => failToFind(page, error, selector, frame))
    return { ...buildAiSnapshot(text, options), mode: 'aria' }
  }
  const place = frame ? page.frameLocator(frame) : page
  const text = await place
    .locator(selector ?? ':root')
    .ariaSnapshot({ timeout })
    .catch((error) => failToFind(page, error, selector, frame))
  return { ...buildRoleSnapshot(text, options), mode: 'role', ...(frame && { frame }) }
}

async function failToFind(page: Page, error: unknown, selector?: string, frame?: string): Promise<never> {
  if (!/Timeout|does not match any/i.test(String(error)) || !(selector || frame)) throw withoutLog(error)
  const refuse = (message: string) => new PageRefusal(message, { status: 404 })
  if (!frame) throw refuse(`selector not found: ${selector}`)
  const isThere = selector && (await page.locator(frame).count())
  throw refuse(
    isThere ? `selector not found in frame: ${selector}` : `frame selector did not resolve to an iframe: ${frame}`,
  )
}

const optionsIn = ({ interactive, compact, maxDepth }: PageFields): SnapshotOptions => ({
  interactive: interactive === true,
  compact: compact === true,
  ...(isNumber(maxDepth) && maxDepth >= 0 && { maxDepth }),
})

interface Link {
  readonly text: string
  readonly url: string
}

/** Page code: each address once, in the order of the page. */
const FIND_LINKS = `() => {
  const found = new Map()
  for (const anchor of document.querySelectorAll('a[href]')) {
    const url = anchor.href
    if (typeof url !== 'string' || !url || found.has(url)) continue
    const said = (anchor.textContent || '').trim() || anchor.getAttribute('aria-label') || ''
    found.set(url, said.replace(/\\s+/g, ' ').trim().slice(0, 120) || url)
    if (found.size >= ${MAX_LINKS}) break
  }
  return [...found].map(([url, text]) => ({ text, url }))
}`

async function collectPageLinks(page: Page): Promise<readonly Link[]> {
  return page.evaluate(pageScript<readonly Link[]>(FIND_LINKS)).catch(() => []) // the page has moved on
}

const linkList = (links: readonly Link[]): string =>
  links.length ? `\n\nLinks:\n${links.map(({ text, url }, at) => `${at + 1}. ${text} -> ${url}`).join('\n')}` : ''

const TITLE_MS = 1000

/** A page that hangs doesn't say its title. */
export async function factsOf(page: Page): Promise<PageFacts> {
  const late = new Promise<string>((resolve) => setTimeout(resolve, TITLE_MS, '').unref())
  return { url: page.url(), title: await Promise.race([page.title(), late]) }
}
