import fs from 'node:fs'
import path from 'node:path'

/** What the rules ask of the file system. Both throw where nothing can be read. */
export interface PathFacts {
  realpath(file: string): string
  deviceOf(file: string): number
}

const systemFacts: PathFacts = {
  realpath: (file) => fs.realpathSync.native(file),
  deviceOf: (file) => fs.statSync(file).dev,
}

/** One text for every spelling of a path, also when its last parts don't exist yet. */
export function defaultCanonicalizePath(file: string, facts: PathFacts = systemFacts): string {
  const absolute = path.resolve(file)
  const missing: string[] = []
  for (let current = absolute; ; current = path.dirname(current)) {
    const real = attempt(() => facts.realpath(current))
    if (real !== undefined) {
      const whole = path.join(real, ...missing)
      return volumeIsCaseInsensitive(current, facts) ? whole.toLowerCase() : whole
    }
    if (path.dirname(current) === current) return absolute
    missing.unshift(path.basename(current))
  }
}

/** Looks for a name on the way to the volume's root that is also found with its letters in the other case. */
export function volumeIsCaseInsensitive(file: string, facts: PathFacts = systemFacts): boolean {
  for (let current = path.resolve(file); ; current = path.dirname(current)) {
    const parent = path.dirname(current)
    if (parent === current) return false
    const device = attempt(() => facts.deviceOf(current))
    if (device === undefined || device !== attempt(() => facts.deviceOf(parent))) return false
    const name = path.basename(current)
    const inverted = invertCase(name)
    if (inverted === name) continue
    const real = attempt(() => facts.realpath(current))
    return real !== undefined && real === attempt(() => facts.realpath(path.join(parent, inverted)))
  }
}

function invertCase(text: string): string {
  return text.replace(/[A-Za-z]/g, (letter) =>
    letter === letter.toLowerCase() ? letter.toUpperCase() : letter.toLowerCase(),
  )
}

function attempt<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
