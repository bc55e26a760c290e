import type { AppOwner } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { SIGN_IN_PATH, START_PATH } from '../../common/places'
import { appSession } from '../../stores/appSession'
import { resolveWindowEntry } from './windowEntry'

const KEY = 'marnu.placesOfOwners'

/** Loads the page for another owner, who finds the place where he was last in this window. */
export function startAnew({ dataOwnerId }: AppOwner): void {
  const { windowKind } = resolveWindowEntry(window.location.href)
  // It was opened for a session that the next owner doesn't have.
  if (windowKind === 'secondary') window.close()
  else {
    if (windowKind === 'main') enterPlaceOf(dataOwnerId)
    window.location.reload()
  }
}

function enterPlaceOf(next: string | null): void {
  const former = appSession.getSnapshot().dataOwnerId
  const { hash } = window.location
  if (hash !== `#${SIGN_IN_PATH}`) keepPlace(hash)
  const places = readPlaces()
  const place = next === null ? undefined : places[next]
  // A page that didn't know its owner yet stands where it should.
  if (former === undefined && place === undefined) return
  window.history.replaceState(null, '', typeof place === 'string' ? place : `#${START_PATH}`)
}

/** Here the owner goes on when he comes back. */
export function keepPlace(hash: string): void {
  const { dataOwnerId } = appSession.getSnapshot()
  if (dataOwnerId !== undefined) sessionStorage.setItem(KEY, JSON.stringify({ ...readPlaces(), [dataOwnerId]: hash }))
}

const readPlaces = () => parseJsonRecord(sessionStorage.getItem(KEY)) ?? {}
