import fs from 'node:fs'
import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import { detectSensitivePath, SENSITIVE_CREDENTIAL_GLOB_PATTERNS } from '../../../foundation/sensitivePaths'

/** Where people keep keys below their home folder, as far as it has one name. */
const KEY_PLACES = SENSITIVE_CREDENTIAL_GLOB_PATTERNS.map((pattern) => pattern.replace(/^\*\*\/|\/\*\*$/g, '')).filter(
  (name) => !name.includes('*'),
)
/** Of these Codex gives each command what it needs. */
const OWN_TO_COMMANDS = new Set(['/proc', '/dev'])

/**
 * All of the computer but the places where the user keeps keys and passwords. Codex is told what commands may read, not what
 * they may not: with a single file denied, it would keep the commands that the user allows from that file and the network.
 */
export function findReadable(home: string): readonly string[] {
  const kept = new Set(
    KEY_PLACES.map((name) => path.join(home, name))
      .filter((place) => fs.existsSync(place))
      .flatMap((place) => [place, realPath(place)]),
  )
  const isKey = (place: string) =>
    kept.has(place) || (path.dirname(place) === home && detectSensitivePath(path.basename(place)) !== undefined)
  const holdsKeys = (place: string) => [home, ...kept].some((key) => isWithin(place, key))
  const list = (folder: string): readonly string[] =>
    namesIn(folder).flatMap((name) => {
      const place = path.join(folder, name)
      if (isKey(place) || OWN_TO_COMMANDS.has(place)) return []
      // Codex fails when a place vanishes under its hands. What is hidden beside the home folder, no command needs.
      if (name.startsWith('.') && !isWithin(home, place) && !isWithin(place, home)) return []
      return holdsKeys(place) ? list(place) : [place]
    })
  return list(path.parse(home).root)
}

function namesIn(folder: string): readonly string[] {
  try {
    return fs.readdirSync(folder)
  } catch {
    // What the user can't list, their commands can't either.
    return []
  }
}
