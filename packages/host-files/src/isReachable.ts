import { access } from 'node:fs/promises'

/** Not so for a link that leads nowhere, or on a disk that is not there. */
export const isReachable = (place: string): Promise<boolean> =>
  access(place).then(
    () => true,
    () => false,
  )
