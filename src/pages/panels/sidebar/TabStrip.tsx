/*
 * Draws the tabs of a session as a strip and turns drags, keys, clicks and menu choices into calls
 * to its owner. It changes no tabs itself: closing and new orders go out through the callbacks,
 * and the result comes back as props. Its one piece of state is the gap where a dragged tab would
 * land. Dragging, keys and menu all meet in one move function that counts places as gaps between
 * tabs, while a separate helper derives each tab's name, icon and signs from its panel.
 */
import type { SidebarTab } from '@marnu/maker-shared/sidebarTabs'
import { File, Volume2, X } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useShortcutLabel } from '../../common/shortcutLabels'
import { isPressed, keyLabel, TAB_KEYS } from '../../common/viewKeys'
import { visibleText } from '../../common/visibleText'
import { RIGHT_PANELS } from '../../rightPanels'
import { type Translate, useText } from '../../texts'
import { ContextMenu, type MenuEntry } from '../../ui/Menu'
import { shownName } from '../files/filePaths'
import styles from './TabStrip.module.css'

/**
 * A type of its own lets the strip tell its tabs from files or text dragged over it.
 */
const TAB_TYPE = 'application/x-marnu-sidebar-tab'

interface TabStripProps {
  readonly tabs: readonly SidebarTab[]
  readonly activeId: string | undefined
  readonly onClose: (tab: SidebarTab) => void
  readonly onCloseOthers: (tab: SidebarTab) => void
  /**
   * Gets the ids of all tabs in their new order, not just the one that moved.
   */
  readonly onReorder: (orderedIds: readonly string[]) => void
}

/** The tabs of a session. They are moved by dragging or with the keys, and closed with the middle button, too. */
export function TabStrip({ tabs, activeId, onClose, onCloseOthers, onReorder }: TabStripProps) {
  const t = useText()
  const closeKeys = useShortcutLabel('close-right-tab')
  const strip = useRef<HTMLDivElement>(null)
  // The gap under the pointer, from 0 to the number of tabs; null while nothing is to be marked.
  const [dropPlace, setDropPlace] = useState<number | null>(null)
  useEffect(() => {
    if (activeId) strip.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [activeId])

  // Here `to` is a gap in the present order, with the moved tab still counted. Taking the tab out
  // shifts the gaps to its right down by one: in a, b, c, moving a to gap 2 inserts it at 1 and
  // gives b, a, c.
  const move = (id: string, to: number) => {
    const ids = tabs.map((tab) => tab.id)
    const from = ids.indexOf(id)
    // Stops an id that isn't in this strip, and steps beyond either end: the last of three tabs
    // moved right asks for gap 4.
    if (from < 0 || to < 0 || to > ids.length) return
    const others = ids.filter((other) => other !== id)
    onReorder(others.toSpliced(to > from ? to - 1 : to, 0, id))
  }
  const onKeyDown = (event: KeyboardEvent, tab: SidebarTab, place: number) => {
    if (event.key === TAB_KEYS.close.key) onClose(tab)
    else if (isPressed(TAB_KEYS.moveLeft, event)) move(tab.id, place - 1)
    else if (isPressed(TAB_KEYS.moveRight, event)) move(tab.id, place + 2)
    else return
    // Reached only for the keys handled above; others keep their default, such as Radix's arrow
    // keys between tabs.
    event.preventDefault()
  }
  // The count of tab centres left of the pointer is the gap. With centres at 50, 150 and 250, a
  // pointer at 160 gives gap 2. The dragged tab counts too, as `move` expects.
  const placeUnder = ({ clientX }: DragEvent) => {
    const centres = [...(strip.current?.querySelectorAll('[role="tab"]') ?? [])].map((tab) => {
      const { left, width } = tab.getBoundingClientRect()
      return left + width / 2
    })
    return centres.filter((centre) => centre < clientX).length
  }
  // A gap is marked before the tab that follows it. The last gap has none, so with three tabs gap
  // 3 is marked after the tab at place 2.
  const dropMarkAt = (place: number) => {
    if (dropPlace === place) return 'before'
    return dropPlace === tabs.length && place === tabs.length - 1 ? 'after' : undefined
  }
  const onDragOver = (event: DragEvent) => {
    // While dragging, the browser reveals only the types, not the data, so the id can't be checked
    // before the drop.
    if (!event.dataTransfer.types.includes(TAB_TYPE)) return
    // Without this the browser would not allow a drop here.
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    setDropPlace(placeUnder(event))
  }
  const onDrop = (event: DragEvent) => {
    setDropPlace(null)
    const id = event.dataTransfer.getData(TAB_TYPE)
    if (!id) return
    event.preventDefault()
    move(id, placeUnder(event))
  }
  // The disabled entries match the limits in `move`, so the menu offers no step that would do
  // nothing.
  const menuOf = (tab: SidebarTab, place: number): readonly MenuEntry[] => [
    {
      label: t('rightSidebar.tabs.moveLeft'),
      shortcut: keyLabel(TAB_KEYS.moveLeft),
      disabled: place === 0,
      onSelect: () => move(tab.id, place - 1),
    },
    {
      label: t('rightSidebar.tabs.moveRight'),
      shortcut: keyLabel(TAB_KEYS.moveRight),
      disabled: place === tabs.length - 1,
      // Gap `place + 1` is the tab's own right edge and would change nothing; one further is past
      // its neighbour.
      onSelect: () => move(tab.id, place + 2),
    },
    { kind: 'separator' },
    { label: t('rightSidebar.tabs.close'), ...(closeKeys && { shortcut: closeKeys }), onSelect: () => onClose(tab) },
    { label: t('rightSidebar.tabs.closeOthers'), disabled: tabs.length < 2, onSelect: () => onCloseOthers(tab) },
  ]

  return (
    <Tabs.List
      ref={strip}
      aria-label={t('rightSidebar.label')}
      className={styles.strip}
      onDragOver={onDragOver}
      onDragLeave={() => setDropPlace(null)}
      onDrop={onDrop}
    >
      {tabs.map((tab, place) => {
        const { name, label, Icon, picture, isAudible, isNew } = describeTab(tab, t)
        return (
          <ContextMenu key={tab.id} entries={menuOf(tab, place)}>
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard does all of it at the tab within. */}
            <div
              role="presentation"
              className={styles.tab}
              data-active={tab.id === activeId || undefined}
              data-drop={dropMarkAt(place)}
              draggable
              onDragStart={({ dataTransfer }) => {
                // Must permit the 'move' that `onDragOver` asks for, or the browser refuses the
                // drop.
                dataTransfer.effectAllowed = 'move'
                dataTransfer.setData(TAB_TYPE, tab.id)
              }}
              onDragEnd={() => setDropPlace(null)}
              onAuxClick={({ button }) => button === 1 && onClose(tab)}
            >
              <Tabs.Trigger
                value={tab.id}
                className={styles.trigger}
                aria-label={label}
                aria-keyshortcuts={TAB_KEYS.close.key}
                title={label === name ? undefined : label}
                onKeyDown={(event) => onKeyDown(event, tab, place)}
              >
                {picture ? <img src={picture} alt="" width={14} height={14} /> : <Icon size={14} />}
                <span className={styles.name}>{name}</span>
                {isAudible && <Volume2 size={12} />}
                {isNew && <span className={styles.dot} />}
              </Tabs.Trigger>
              {/* For the mouse alone: from the keyboard a tab is closed by its key or its menu. */}
              <button
                type="button"
                tabIndex={-1}
                aria-hidden
                className={styles.close}
                title={t('rightSidebar.tabs.close')}
                onClick={() => onClose(tab)}
              >
                <X size={12} />
              </button>
            </div>
          </ContextMenu>
        )
      })}
    </Tabs.List>
  )
}

/**
 * A file's name goes before a page's title, and that before the panel's title. A kind without a
 * panel shows the kind itself and the file icon.
 */
function describeTab({ kind, state }: SidebarTab, t: Translate) {
  const panel = RIGHT_PANELS.find(({ id }) => id === kind)
  const title = panel ? t(panel.title) : kind
  const file = panel?.files?.shownIn(state)
  const page = panel?.several?.titleIn(state)
  const name = file ? shownName(file) : page ? visibleText(page) : title
  // Read by position below, audible first and new second, so absent signs are filtered out only
  // for the label.
  const signs = [
    panel?.several?.isAudibleIn(state) && t('rightSidebar.browser.audible'),
    panel?.several?.isNewIn(state) && t('rightSidebar.browser.agent'),
  ]
  return {
    name,
    label: [name === title ? title : `${name} – ${title}`, ...signs.filter(Boolean)].join(', '),
    Icon: file ? File : (panel?.icon ?? File),
    picture: panel?.several?.iconIn(state),
    isAudible: Boolean(signs[0]),
    isNew: Boolean(signs[1]),
  }
}
