import os from 'node:os'
import path from 'node:path'

/** A path for the log, without the name of the user. */
export function maskHome(place: string): string {
  const home = os.homedir()
  return place === home || place.startsWith(home + path.sep) ? `~${place.slice(home.length)}` : place
}
