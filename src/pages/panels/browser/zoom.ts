import { isRecord } from '@marnu/maker-shared/records'
import { LocalPreference } from '../../stores/LocalPreference'

const STEPS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3]
const MOST_SITES = 500

/** How large the user wants each site; those that are missing have their own size. */
export const siteZoom = new LocalPreference<Readonly<Record<string, number>>>('marnu.browser.zoom', (stored) =>
  isRecord(stored)
    ? Object.fromEntries(
        Object.entries(stored).flatMap(([site, zoom]) => (STEPS.includes(Number(zoom)) ? [[site, Number(zoom)]] : [])),
      )
    : {},
)

export const siteOf = (address: string): string => URL.parse(address)?.host ?? ''

/** The next size, or the site's own with 0. */
export function changeZoom(site: string, step: -1 | 0 | 1): void {
  const { [site]: present = 1, ...others } = siteZoom.getSnapshot()
  const next = step === 0 ? 1 : (STEPS[STEPS.indexOf(present) + step] ?? present)
  const kept = Object.entries(others).slice(1 - MOST_SITES)
  siteZoom.set(Object.fromEntries(next === 1 ? kept : [...kept, [site, next]]))
}
