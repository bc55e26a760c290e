import { type LookupAll, SsrFBlockedError } from '../../foundation/addresses'
import { destinationOf } from './destinations'

export { writeViaSafeOutputPath as fileFromPage } from '@marnu/host-files/outputFiles'
export { type HeldBackTexts, heldBackTexts } from './heldBackPage'
export { createMediaStore } from './mediaStore'
export { guardPages, type PageGuard } from './pages'
export { filesForPage, resolveUploadPaths, resolveUploadPathsStrict } from './uploads'

/** Throws where an address may not be opened: its message is for the agent. Pages in tabs are held back without this. */
export async function mayOpen(
  url: string,
  by: 'name' | { readonly linkedFrom: string },
  lookupFn?: LookupAll,
): Promise<void> {
  const destination = await destinationOf(url, lookupFn)
  if (destination === 'never')
    throw new SsrFBlockedError('This address gives out the keys of cloud servers. It never opens.')
  if (destination !== 'private' || by === 'name') return
  if ((await destinationOf(by.linkedFrom, lookupFn)) === 'private') return
  throw new SsrFBlockedError(
    'A public page leads to a private address. Name the address yourself if you want to open it.',
  )
}
