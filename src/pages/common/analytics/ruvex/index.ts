import type { UsageReport } from '@marnu/maker-shared/channels'
import { createConsoleLogger } from './console'
import { startLinker } from './linker'
import type { RuvexOptions } from './options'
import { loadIds } from './persistence'

type Tag = UsageReport['tag']

/** The part of the usage statistics that lives in the page. */
export interface Ruvex {
  optInTracking(): void
  /** It stays loaded, and says nothing more. */
  optOutTracking(): void
  pvEvent(properties: { readonly '#tag': Tag }): void
  /** Once a day, for whoever is signed in. */
  userEvent(tag: Tag, date: string): void
}

/** The host sends what is reported, wrapped for the service, and only with the user's consent. */
export function startRuvex(options: RuvexOptions, send: (report: UsageReport) => Promise<unknown>): Ruvex {
  const log = createConsoleLogger(options.showLog)
  const ids = loadIds(options, log)
  let isOut = false
  const report = (what: UsageReport) => {
    if (isOut) return
    log.log(what)
    send(what).catch((error) => log.error(String(error)))
  }
  startLinker(options.linker, () => (isOut ? undefined : ids.distinctId), log)
  return {
    optInTracking() {
      isOut = false
    },
    optOutTracking() {
      isOut = true
    },
    pvEvent: ({ '#tag': tag }) => report({ ...ids, kind: 'page-view', tag }),
    userEvent: (tag, date) => report({ ...ids, kind: 'active-user', tag, date }),
  }
}
