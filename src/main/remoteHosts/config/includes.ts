/*
 * Turns the argument of an `Include` into the files that it means. Variables are filled in first
 * and the home folder second, which gives either a pattern or a warning. The pattern is then
 * followed from its root, one path segment at a time, against what is on disk. Places that don't
 * exist contribute nothing, while other file system errors reach the caller.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import type { LocalUser } from './localUser'

type IncludePath = { readonly pattern: string } | { readonly warning: string }

/** What an `Include` names, with variables and home folder filled in. */
export function expandIncludePath(pattern: string, { home, name, env }: LocalUser): IncludePath {
  // Comes before the look at `~`, so a variable whose value begins with `~/` is led to the home
  // folder as well.
  const expanded = expandVariables(pattern, env)
  if ('warning' in expanded) return { warning: `${expanded.warning}; Include was not expanded.` }
  const text = expanded.value
  if (!text.startsWith('~')) return { pattern: text }
  const length = text.search(/[\\/]|$/)
  const user = text.slice(1, length)
  if (user && user !== name) {
    return { warning: `home directory for user "${user}" cannot be resolved by Marnu; Include was not expanded.` }
  }
  const rest = text.slice(length + 1)
  return { pattern: rest ? path.join(home, rest.replaceAll('\\', '/')) : home }
}

export function expandVariables(
  text: string,
  env: LocalUser['env'],
): { readonly value: string } | { readonly warning: string } {
  let value = ''
  let at = 0
  // With TEAM set to `infra`, `${TEAM}-own` has its closing brace at 6: `infra` is added, `at`
  // becomes 7 and the rest `-own` follows at the end. Values put in aren't searched for variables
  // again.
  for (let open = text.indexOf('${'); open >= 0; open = text.indexOf('${', at)) {
    const close = text.indexOf('}', open)
    const name = text.slice(open + 2, close)
    if (close < 0 || !name || name.includes('{')) return { warning: 'malformed environment variable expression' }
    const found = env[name]
    if (found === undefined) return { warning: `environment variable "${name}" is not set` }
    value += text.slice(at, open) + found
    at = close + 1
  }
  return { value: value + text.slice(at) }
}

const hasWildcards = (segment: string) => /[*?[]/.test(segment)

/** The files that fit, in the order of their names' bytes. */
export async function globPaths(pattern: string): Promise<readonly string[]> {
  const normal = path.normalize(pattern)
  const { root } = path.parse(normal)
  let places = [root || '.']
  for (const segment of normal.slice(root.length).split(path.sep).filter(Boolean)) {
    // A segment without wildcards is appended without looking at the disk; whether the path exists
    // is settled by the file check at the end. Places keep their order, so names sort within each
    // folder, not across all results.
    const next = hasWildcards(segment)
      ? await Promise.all(places.map((place) => fittingNames(place, segment)))
      : places.map((place) => [path.join(place, segment)])
    places = next.flat()
  }
  const areFiles = await Promise.all(places.map(isFile))
  return places.filter((_place, index) => areFiles[index])
}

async function fittingNames(folder: string, segment: string): Promise<readonly string[]> {
  const names = await orNothing(() => fs.readdir(folder), [])
  return names
    .toSorted((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b)))
    .filter((name) => (segment.startsWith('.') || !name.startsWith('.')) && path.matchesGlob(name, segment))
    .map((name) => path.join(folder, name))
}

const isFile = (file: string) => orNothing(async () => (await fs.stat(file)).isFile(), false)

/** What isn't there contributes nothing. */
async function orNothing<T>(look: () => Promise<T>, nothing: T): Promise<T> {
  try {
    return await look()
  } catch (error) {
    // Something like a refused permission is thrown on, so it isn't mistaken for an empty folder.
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return nothing
    throw error
  }
}
