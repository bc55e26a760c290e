import { addressHeldBack } from '@marnu/maker-shared/heldBackAddress'
import { type LookupAll, SsrFBlockedError } from '../../foundation/addresses'
import { destinationOf } from './destinations'

export { writeViaSafeOutputPath as fileFromPage } from '@marnu/host-files/outputFiles'
export { type HeldBackTexts, heldBackTexts } from './heldBackPage'
export { createMediaStore } from './mediaStore'
export { guardPages, type PageGuard } from './pages'
export { filesForPage } from './uploads'

const NEVER = 'This address gives out the keys of cloud servers. It never opens.'
const LED = 'A public page leads to a private address. Name the address yourself if you want to open it.'

/** What to tell agents of a tab that shows why its page was held back; nothing of any other. */
export async function refusalAt(pageUrl: string, lookupFn?: LookupAll): Promise<string | undefined> {
  const address = addressHeldBack(pageUrl)
  return address && ((await destinationOf(address.href, lookupFn)) === 'never' ? NEVER : LED)
}

/** Throws where an address may not be opened: its message is for the agent. Pages in tabs are held back without this. */
export async function mayOpen(
  url: string,
  by: 'name' | { readonly linkedFrom: string },
  lookupFn?: LookupAll,
): Promise<void> {
  const destination = await destinationOf(url, lookupFn)
  if (destination === 'never') throw new SsrFBlockedError(NEVER)
  if (destination !== 'private' || by === 'name') return
  if ((await destinationOf(by.linkedFrom, lookupFn)) === 'private') return
  throw new SsrFBlockedError(LED)
}
