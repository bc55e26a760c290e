import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { narrowUnit } from '../../common/narrowUnit'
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

/** From when on a list says how old something is. */
export const HOUR = 60 * minute

/** How long ago something was, in as few letters as a narrow list has room for; nothing before it is `least` old. */
export function useSessionAge(least = 0): (time: string) => string {
  const { language } = useTranslation().i18n
  const now = useStore({ subscribe: minutes.follow, getSnapshot: minutes.getSnapshot })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the locale follows the language.
  const format = useMemo(() => createAgeFormat(currentLocale()), [language])
  // What came within this minute lies ahead of it.
  return (time) => (Math.max(0, now - Date.parse(time)) < least ? '' : format(Date.parse(time), now))
}

const units = [
  ['minute', minute],
  ['hour', HOUR],
  ['day', 24 * 60 * minute],
] as const
const week = 7 * 24 * 60 * minute

function createAgeFormat(locale: string): (time: number, now: number) => string {
  const formats = units.map(([unit]) => narrowUnit(locale, unit))
  const justNow = new Intl.RelativeTimeFormat(locale, { numeric: 'auto', style: 'narrow' }).format(0, 'second')
  const date = new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric' })
  const dateWithYear = new Intl.DateTimeFormat(locale, { month: 'short', year: 'numeric' })
  return (time, now) => {
    if (!Number.isFinite(time)) return ''
    const age = now - time
    if (age < minute) return justNow
    if (age >= week) {
      const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear()
      return (isThisYear ? date : dateWithYear).format(time)
    }
    const index = units.findLastIndex(([, length]) => age >= length)
    return formats[index]?.format(Math.floor(age / (units[index]?.[1] ?? minute))) ?? ''
  }
}
