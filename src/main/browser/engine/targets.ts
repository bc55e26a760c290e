/*
 * Turns what a request names into a Playwright locator, and Playwright's failures into short
 * messages for an agent. A target comes from a query, a selector or a ref, tried in that order; a
 * ref is resolved through what the tab remembers of its last snapshot. Locators are lazy, so
 * nothing is searched in the page here, and a missing element shows up when somebody acts on it.
 * The label kept beside the locator is what the error translation puts into its message.
 */
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { FrameLocator, Locator, Page } from 'playwright-core'
import { errorText } from '../../foundation/errorCode'
import { PageRefusal } from './refusal'
import { INTERACTIVE_ROLES, type SnapshotRef } from './snapshotText'
import type { Tab } from './tab'

/** What `readAccessibilityTree` writes on the things that it names. */
export const MARK = 'data-marnu-ref'

export interface Target {
  readonly element: Locator
  /** As messages call it. */
  readonly label: string
}

type Fields = Readonly<Record<string, unknown>>
type Role = Parameters<Page['getByRole']>[0]
type Place = Page | FrameLocator

/** The thing that a request names: by a query, a selector, or a name from the last look. */
export function findTarget(tab: Tab, kind: string, { query, selector, ref, frame }: Fields): Target {
  const frameSelector = textOf(frame)
  // The frame applies to queries and selectors. A ref ignores it, as its snapshot has recorded its
  // own.
  const place = frameSelector ? tab.page.frameLocator(frameSelector) : tab.page
  if (isRecord(query)) return { element: findByQuery(place, query), label: JSON.stringify(query) }
  const css = textOf(selector)
  if (css) return { element: place.locator(css), label: css }
  const name = textOf(ref) && plainRef(String(ref))
  if (!name) throw new PageRefusal(`${kind} requires ref, selector, or query`, { status: 400 })
  // Names count for the last snapshot alone, so one that it doesn't hold is refused here instead
  // of being searched for in the page.
  const known = tab.known?.refs.get(name)
  if (!tab.known || !known) {
    throw new PageRefusal(`unknown or stale snapshot ref: ${name}; take a new snapshot`, { status: 400 })
  }
  return { element: findByRef(tab, name, known), label: name }
}

/** Agents copy more than the name. */
const plainRef = (ref: string) =>
  ref
    .trim()
    .replace(/^\[?(?:ref=|@)?/, '')
    .replace(/\]$/, '')

/**
 * How a ref is found depends on how its snapshot was made: by the attribute written on the
 * element, by Playwright's own refs, or by role and name within the snapshot's frame. The marker
 * is asked first, as it belongs to the single ref and not to the whole snapshot.
 */
function findByRef({ page, known }: Tab, ref: string, about: SnapshotRef): Locator {
  if (about.domMarker) return page.locator(`[${MARK}="${ref}"]`)
  if (known?.mode === 'aria') return page.getByRef(ref)
  const place = known?.frame ? page.frameLocator(known.frame) : page
  const { role, name, nth } = about
  const found = place.getByRole(role as Role, { ...(name && { name, exact: true }) })
  // Without a number the locator stays strict, so acting on it fails if the page has since gained
  // a second match.
  return nth === undefined ? found : found.nth(nth)
}

/** All that the query says holds for the thing. */
function findByQuery(place: Place, query: Fields): Locator {
  const { css, role, name, text, label, placeholder, testId } = Object.fromEntries(
    Object.entries(query).map(([key, value]) => [key, textOf(value)?.trim()]),
  )
  // Anything but a literal true, even the string "true", leaves matching loose.
  const exact = query.exact === true
  const ofRole = (one: string) => place.getByRole(one as Role, { ...(name && { name, exact }) })
  // A name without a role is looked for under every interactive role, and headings and images too,
  // joined by "or".
  const named = () => [...INTERACTIVE_ROLES, 'heading', 'img'].map(ofRole).reduce((all, one) => all.or(one))
  const lookups = [
    css && place.locator(css),
    role ? ofRole(role) : name && named(),
    label && place.getByLabel(label, { exact }),
    placeholder && place.getByPlaceholder(placeholder, { exact }),
    testId && place.getByTestId(testId),
  ].filter((lookup): lookup is Locator => typeof lookup === 'object')
  // Alone, text finds the element that holds it most closely. Beside other lookups that would
  // often miss: in a button with a nested span the text belongs to the span. So there any element
  // counts whose whole content has the text, and the intersection below picks the button.
  if (text && !lookups.length) lookups.push(place.getByText(text, { exact }))
  else if (text) {
    // An exact text becomes a pattern from start to end, with its special characters escaped:
    // "Save (1)" matches " Save (1) " but not "Save (1) now".
    const hasText = exact ? new RegExp(`^\\s*${text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}\\s*$`) : text
    lookups.push(place.locator('*').filter({ hasText }))
  }
  const [first, ...others] = lookups
  if (!first) throw new PageRefusal('element query requires at least one lookup field', { status: 400 })
  const found = others.reduce((all, one) => all.and(one), first)
  // Counted from zero among the elements left after all lookups are combined. Without an index,
  // several matches remain an error once somebody acts.
  return Number.isInteger(query.index) ? found.nth(Number(query.index)) : found
}

/** What went wrong, as advice for the agent. */
export function translateLocatorError(error: unknown, label: string): Error {
  const text = errorText(error)
  const says = (...parts: readonly string[]) => parts.some((part) => text.includes(part))
  if (says('strict mode violation')) {
    // "resolved to 3 elements" gives "3"; a message in another form still reads well with
    // "multiple".
    const count = /resolved to (\d+) elements/.exec(text)?.[1] ?? 'multiple'
    return new Error(
      `Selector "${label}" matched ${count} elements. Run a new snapshot to get updated refs, or use a different ref.`,
    )
  }
  // The library tells all that it tried: the last obstacle counts more than that it was looking for the thing.
  if (says('intercepts pointer events', 'not receive pointer events')) {
    return new Error(
      `Element "${label}" is not interactable (hidden or covered). Try scrolling it into view, closing overlays, or re-snapshotting.`,
    )
  }
  if (says('element is not enabled')) return new Error(`Element "${label}" is disabled.`)
  // Wide on purpose of order: "waiting for locator(" meets both halves by itself, and it stands in
  // many logs. The narrower cases have to be asked before it.
  if (says('Timeout', 'waiting for') && says('to be visible', 'not visible', 'waiting for locator(')) {
    return new Error(`Element "${label}" not found or not visible. Run a new snapshot to see current page elements.`)
  }
  if (says('not visible')) {
    return new Error(
      `Element "${label}" is not interactable (hidden or covered). Try scrolling it into view, closing overlays, or re-snapshotting.`,
    )
  }
  return withoutLog(error)
}

/** The library's report of its tries is of no use to anybody else. */
export function withoutLog(error: unknown): Error {
  // From "locator.click: Error: No node\nCall log: …" remains "No node": the log is cut first,
  // then colours, then the name of the call.
  if (!(error instanceof Error)) return new Error(String(error))
  const [said = ''] = error.message.split('\nCall log:')
  // biome-ignore lint/suspicious/noControlCharactersInRegex: colours of a terminal
  const plain = said.replace(/\u001b\[\d+m/g, '').replace(/^\w+\.\w+: (?:Error: )?/, '')
  // An untouched message returns the same object, which keeps its class. Otherwise callers get a
  // plain Error and find the first one as its cause.
  if (plain === error.message) return error
  return new Error(plain, { cause: error })
}
