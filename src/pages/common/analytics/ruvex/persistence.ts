/*
 * Gives an installation a pair of ids and keeps it in a cookie or in local storage, under one name
 * for both. A load reads the chosen place first, then moves a pair over from the cookie, then
 * falls back to new ids. Whatever it ends with is written back, so a pair kept in a cookie gets
 * another year with each load.
 */
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { RuvexLog } from './console'
import type { RuvexOptions } from './options'

/** By which the service tells installations apart. They say nothing of the computer or its user. */
export interface RuvexIds {
  readonly distinctId: string
  readonly deviceId: string
}

interface Place {
  read(name: string): string | null
  write(name: string, text: string): void
}

const YEAR_S = 365 * 86_400

const cookie: Place = {
  read(name) {
    const entry = document.cookie.split('; ').find((one) => one.startsWith(`${name}=`))
    return entry ? decodeURIComponent(entry.slice(name.length + 1)) : null
  },
  // An empty text gives max-age=0, which makes the browser drop the cookie; `takeFromCookie`
  // clears the old entry that way.
  write(name, text) {
    // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in older browsers.
    document.cookie = `${name}=${encodeURIComponent(text)}; path=/; max-age=${text ? YEAR_S : 0}; samesite=strict`
  },
}

const pageStorage: Place = {
  read: (name) => localStorage.getItem(name),
  write: (name, text) => localStorage.setItem(name, text),
}

/** The ids of last time, or new ones. */
export function loadIds(options: RuvexOptions, log: RuvexLog): RuvexIds {
  const { persistenceEnabled, persistencePrefix, crossSubDomain, uuid = crypto.randomUUID() } = options
  const fresh = { distinctId: uuid, deviceId: uuid }
  if (!persistenceEnabled) return fresh
  // Takes what stands before the last two labels of the host: "a.b.c.d" gives "a.b", while "b.c"
  // and "localhost" don't match and give "root".
  const [subDomain] = /^.+(?=\.[^.]+\.[^.]+$)/.exec(location.hostname) ?? ['root']
  const name = `${persistencePrefix}${crossSubDomain ? 'cross' : subDomain}`
  const place = choosePlace(options.persistence, log)
  const known = readIds(place.read(name)) ?? takeFromCookie(place, name)
  const ids = known ?? fresh
  place.write(name, JSON.stringify(ids))
  return ids
}

function choosePlace(type: string, log: RuvexLog): Place {
  if (type === 'localStorage') {
    if (isStorageThere()) return pageStorage
    log.log('local storage is not available; using cookies instead')
  } else if (type !== 'cookie') log.warning(`Unknown persistence type ${type}; falling back to cookie`)
  return cookie
}

function isStorageThere(): boolean {
  try {
    // Mere access to local storage can throw where the browser blocks it, so the answer of this
    // read doesn't matter.
    localStorage.getItem('')
    return true
  } catch {
    return false
  }
}

/** What was kept there before moves, once. */
function takeFromCookie(place: Place, name: string): RuvexIds | undefined {
  const found = place === cookie ? undefined : readIds(cookie.read(name))
  if (found) cookie.write(name, '')
  return found
}

const ID = /^[0-9a-f-]{36}$/

/**
 * Both ids have to be sound, or neither is used: text that is absent or has one malformed id
 * counts as nothing kept.
 */
function readIds(text: string | null): RuvexIds | undefined {
  const { distinctId, deviceId } = parseJsonRecord(text) ?? {}
  const areSound = [distinctId, deviceId].every((id) => typeof id === 'string' && ID.test(id))
  return areSound ? ({ distinctId, deviceId } as RuvexIds) : undefined
}
