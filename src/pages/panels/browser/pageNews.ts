import { showInFolder } from '../../common/showInFolder'
import { translate } from '../../texts'
import { copyText } from '../../ui/copyText'
import { notices } from '../../ui/notices'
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

const downloads = new Map<number, ReturnType<typeof notices.loading>>()

function tellDownload({ id, name, state, path }: Extract<OtherNews, { type: 'download' }>) {
  const notice = downloads.get(id) ?? notices.loading(translate('rightSidebar.browser.download.running', { name }))
  downloads.set(id, notice)
  if (state === 'running') return
  downloads.delete(id)
  if (state === 'failed') {
    return notice.update({ tone: 'error', text: translate('rightSidebar.browser.download.failed', { name }) })
  }
  const action = { label: translate('chat.file.showInFolder'), onSelect: () => void showInFolder(path) }
  notice.update({ tone: 'success', text: translate('rightSidebar.browser.download.done', { name }), action })
}

/** Nobody tells any more how they end. */
export function leaveDownloads(): void {
  for (const notice of downloads.values()) notice.dismiss()
  downloads.clear()
}

async function copy(text: string, html: string): Promise<void> {
  try {
    if (!html) return await copyText(text)
    const blob = (type: string, content: string) => new Blob([content], { type })
    const item = { 'text/plain': blob('text/plain', text), 'text/html': blob('text/html', html) }
    await navigator.clipboard.write([new ClipboardItem(item)])
  } catch {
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
  setTimeout(stop, TAB_COMES_MS)
  show()
}
