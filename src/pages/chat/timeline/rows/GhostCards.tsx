/*
 * Shows the cards of plug-ins in frames within the timeline. WorkCards turns a timeline item into
 * the tool use ids of its calls, and GhostCards looks up the cards for such places in the shared
 * store and has the session's cards loaded. Each Card writes its HTML into a frame, and once that
 * has loaded, the page outside measures the content and listens for presses in it. Heights live in
 * a map for the whole module and are also sent to the host, so a card that is mounted again starts
 * at its last height.
 */
import { type GhostCard, limitCardHeight } from '@marnu/maker-shared/ghosts/cards'
import { isGhostCardLink } from '@marnu/maker-shared/ghosts/hosts'
import { useEffect, useMemo, useRef, useState } from 'react'
import { openLink } from '../../../common/linkOpening'
import { tellFailure } from '../../../common/tellFailure'
import { useIsDarkTheme } from '../../../common/theme/useIsDarkTheme'
import { visibleText } from '../../../common/visibleText'
import { bridgeOf } from '../../../host'
import { useMarkdownPlace } from '../../../markdown'
import { cardsAt, ghostCards } from '../../../stores/ghostCards'
import { useText } from '../../../texts'
import { useStore } from '../../../ui/useStore'
import { activitiesOf } from '../model/activities'
import { buildGhostCardDocument, windowStyle } from '../model/cardDocument'
import type { TimelineItem } from '../model/timelineItems'
import { readToolCall } from '../model/toolCalls'
import styles from './ghostCards.module.css'

/** What plug-ins show of their work, however far the agent's is folded. */
export function WorkCards({ item }: { readonly item: TimelineItem }) {
  const places = useMemo(() => {
    // Only a work group can be streaming. For other items the flag is false.
    const isStreaming = item.type === 'work_group' && item.isStreaming
    return activitiesOf([item], isStreaming).map(({ call }) => readToolCall(call.message).toolUseId)
  }, [item])
  return <GhostCards places={places} />
}

/** The cards of these calls or messages. */
export function GhostCards({ places }: { readonly places: readonly (string | undefined)[] }) {
  const { sessionId = '' } = useMarkdownPlace()
  const all = useStore(ghostCards)
  const cards = useMemo(() => cardsAt(all, sessionId, places), [all, sessionId, places])
  useEffect(() => {
    // Without a session there is nothing to load, and the empty default id stops here.
    if (sessionId) void ghostCards.load(sessionId)
  }, [sessionId])
  return cards.map((card) => <Card key={card.id} card={card} />)
}

/** Of a card's height, until it is drawn anew. */
const MAX_CHANGES = 200
const PRESSABLE = '[data-ghost-action], [data-ghost-link]'
/** Rows leave the page when they are out of sight, and come back as high as they were. */
const heights = new Map<string, number>()

function Card({ card }: { readonly card: GhostCard }) {
  const t = useText()
  const { id, ghostName, sessionId, html, animatedHtml = html } = card
  const isDark = useIsDarkTheme()
  const frame = useRef<HTMLIFrameElement>(null)
  // The last height measured on this page comes before the one the card was stored with.
  const [height, setHeight] = useState(heights.get(card.id) ?? card.height)
  // Holds the controller of the document now followed. Aborting it takes off both listeners and
  // the size observer together.
  const listeners = useRef<AbortController>(null)
  // A ref and not state, so that a second click in the same moment sees it at once, before any
  // render.
  const pressed = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the colours are read anew for another theme.
  const page = useMemo(
    () => buildGhostCardDocument(animatedHtml, windowStyle(), location.origin),
    [animatedHtml, isDark],
  )
  // Reads the ref at unmount, not at mount, so it ends the listeners of the latest load.
  useEffect(() => () => listeners.current?.abort(), [])
  const name = visibleText(ghostName)
  const label = t('chat.ghostCard.label', { name })

  const press = (event: Event) => {
    // The target may be a node without closest, hence the optional call. An instanceof Element
    // check would fail here, as elements of the frame belong to another window's classes.
    const target = (event.target as Element | null)?.closest?.(PRESSABLE)
    if (!target || target.hasAttribute('disabled')) return
    // Keeps the browser's own response, such as following an anchor, from happening within the
    // frame.
    event.preventDefault()
    const link = target.getAttribute('data-ghost-link')
    const action = target.getAttribute('data-ghost-action')
    // A double click is one.
    if (action && !pressed.current) {
      pressed.current = true
      void tellFailure(() => bridgeOf(sessionId).ghostCards.press(id, action)).then(() => {
        pressed.current = false
      })
    } else if (isGhostCardLink(link)) void openLink(link)
  }
  /** Nothing runs in the frame: this page measures it, and hears what is pressed there. */
  const follow = () => {
    // The document can be reached because the sandbox allows the same origin, while scripts stay
    // off because it doesn't allow them.
    const { contentDocument: shown } = frame.current ?? {}
    // A new theme or new HTML gives a new srcDoc and so another load. The old document is let go
    // before the new one is followed, even if the new one has no body.
    listeners.current?.abort()
    const following = new AbortController()
    listeners.current = following
    const { signal } = following
    if (!shown?.body) return
    let changes = 0
    let last = 0
    const measure = () => {
      const { scrollHeight } = shown.body
      // The frame gets the limited height, while the full one is kept to tell whether the content
      // must scroll.
      const next = limitCardHeight(scrollHeight)
      // One whose content follows the height of its frame would never come to rest.
      if (next !== last && ++changes > MAX_CHANGES) {
        // The 201st change is no longer applied: the height stays as it was and the content
        // scrolls from then on.
        shown.documentElement.style.overflow = 'auto'
        observer.disconnect()
        return
      }
      last = next
      // If 900 pixels of content were limited to 600, the frame would scroll. Content that fits
      // has its scrollbar hidden.
      shown.documentElement.style.overflow = next < scrollHeight ? 'auto' : 'hidden'
      setHeight(next)
      // Must come before the map is updated, or the two would be equal and the host would never
      // hear of a change. An unchanged height isn't sent.
      if (next !== (heights.get(id) ?? card.height)) bridgeOf(sessionId).ghostCards.keepHeight(id, next)
      heights.set(id, next)
    }
    const observer = new ResizeObserver(measure)
    observer.observe(shown.body)
    signal.addEventListener('abort', () => observer.disconnect())
    shown.addEventListener('click', press, { signal })
    shown.addEventListener(
      'keydown',
      (event) => {
        // A button presses itself.
        const isButton = (event.target as Element | null)?.localName === 'button'
        // Enter and the space bar press marked elements that aren't buttons. For a button the
        // browser makes a click of the key, so handling it here too would press twice. Repeats
        // from a held key are left out.
        if (!isButton && !event.repeat && (event.key === 'Enter' || event.key === ' ')) press(event)
      },
      { signal },
    )
  }
  return (
    <section className={styles.card} aria-label={label}>
      <p className={styles.source}>{`${t('chat.speaker.plugin')} ${name}`}</p>
      <iframe ref={frame} title={label} sandbox="allow-same-origin" srcDoc={page} style={{ height }} onLoad={follow} />
    </section>
  )
}
