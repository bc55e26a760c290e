import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { readToolCall, type ToolCall } from './toolCalls'

/** A web page in a tab beside the conversation. */
export interface UsedPage {
  readonly tabId: string
  readonly url: string
  readonly title: string
}

const SERVER = 'marnu_browser'
/** Tabs of the browser with its own window have short names: no sidebar leads there. */
const TAB_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/
const MOST = 5

/** The pages that an agent has used, by what it was told of them last. */
export function usedPages(calls: readonly ToolCall[]): readonly UsedPage[] {
  const pages = new Map<string, UsedPage>()
  for (const { message, result } of calls) {
    const { descriptor, input } = readToolCall(message)
    if (descriptor.kind !== 'generic' || descriptor.server !== SERVER || !result) continue
    // What a page says stands below.
    const told = parseJsonRecord(result.content.split('\n', 1)[0] ?? '') ?? {}
    const tabId = textOf(told.targetId) ?? textOf(told.tabId) ?? textOf(input.tab) ?? ''
    const known = pages.get(tabId)
    pages.delete(tabId)
    const url = textOf(told.url) ?? known?.url
    if (descriptor.name === 'browser_close' || told.ok !== true || !url || !TAB_ID.test(tabId)) continue
    pages.set(tabId, { tabId, url, title: textOf(told.title) ?? (url === known?.url ? known.title : '') })
  }
  return [...pages.values()].slice(-MOST)
}
