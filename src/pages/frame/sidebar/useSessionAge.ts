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
