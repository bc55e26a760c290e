import { type RefObject, useEffect } from 'react'
import { useText } from '../../texts'
import { SETTINGS_SEARCH_ENTRIES } from './settingEntries'

const HIGHLIGHT = 'settings-search-target-highlight'
const HIGHLIGHT_MS = 1600
/** Some tabs ask the host before they show their rows. */
const APPEARS_WITHIN_MS = 5000
const AIR = 8

/**
 * Leads to the setting that an address names by the key of its title: scrolls there, marks it for a moment and gives it the
 * focus. `trigger` is another one for each visit.
 */
export function useSettingTarget(
  panel: RefObject<HTMLElement | null>,
  titleKey: string | null,
  trigger: unknown,
): void {
  const t = useText()
  const entry = SETTINGS_SEARCH_ENTRIES.find((one) => one.titleKey === titleKey)
  const name = entry && t(entry.titleKey)
  // biome-ignore lint/correctness/useExhaustiveDependencies: who asks for the same setting again is led there again
  useEffect(() => {
    const view = panel.current
    if (!name || !view) return
    let marked: HTMLElement | undefined
    let timer: ReturnType<typeof setTimeout>
    const look = () => {
      const target = [...view.querySelectorAll<HTMLElement>('[data-setting]')].find(
        ({ dataset }) => dataset.setting === name,
      )
      if (!target) return
      stop()
      target.closest('details')?.setAttribute('open', '')
      scrollTo(view, target)
      target.classList.add(HIGHLIGHT)
      marked = target
      timer = setTimeout(() => target.classList.remove(HIGHLIGHT), HIGHLIGHT_MS)
      target.querySelector<HTMLElement>('button:enabled, input:enabled')?.focus({ preventScroll: true })
    }
    const observer = new MutationObserver(look)
    const stop = () => {
      observer.disconnect()
      clearTimeout(timer)
    }
    observer.observe(view, { childList: true, subtree: true })
    timer = setTimeout(stop, APPEARS_WITHIN_MS)
    const frame = requestAnimationFrame(look)
    return () => {
      cancelAnimationFrame(frame)
      stop()
      marked?.classList.remove(HIGHLIGHT)
    }
  }, [panel, name, trigger])
}

function scrollTo(view: HTMLElement, target: HTMLElement): void {
  const top = target.getBoundingClientRect().top - view.getBoundingClientRect().top + view.scrollTop
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
  view.scrollTo({ top: Math.max(0, top - AIR), behavior: isStill ? 'instant' : 'smooth' })
}
