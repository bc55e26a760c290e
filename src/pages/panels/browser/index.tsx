/*
 * Shows one browser tab with its address bar, notes, search, comments and the page itself. The
 * address and title come from the tab's stored state, while loading, history, login and capture
 * come from a PageLink that is made once per mounted tab. Commands from keys, buttons and the menu
 * go to the session's browser bridge, and their effect comes back through those two sources. What
 * the user types or has just asked for is kept locally and only covers the real address until that
 * catches up.
 */
import { addressHeldBack } from '@marnu/maker-shared/heldBackAddress'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { ArrowLeft, ArrowRight, Ellipsis, MessageSquarePlus, RotateCw, X } from 'lucide-react'
import { type FormEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { openOutside } from '../../common/linkOpening'
import { tellFailure } from '../../common/tellFailure'
import { BROWSER_KEYS, keyLabel } from '../../common/viewKeys'
import { bridgeOf } from '../../host'
import type { RightPanelProps } from '../../rightPanels'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { IconButton } from '../../ui/IconButton'
import { Menu, type MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { useStore } from '../../ui/useStore'
import { sidebarTabs } from '../sidebar'
import styles from './Browser.module.css'
import { CommentForm } from './CommentForm'
import { FindBar } from './FindBar'
import { commandOf, type PanelCommand } from './keys'
import { PageLink } from './PageLink'
import { PageView } from './PageView'
import { followNews, leaveDownloads } from './pageNews'
import { usePageComments } from './usePageComments'
import { useReloadAfterTurn } from './useReloadAfterTurn'
import { changeZoom, siteOf, siteZoom } from './zoom'

/** A page of a foreign site beside the conversation. The session's agent sees it, too. */
export default function BrowserBody({ sessionId, tab }: RightPanelProps) {
  // Another session or tab gives another key and so a fresh TabBody. Without it the link, the
  // typed address and the isNew mark of one tab would carry over to the next.
  return <TabBody key={`${sessionId} ${tab.id}`} sessionId={sessionId} tab={tab} />
}

function TabBody({ sessionId, tab }: RightPanelProps) {
  const t = useText()
  // The stored state has no reliable shape, so anything but a record counts as empty and leads to
  // an empty address.
  const state = isRecord(tab.state) ? tab.state : {}
  const url = textOf(state.url) ?? ''
  // The address as the user may see it. For an address held back this is its href, and about:blank
  // becomes empty, which also turns off the actions that need a page, such as search and copying.
  const shown = url === 'about:blank' ? '' : (addressHeldBack(url)?.href ?? url)
  /** Nobody has named a page yet. One that a site has opened empty may still get something. */
  const [isNew] = useState(url === '')
  // The initializer runs once per mount, so later renders keep the same link. The address is a
  // function and is asked for when the link calls it. A new tab has nothing to wait for, so its
  // loading mark is taken away at once.
  const [link] = useState(() => {
    const opened = new PageLink({
      address: () => bridgeOf(sessionId).webBrowser.view(sessionId, tab.id),
      onNews: followNews(sessionId),
    })
    if (isNew) opened.change({ isLoading: false })
    return opened
  })
  const { isLoading, canGoBack, canGoForward, wantsPasskey, furtherFiles, isPointing, capture, login } = useStore(link)
  const comments = usePageComments(link, sessionId, shown)
  const site = siteOf(url)
  // Zoom is kept per site and not per tab, and a site without an entry stands at 1.
  const zoom = useStore(siteZoom)[site] ?? 1
  // The user's draft of the address. Null means that nobody is typing, whereas an empty string is
  // a field the user has cleared and must stay empty.
  const [typed, setTyped] = useState<string | null>(null)
  /** Where the user goes from here, until the page has come. */
  const [way, setWay] = useState<{ readonly from: string; readonly to: string } | null>(null)
  // The target counts only while the tab is still at the address it was left from. Going from A to
  // B stores from A and to B, so the goal is B; once url turns to B, from no longer matches and
  // the goal is null.
  const goal = way?.from === url ? way.to : null
  const [isFinding, setIsFinding] = useState(false)
  const panel = useRef<HTMLDivElement>(null)
  const address = useRef<HTMLInputElement>(null)

  // Looks only inside this panel, since other panels can hold an element with the same mark. Does
  // nothing when there is none.
  const focusPage = () => panel.current?.querySelector<HTMLElement>('[data-page-keys]')?.focus({ preventScroll: true })
  const move = (step: 'back' | 'forward' | 'reload' | 'stop') =>
    void tellFailure(() => bridgeOf(sessionId).webBrowser.move(sessionId, tab.id, step))
  const renew = () => void tellFailure(() => bridgeOf(sessionId).webBrowser.renew(sessionId, tab.id))
  const openTab = (wanted: string) => void sidebarTabs.createTab(sessionId, 'web-browser', { url: wanted })
  // The function is returned as the effect's cleanup, so it runs when the tab's body unmounts and
  // not when it mounts.
  useEffect(() => leaveDownloads, [])
  // Covers a load that ends without a new address, where the comparison with from would keep the
  // goal on show. It runs when isLoading changes, so a target set while nothing loads stays until
  // the coming load is over.
  useEffect(() => {
    if (!isLoading) setWay(null)
  }, [isLoading])
  useReloadAfterTurn({ sessionId, tabId: tab.id, url, reload: () => move('reload') })

  // The last branch takes the commands that are themselves steps of move. The types hold this
  // together: a new key in BROWSER_KEYS that is no such step has to get a branch above it, or this
  // does not compile.
  const run = (command: PanelCommand) => {
    if (command === 'address') address.current?.focus()
    else if (command === 'find') setIsFinding(true)
    else if (command === 'new-tab') openTab('')
    else if (command === 'larger') changeZoom(site, 1)
    else if (command === 'smaller') changeZoom(site, -1)
    else if (command === 'normal') changeZoom(site, 0)
    else move(command)
  }
  /** Before the page has the key. */
  const onKeyDownCapture = (event: KeyboardEvent) => {
    // Escape ends the pointing only while no spot is captured. With a capture open the key goes on
    // to whatever has the focus. As this is the capture phase, it also comes before the address
    // field's own Escape.
    if (event.key !== 'Escape' || !isPointing || capture) return
    event.preventDefault()
    event.stopPropagation()
    comments.toggle()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const command = commandOf(event)
    // Keys that are no command, and those an input method is still using, go on untouched.
    if (!command || event.nativeEvent.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    run(command)
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // A blank draft falls back to the shown address, so Enter in an untouched field loads the same
    // page again. In an empty tab nothing is left and nothing happens.
    const wanted = typed?.trim() || shown
    if (!wanted) return
    // The handler of a rejection runs after submit has finished, so its setWay(null) comes after
    // the setWay below and takes the target away again. The notice shows at most 100 characters of
    // what was typed.
    bridgeOf(sessionId)
      .webBrowser.navigate(sessionId, tab.id, wanted)
      .catch(() => {
        setWay(null)
        notices.error(t('rightSidebar.browser.noAddress', { address: wanted.slice(0, 100) }))
      })
    setWay({ from: url, to: wanted })
    // With the draft gone the field shows the new target, unless a login names its own address.
    setTyped(null)
    focusPage()
  }
  const entries = (): readonly MenuEntry[] => [
    {
      label: t('rightSidebar.browser.find'),
      shortcut: keyLabel(BROWSER_KEYS.find),
      disabled: !shown,
      onSelect: () => run('find'),
    },
    { kind: 'separator' },
    { label: t('rightSidebar.browser.larger'), shortcut: keyLabel(BROWSER_KEYS.larger), onSelect: () => run('larger') },
    {
      label: t('rightSidebar.browser.smaller'),
      shortcut: keyLabel(BROWSER_KEYS.smaller),
      onSelect: () => run('smaller'),
    },
    {
      label: t('rightSidebar.browser.normal', { percent: Math.round(zoom * 100) }),
      shortcut: keyLabel(BROWSER_KEYS.normal),
      disabled: zoom === 1,
      onSelect: () => run('normal'),
    },
    { kind: 'separator' },
    { label: t('rightSidebar.browser.menu.copyAddress'), disabled: !shown, onSelect: () => void copyText(shown) },
    {
      label: t('rightSidebar.browser.menu.openOutside'),
      disabled: !shown,
      onSelect: () => void openOutside(shown),
    },
  ]

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: these are the keys of all that is in it
    <div ref={panel} className={styles.panel} data-has-find onKeyDown={onKeyDown} onKeyDownCapture={onKeyDownCapture}>
      <form className={styles.bar} onSubmit={submit}>
        <IconButton
          label={t('rightSidebar.browser.back')}
          icon={<ArrowLeft size={16} />}
          disabled={!canGoBack}
          onClick={() => move('back')}
        />
        <IconButton
          label={t('rightSidebar.browser.forward')}
          icon={<ArrowRight size={16} />}
          disabled={!canGoForward}
          onClick={() => move('forward')}
        />
        <IconButton
          label={t(`rightSidebar.browser.${isLoading ? 'stop' : 'reload'}`)}
          icon={isLoading ? <X size={16} /> : <RotateCw size={16} />}
          disabled={!shown && !isLoading}
          onClick={() => move(isLoading ? 'stop' : 'reload')}
        />
        <input
          ref={address}
          className={styles.address}
          aria-label={t('rightSidebar.browser.address')}
          placeholder={t('rightSidebar.browser.placeholder')}
          // Who is asked for a password sees for which page.
          value={typed ?? login?.url ?? goal ?? shown}
          spellCheck={false}
          // biome-ignore lint/a11y/noAutofocus: who opens a new tab wants to name a page
          autoFocus={!shown}
          onChange={(event) => setTyped(event.target.value)}
          onFocus={(event) => event.target.select()}
          onBlur={() => setTyped(null)}
          onKeyDown={(event) => {
            // Escape drops the draft, so the field shows the real address again, and gives the
            // keys back to the page. It is stopped here so that the panel's own key handler does
            // not see it.
            if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
            event.stopPropagation()
            setTyped(null)
            focusPage()
          }}
        />
        <IconButton
          label={t('rightSidebar.browser.comment.start')}
          icon={<MessageSquarePlus size={16} />}
          aria-pressed={isPointing}
          disabled={!shown}
          onClick={comments.toggle}
        />
        <Menu align="end" entries={entries}>
          <IconButton label={t('rightSidebar.browser.more')} icon={<Ellipsis size={16} />} />
        </Menu>
      </form>
      {isFinding && (
        <FindBar
          link={link}
          onClose={() => {
            setIsFinding(false)
            focusPage()
          }}
        />
      )}
      {isPointing && (
        <div role="status" className={styles.note}>
          {t('rightSidebar.browser.comment.hint')}
        </div>
      )}
      {wantsPasskey && (
        <div role="status" className={styles.note}>
          {t('rightSidebar.browser.passkey')}
          <Button size="small" onClick={() => void openOutside(shown)}>
            {t('rightSidebar.browser.menu.openOutside')}
          </Button>
          <IconButton
            label={t('ui.dismiss')}
            icon={<X size={14} />}
            onClick={() => link.change({ wantsPasskey: false })}
          />
        </div>
      )}
      {furtherFiles > 0 && (
        <div role="status" className={styles.note}>
          {t('rightSidebar.browser.download.further', { count: furtherFiles })}
          <Button size="small" onClick={() => link.send({ type: 'further-files', isWanted: true })}>
            {t('rightSidebar.browser.download.take')}
          </Button>
          <IconButton
            label={t('rightSidebar.browser.download.refuse')}
            icon={<X size={14} />}
            onClick={() => link.send({ type: 'further-files', isWanted: false })}
          />
        </div>
      )}
      <PageView
        link={link}
        name={textOf(state.title) || shown}
        zoom={zoom}
        isEmpty={isNew && !shown && goal === null}
        onZoom={(step) => changeZoom(site, step)}
        onRenew={renew}
        onOpenTab={openTab}
      >
        {capture && (
          <CommentForm
            key={`${capture.markerNumber} ${capture.point.x} ${capture.point.y}`}
            capture={capture}
            url={shown}
            zoom={zoom}
            onPreview={comments.preview}
            onAdd={async (said) => {
              // The focus moves only after the comment has been added. If adding fails, focusPage
              // is not reached.
              await comments.add(said)
              focusPage()
            }}
            onCancel={() => {
              comments.discard()
              focusPage()
            }}
          />
        )}
      </PageView>
    </div>
  )
}
