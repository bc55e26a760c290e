/*
 * Carries out what a page causes outside its own picture: it fills the clipboard, brings an opened
 * tab to the front and tells how downloads go. followNews picks the action by the type of the
 * news. The downloads and their single notice are kept in the module and so are shared by all tabs
 * and sessions.
 */
import { showInFolder } from '../../common/showInFolder'
import { translate } from '../../texts'
import { copyText } from '../../ui/copyText'
import { type NoticeHandle, notices } from '../../ui/notices'
import { sidebarTabs } from '../sidebar'
import type { OtherNews } from './PageLink'

const TAB_COMES_MS = 5000

/** What comes of a page outside of it: texts on the clipboard, files, other tabs. */
export function followNews(sessionId: string): (news: OtherNews) => void {
  return (news) => {
    if (news.type === 'copied') void copy(news.text, news.html)
    else if (news.type === 'lead') leadTo(sessionId, news.tabId)
    else if (news.type === 'download') tellDownload(news)
  }
}

type DownloadNews = Extract<OtherNews, { type: 'download' }>

/** Several have one notice: a row of them would cover what the page asks. */
const downloads = new Map<number, DownloadNews>()
let notice: NoticeHandle | undefined

function tellDownload(news: DownloadNews): void {
  // Once the notice is gone, its downloads are forgotten and the count begins anew.
  if (!notice?.isShown()) downloads.clear()
  downloads.set(news.id, news)
  // A failure gets a notice of its own and leaves the shared one, which is then redrawn for the
  // rest or dismissed if none is left.
  if (news.state === 'failed') {
    downloads.delete(news.id)
    notices.error(translate('rightSidebar.browser.download.failed', { name: news.name }))
  }
  showDownloads()
}

function showDownloads(): void {
  const all = [...downloads.values()]
  // A Map keeps the place of a key that is set again, so this is the download that began last, not
  // the one that changed last.
  const latest = all.at(-1)
  if (!latest) {
    notice?.dismiss()
    return
  }
  const isRunning = all.some(({ state }) => state === 'running')
  const { name, path } = latest
  // One running download makes the whole notice a running one: of two with one done, the words are
  // severalRunning with a count of 2. The folder action comes only when all are done.
  const words = all.length > 1 ? (isRunning ? 'severalRunning' : 'severalDone') : isRunning ? 'running' : 'done'
  const text = translate(`rightSidebar.browser.download.${words}`, { name, count: all.length })
  const action = { label: translate('chat.file.showInFolder'), onSelect: () => void showInFolder(path) }
  const content = isRunning ? ({ tone: 'loading', text } as const) : ({ tone: 'success', text, action } as const)
  if (notice?.isShown()) notice.update(content)
  else notice = notices.show(content)
}

/** Nobody tells any more how they end. */
export function leaveDownloads(): void {
  const running = [...downloads.values()].filter(({ state }) => state === 'running')
  for (const { id } of running) downloads.delete(id)
  if (running.length) showDownloads()
}

async function copy(text: string, html: string): Promise<void> {
  try {
    // The await keeps a rejection inside this try, so that the catch below gets to it.
    if (!html) return await copyText(text)
    const blob = (type: string, content: string) => new Blob([content], { type })
    const item = { 'text/plain': blob('text/plain', text), 'text/html': blob('text/html', html) }
    await navigator.clipboard.write([new ClipboardItem(item)])
  } catch {
    // If the formatted copy is refused, the plain text is tried alone, and only when that fails
    // too does the user hear of it.
    await copyText(text).catch(() => notices.error(translate('chat.copyFailed')))
  }
}

/** The tab that a click has opened comes in front as soon as it is there. */
function leadTo(sessionId: string, tabId: string): void {
  const isThere = () => sidebarTabs.getSessionTabs(sessionId)?.tabs.some(({ id }) => id === tabId)
  const show = () => {
    if (!isThere()) return
    stop()
    queueMicrotask(() => {
      sidebarTabs.setActiveTab(sessionId, tabId)
      // The keys go where the user has gone.
      requestAnimationFrame(() =>
        document.querySelector<HTMLElement>('[data-page-keys]')?.focus({ preventScroll: true }),
      )
    })
  }
  const stop = sidebarTabs.subscribe(show)
  // Gives up waiting, so that a tab that never comes leaves no subscription behind.
  setTimeout(stop, TAB_COMES_MS)
  // The tab may be there already, with no change to come. This call has to follow the
  // subscription, because show uses stop.
  show()
}
