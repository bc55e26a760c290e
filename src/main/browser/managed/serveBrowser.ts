import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../foundation/errorCode'
import type { EngineOptions } from '../engine'
import { type ManagedBrowser, startManagedBrowser } from './browserProcess'
import type { ManagedEvent, ManagedOrder } from './protocol'
import { watchTouches } from './touches'

/** What pages tell of their end still gets to the host. */
const LAST_WORDS_MS = 200

/**
 * For the process of the page engine: takes the host's order for a browser with its own window, and answers how the engine
 * gets to it. The process ends with the browser.
 */
export function serveManagedBrowser(tell: (event: ManagedEvent) => void): Pick<EngineOptions, 'open' | 'onPage'> {
  let began: (browser: Promise<ManagedBrowser>) => void
  const browser = new Promise<ManagedBrowser>((resolve) => {
    began = resolve
  })
  const end = () => wait(LAST_WORDS_MS).then(() => process.disconnect?.())

  process.on('message', (message: Partial<ManagedOrder>) => {
    if (message.managed === 'start' && message.order) {
      const starting = startManagedBrowser(message.order, tell, end)
      began(starting)
      starting.catch((error: Error & { readonly complaints?: string }) => {
        tell({ managed: 'failed', message: errorText(error), complaints: error.complaints ?? '' })
        return end()
      })
    } else if (message.managed === 'close') {
      browser.then(({ close }) => close()).catch(() => {}) // it has never started
    }
  })
  return {
    open: async () => (await browser).context,
    onPage(tabId, page, noteTouch) {
      const onTouched = (isMeant: boolean) => {
        if (isMeant) noteTouch()
        tell({ managed: 'touched', tabId })
      }
      watchTouches(page, onTouched).catch(() => {}) // it has closed already
    },
  }
}
