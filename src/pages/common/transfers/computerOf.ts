import { remoteMediaAddress, shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { sessionPlaces } from '../../host'

/** The device on which a session lives; undefined for those of this computer. */
export const computerOf = (sessionId: string | undefined): string | undefined =>
  sessionId ? sessionPlaces.deviceOf(sessionId) : undefined

/** Where the page finds what a message of that session names by an address, or undefined when it can't show it. */
export function shownIn(sessionId: string | undefined, address: string): string | undefined {
  const device = computerOf(sessionId)
  if (device === undefined || /^(?:data|blob):/.test(address)) return shownAddressOf(address)
  // Some are looked at before they are drawn, and others are played. The end of the name tells which.
  const [ending = ''] = /\.\w{1,5}$/.exec(address.slice(-6)) ?? []
  return `${shownAddressOf(remoteMediaAddress(device, address))}&name=file${ending}`
}
