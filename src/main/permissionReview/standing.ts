/*
 * Keeps a list of permissions in one JSON file in the owner's folder. Nothing is held in memory:
 * each question reads the file, and each change reads it, makes a new list and writes the whole of
 * it without waiting in between. What is allowed is compared by folder, tool and content, while
 * the id only serves to take an entry back.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { StandingPermission } from '@marnu/maker-shared/channels'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'

/** Whoever falls out is asked again. */
const MAX_STANDING = 500

export type Allowed = Omit<StandingPermission, 'id'>

/** What the user has allowed for good. Kept over restarts, for all agents. */
export class StandingPermissions {
  readonly #file: string

  constructor(ownerDir: string) {
    this.#file = path.join(ownerDir, 'standing-permissions.json')
  }

  /** The newest first. */
  list(): readonly StandingPermission[] {
    // Text that gives no record, or one without an array, counts as an empty list. Entries of a
    // wrong shape are left out here, so the next change also drops them from the file.
    const { permissions } = parseJsonRecord(readAtomicFileSync(this.#file)) ?? {}
    return Array.isArray(permissions) ? permissions.filter(isStanding) : []
  }

  has(wanted: Allowed): boolean {
    return this.list().some((one) => isSame(one, wanted))
  }

  add(allowed: Allowed): void {
    // Allowing the same thing again moves it to the front under a new id, and the old id finds
    // nothing from then on. With 500 others the list would have 501 entries, and the last, which
    // is the oldest, falls out.
    const others = this.list().filter((one) => !isSame(one, allowed))
    this.#write([{ id: randomUUID(), ...allowed }, ...others].slice(0, MAX_STANDING))
  }

  /** False when it is kept elsewhere. */
  takeBack(id: string): boolean {
    const all = this.list()
    const others = all.filter((one) => one.id !== id)
    // Equal lengths mean that no entry had this id, so the file stays untouched.
    if (others.length === all.length) return false
    this.#write(others)
    return true
  }

  #write(permissions: readonly StandingPermission[]): void {
    atomicWriteFileSync(this.#file, JSON.stringify({ permissions }))
  }
}

/**
 * Content must match exactly, and an entry without content equals only another without it. It
 * doesn't stand for every content of the tool.
 */
const isSame = (one: Allowed, other: Allowed) =>
  one.folder === other.folder && one.toolName === other.toolName && one.content === other.content

/**
 * Content may be missing, since JSON leaves out a field that is undefined.
 */
const isStanding = (value: unknown): value is StandingPermission & Record<string, unknown> =>
  isRecord(value) &&
  [value.id, value.folder, value.toolName].every((text) => typeof text === 'string') &&
  (value.content === undefined || typeof value.content === 'string')
