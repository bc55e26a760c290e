import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { type RefObject, useCallback, useLayoutEffect, useRef } from 'react'
import { useSearchParams } from 'react-router'
import { useFileDrop } from '../../common/useFileDrop'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { classNames } from '../../ui/classNames'
import { EmptyState } from '../../ui/EmptyState'
import { openDropped } from './openDropped'
import { PluginDetail } from './PluginDetail'
import { PluginList } from './PluginList'
import styles from './plugins.module.css'

/** The installed plug-ins, or one of them. The address says which, so that links lead to it and "back" leads out of it. */
export function PluginSettings() {
  const t = useText()
  const place = useRef<HTMLDivElement>(null)
  const { answer: plugins, failure, read } = useHostAnswer(hostBridge.ghosts.list, hostBridge.ghosts.onChanged)
  const { answer: states = {} } = useHostAnswer(hostBridge.ghosts.states, hostBridge.ghosts.onStates)
  const [query, setQuery] = useSearchParams()
  const shown = plugins?.find(({ key }) => key === query.get('plugin'))
  const { leave, restore } = useListPlace(place, shown?.key)
  const isDropTarget = useFileDrop(place, (files) => void openDropped(files).then(show))

  const open = (key: string | undefined) => {
    if (key !== undefined) leave(key)
    setQuery((before) => {
      const next = new URLSearchParams(before)
      if (key === undefined) next.delete('plugin')
      else next.set('plugin', key)
      return next
    })
  }
  /** What it still needs stands on its page. Who has left meanwhile is not called back. */
  const show = (installed: InstalledGhostView | undefined) => {
    if (installed && place.current?.checkVisibility()) open(installed.key)
  }
  const close = () => {
    restore()
    open(undefined)
  }
  return (
    <div ref={place} className={classNames(styles.place, isDropTarget && styles.dropTarget)}>
      {failure && (
        <div role="alert">
          <EmptyState
            compact
            title={t('settings.ghosts.notRead')}
            text={failure}
            actions={<Button onClick={() => void read()}>{t('settings.ghosts.again')}</Button>}
          />
        </div>
      )}
      {plugins && shown && (
        <PluginDetail key={shown.key} plugin={shown} state={states[shown.key] ?? 'asleep'} onClose={close} />
      )}
      {plugins && !shown && (
        <PluginList
          plugins={plugins}
          states={states}
          onOpen={open}
          onInstalled={show}
          onRestored={(key) => focusRow(place.current, key)}
        />
      )}
    </div>
  )
}

/** Who comes back from a plug-in finds the list where it was, and the focus on its row. */
function useListPlace(place: RefObject<HTMLElement | null>, shown: string | undefined) {
  const left = useRef<{ readonly key: string; readonly top: number }>(undefined)
  const isWanted = useRef(false)
  const former = useRef(shown)
  const comeBack = useCallback(() => {
    const { key = '', top = 0 } = left.current ?? {}
    const scroller = scrollerOf(place.current)
    if (scroller) scroller.scrollTop = top
    focusRow(place.current, key)
  }, [place])
  useLayoutEffect(() => {
    const scroller = scrollerOf(place.current)
    if (former.current !== shown && scroller) {
      if (!shown && isWanted.current) comeBack()
      else scroller.scrollTop = 0
      isWanted.current = false
    }
    former.current = shown
  }, [place, shown, comeBack])
  return {
    leave(key: string) {
      left.current = { key, top: scrollerOf(place.current)?.scrollTop ?? 0 }
    },
    restore() {
      // The list is there already after a removal.
      if (former.current === undefined) comeBack()
      else isWanted.current = true
    },
  }
}

/** The row of a plug-in that was removed has a neighbour. */
function focusRow(place: HTMLElement | null, key: string): void {
  const choices = [`[data-plugin="${CSS.escape(key)}"]`, '[data-plugin]', 'button']
  const found = choices.map((choice) => place?.querySelector<HTMLElement>(choice))
  found.find(Boolean)?.focus()
}

/** Screen and settings scroll as a whole. */
const scrollerOf = (element: HTMLElement | null) => element?.closest('main')
