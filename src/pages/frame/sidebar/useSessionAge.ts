import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { createAgeFormat } from '../../common/timeAgo'
import { currentLocale } from '../../texts'
import { Store } from '../../ui/Store'
import { useStore } from '../../ui/useStore'

const minute = 60_000

/** The current minute. It stands still while nobody looks at it. */
class Minutes extends Store<number> {
  #timer: ReturnType<typeof setInterval> | undefined
  #views = 0

  readonly follow = (listener: () => void): (() => void) => {
    const stop = this.subscribe(listener)
    if (this.#views++ === 0) {
      this.#tick()
      this.#timer = setInterval(this.#tick, minute / 4)
    }
    return () => {
      stop()
      if (--this.#views === 0) clearInterval(this.#timer)
    }
  }

  readonly #tick = () => this.replace(Math.floor(Date.now() / minute) * minute)
}

const minutes = new Minutes(Math.floor(Date.now() / minute) * minute)

/** From when on the list of sessions says how old one is. */
const HOUR = 60 * minute

/** How long ago each session was at work. Of the latest ones only those tell it that have their title in common with others. */
export function useRowAge(rows: readonly SessionRow[]): (row: SessionRow) => string {
  const ageOf = useSessionAge()
  const common = useMemo(() => {
    const titles = rows.map(({ title }) => title).toSorted()
    return new Set(titles.filter((title, place) => title === titles[place - 1] && place > 0))
  }, [rows])
  return ({ title, updatedAt }) =>
    common.has(title) || Date.now() - Date.parse(updatedAt) >= HOUR ? ageOf(updatedAt) : ''
}

/** How long ago something was, in as few letters as a narrow list has room for. */
export function useSessionAge(): (time: string) => string {
  const { language } = useTranslation().i18n
  const now = useStore({ subscribe: minutes.follow, getSnapshot: minutes.getSnapshot })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the locale follows the language.
  const format = useMemo(() => createAgeFormat(currentLocale()), [language])
  return (time) => format(Date.parse(time), now)
}
