import type { AtContextCatalog } from '@marnu/maker-shared/channels'
import { browserTabHref, desktopWindowHref } from '@marnu/maker-shared/references/hrefs'
import * as fuzzysort from 'fuzzysort'
import type { MentionMatch } from '../fileMatches'

/** Of each kind, until somebody types. */
const FIRST_OF_KIND = 3
const MOST_MATCHES = 8
const LEAST_SCORE = 0.5
/** Of two that fit alike, the file is meant more often. */
const WEIGHT = 0.85

const BROWSERS = /\b(chrome|chromium|safari|firefox|edge|brave|opera|vivaldi|arc)\b/i
/** Browsers write their own name behind the title of a page. */
const pageTitleOf = (title: string) =>
  title
    .replace(/ [-–—] [^-–—]{1,60}$/, '')
    .trim()
    .toLowerCase()

/** The pages and windows that a message can name. A browser that shows the same page as a tab here is not meant. */
export function createWindowFinder(catalog: AtContextCatalog): (query: string) => MentionMatch[] {
  const tabs = catalog.browserTabs.map((tab) => ({
    kind: 'browser-tab' as const,
    path: browserTabHref(tab),
    label: tab.title,
    detail: tab.url,
  }))
  const titles = new Set(catalog.browserTabs.map(({ title }) => title.trim().toLowerCase()))
  const windows = catalog.desktopWindows
    .filter(({ appName, title }) => {
      const isShownHere = titles.has(title.trim().toLowerCase()) || titles.has(pageTitleOf(title))
      return !(BROWSERS.test(appName) && isShownHere)
    })
    .map((window) => ({
      kind: 'desktop-window' as const,
      path: desktopWindowHref(window),
      label: window.title,
      detail: window.appName,
    }))
  return (query) => {
    if (!query) {
      return [...tabs.slice(0, FIRST_OF_KIND), ...windows.slice(0, FIRST_OF_KIND)].map((one) => ({ ...one, score: 0 }))
    }
    const found = fuzzysort.go(query, [...tabs, ...windows], {
      keys: ['label', 'detail'],
      limit: MOST_MATCHES,
      threshold: LEAST_SCORE,
    })
    return found.map(({ obj, score }) => ({ ...obj, score: score * WEIGHT }))
  }
}
