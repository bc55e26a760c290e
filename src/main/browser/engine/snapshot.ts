/*
 * Turns a live page into text or nodes for an agent, and leaves the refs in `tab.known` until the
 * tab's main frame navigates. `readPage` goes by the accessibility tree for `aria` and by
 * `readText` for other formats, then hides secrets, and only then measures or cuts. An open dialog
 * ends the reading before the page itself is asked for anything.
 */
import { textOf } from '@marnu/maker-shared/records'
import type { Page } from 'playwright-core'
import { hideFieldNodes, readAccessibilityTree } from './accessibilityTree'
import { FIND_LINKS, type Link, linkList } from './links'
import { bounded } from './numbers'
import type { PageFacts, PageFields } from './protocol'
import { PageRefusal } from './refusal'
import { pageScript } from './scripts'
import { type BuiltSnapshot, buildAiSnapshot, buildRoleSnapshot, cutSnapshot, optionsIn, statsOf } from './snapshotText'
import type { KnownRefs, Tab } from './tab'
import { withoutLog } from './targets'

const READ_MS = 10_000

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
    // `statsOf` gives only the two counts of refs here; its lines and chars for an empty text are
    // overwritten by those of the nodes.
    const stats = { ...statsOf('', refs), lines: nodes.length, chars: JSON.stringify(shown).length }
    return { format, ...(await factsOf(page)), nodes: shown, stats }
  }
  const { snapshot, refs, mode, frame } = await readText(tab, request, format)
  tab.known = { mode, refs, ...(frame && { frame }) }
  const links = request.urls === true ? linkList(await collectPageLinks(page)) : ''
  const shown = await secrets.hideInSnapshot(snapshot)
  // The links are joined on first, so that they are hidden in too. Cutting comes last: a secret
  // that the cut went through would no longer be found whole.
  const whole = secrets.hideIn(`${shown}${links}`)
  // The counts of refs stay those of the whole page, even when the text is cut.
  return { format, ...(await factsOf(page)), ...cutSnapshot(whole, refs, request.maxChars) }
}

type ReadText = BuiltSnapshot & Pick<KnownRefs, 'mode' | 'frame'>

async function readText({ page }: Tab, request: PageFields, format: string): Promise<ReadText> {
  const [selector, frame] = [textOf(request.selector), textOf(request.frame)]
  const timeout = bounded(request.timeoutMs, 500, 60_000, READ_MS)
  const options = optionsIn(request)
  // Here the library has already written refs into the text. Below, `buildRoleSnapshot` numbers
  // the things itself, and they are found again by role and name, within the same frame.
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
  // Without a selector or frame there is nothing to blame for a timeout, so the error goes on as
  // it is.
  if (!/Timeout|does not match any/i.test(String(error)) || !(selector || frame)) throw withoutLog(error)
  const refuse = (message: string) => new PageRefusal(message, { status: 404 })
  if (!frame) throw refuse(`selector not found: ${selector}`)
  // With `#card` in `#pay`, one `#pay` on the page blames `#card`, and none blames the frame.
  // Without a selector the frame is blamed uncounted.
  const isThere = selector && (await page.locator(frame).count())
  throw refuse(
    isThere ? `selector not found in frame: ${selector}` : `frame selector did not resolve to an iframe: ${frame}`,
  )
}

async function collectPageLinks(page: Page): Promise<readonly Link[]> {
  return page.evaluate(pageScript<readonly Link[]>(FIND_LINKS)).catch(() => []) // the page has moved on
}

const TITLE_MS = 1000

/** A page that hangs doesn't say its title. */
export async function factsOf(page: Page): Promise<PageFacts> {
  // Resolves to an empty title after a second, and the timer keeps no process alive.
  const late = new Promise<string>((resolve) => setTimeout(resolve, TITLE_MS, '').unref())
  return { url: page.url(), title: await Promise.race([page.title(), late]) }
}
