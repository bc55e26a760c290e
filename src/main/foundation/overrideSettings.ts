import fs from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode, errorText } from './errorCode'
import type { Logger } from './types'

type Overrides = Readonly<Record<string, unknown>>

export interface OverrideSettingsOptions<T extends object> {
  /** Asked whenever the path is needed, so that a group can follow the active owner. */
  readonly filePath: () => string
  readonly defaults: T | (() => T)
  /** Any parsed value as complete settings: every key present and valid, unknown ones dropped. */
  readonly normalize: (value: unknown) => T
  /** Computes the overrides to store after a patch, in place of the usual rule. */
  readonly mergeOverrides?: (change: {
    readonly patch: Partial<T>
    readonly next: T
    readonly defaults: T
    readonly overrides: Overrides
  }) => Overrides
  readonly log: Logger
  readonly label: string
  /** Names the active owner. A write that was begun under another one is refused. */
  readonly scopeKey?: () => string
  readonly maxBytes?: number
  /** A file that holds no settings is never replaced: writes fail and leave it as it is. */
  readonly preserveUnreadableFile?: boolean
  readonly logLoadedValue?: boolean
  readonly logReadErrorDetails?: boolean
}

export interface OverrideSettingsState<T> {
  readonly value: T
  readonly defaults: T
  readonly isCustomized: boolean
  readonly customizedKeys: readonly string[]
}

interface WriteOptions {
  /** Keeps the written keys in the file even where they equal their defaults. */
  readonly preserveDefaults?: boolean
}

export interface OverrideSettingsFile<T extends object> {
  read(): T
  readState(): OverrideSettingsState<T>
  /** False while the file is there but can't be used: then the defaults stand for what nobody knows. */
  isReadable(): boolean
  /** Forgets what was read when the file has changed on disk since. */
  invalidateIfChanged(): void
  write<K extends keyof T>(key: K, value: T[K], options?: WriteOptions): void
  /** A key whose value is undefined returns to its default. */
  writePatch(patch: Partial<T>, options?: WriteOptions): void
  writePatchAtomic(patch: Partial<T>, options?: WriteOptions): Promise<T>
  /** Changes that depend on the current value. They run one after another; an empty patch writes nothing. */
  updateAtomic(
    update: (current: { readonly value: T }) => Partial<T> | Promise<Partial<T>>,
    options?: WriteOptions,
  ): Promise<T>
  reset(): void
}

interface Loaded<T> {
  readonly path: string
  readonly signature: string
  readonly overrides: Overrides
  readonly defaults: T
  readonly value: T
  /** Why the file could not be used: its content is no settings object, or it cannot be read at all. */
  readonly fault?: 'content' | 'access'
}

/** One small settings file that holds only what the user changed of a group's defaults. */
export function createOverrideSettingsFile<T extends object>(
  options: OverrideSettingsOptions<T>,
): OverrideSettingsFile<T> {
  const { log, label, normalize } = options
  let loaded: Loaded<T> | undefined
  const inOrder = createWorkQueue()

  function load(): Loaded<T> {
    const path = options.filePath()
    if (loaded?.path === path) return loaded
    const signature = fileSignature(path)
    const { overrides, fault } = readOverrides(path)
    loaded = assemble(path, signature, overrides, fault)
    if (options.logLoadedValue !== false && signature)
      log.debug(`${label} settings loaded`, { value: loaded.value, path })
    return loaded
  }

  function assemble(path: string, signature: string, overrides: Overrides, fault?: Loaded<T>['fault']): Loaded<T> {
    const defaults = typeof options.defaults === 'function' ? options.defaults() : options.defaults
    const value = normalize({ ...defaults, ...overrides })
    return { path, signature, overrides, defaults, value, ...(fault ? { fault } : {}) }
  }

  function readOverrides(path: string): { overrides: Overrides; fault?: Loaded<T>['fault'] } {
    let fault: Loaded<T>['fault'] = 'access'
    try {
      const text = readSettingsText(path, options.maxBytes)
      if (text === null) return { overrides: {} }
      fault = 'content'
      return { overrides: parseOverrides(text) }
    } catch (error) {
      const details = options.logReadErrorDetails === false ? undefined : { error: errorText(error), path }
      log.warn(`${label} settings read failed → falling back to defaults`, details)
      return { overrides: {}, fault }
    }
  }

  function invalidateIfChanged(): void {
    if (loaded && (loaded.fault || fileSignature(loaded.path) !== loaded.signature)) loaded = undefined
  }

  /** Another window or process may have written meanwhile, so the patch meets the file as it is now. */
  function apply(patch: Partial<T>, { preserveDefaults = false }: WriteOptions = {}): T {
    invalidateIfChanged()
    const current = load()
    const next = normalize({ ...current.defaults, ...current.overrides, ...withoutUndefined(patch, current.defaults) })
    const { defaults, overrides } = current
    store(
      current,
      options.mergeOverrides?.({ patch, next, defaults, overrides }) ??
        mergeOverrides(patch, next, defaults, overrides, preserveDefaults),
    )
    return load().value
  }

  function store(current: Loaded<T>, overrides: Overrides): void {
    makeWayForWrite(current)
    atomicWriteFileSync(current.path, `${JSON.stringify(overrides, null, 2)}\n`)
    loaded = assemble(current.path, fileSignature(current.path), overrides)
  }

  function makeWayForWrite({ path, fault }: Loaded<T>): void {
    if (!fault) return
    if (fault === 'access' || options.preserveUnreadableFile) {
      throw new Error(`the ${label} settings file cannot be read and is not replaced`)
    }
    // What the user had set may still be rescued by hand from there.
    fs.renameSync(path, `${path}.unreadable`)
  }

  /** Runs the step after all earlier ones, and only while the owner is still the one it was asked for. */
  function enqueue<R>(step: (assertSameOwner: () => void) => Promise<R>): Promise<R> {
    const scope = options.scopeKey?.()
    const path = options.filePath()
    const assertSameOwner = () => {
      if (options.scopeKey?.() !== scope || options.filePath() !== path) {
        throwIpcError('PRECONDITION_FAILED', `the data owner changed while the ${label} settings were written`)
      }
    }
    return inOrder(() => {
      assertSameOwner()
      return step(assertSameOwner)
    })
  }

  async function updateAtomic(
    update: (current: { readonly value: T }) => Partial<T> | Promise<Partial<T>>,
    writeOptions?: WriteOptions,
  ): Promise<T> {
    return enqueue(async (assertSameOwner) => {
      invalidateIfChanged()
      const patch = await update({ value: load().value })
      assertSameOwner()
      return Object.keys(patch).length ? apply(patch, writeOptions) : load().value
    })
  }

  return {
    read: () => load().value,
    readState() {
      const { value, defaults, overrides } = load()
      const customizedKeys = Object.keys(overrides)
      return { value, defaults, isCustomized: customizedKeys.length > 0, customizedKeys }
    },
    isReadable: () => load().fault === undefined,
    invalidateIfChanged,
    write(key, value, writeOptions) {
      apply({ [key]: value } as unknown as Partial<T>, writeOptions)
    },
    writePatch(patch, writeOptions) {
      apply(patch, writeOptions)
    },
    writePatchAtomic: (patch, writeOptions) => enqueue(async () => apply(patch, writeOptions)),
    updateAtomic,
    reset() {
      invalidateIfChanged()
      const current = load()
      if (current.fault || Object.keys(current.overrides).length) store(current, {})
    },
  }
}

/** Keeps what differs from the defaults, and what was kept on purpose. Keys that the group no longer knows go. */
function mergeOverrides<T extends object>(
  patch: Partial<T>,
  next: T,
  defaults: T,
  overrides: Overrides,
  preserveDefaults: boolean,
): Overrides {
  const merged: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(next)) {
    const isDefault = isDeepStrictEqual(value, (defaults as Overrides)[key])
    const patched = (patch as Overrides)[key] !== undefined
    const reset = Object.hasOwn(patch, key) && !patched
    const keptBefore = !patched && !reset && Object.hasOwn(overrides, key) && isDeepStrictEqual(overrides[key], value)
    if (!isDefault || (patched && preserveDefaults) || keptBefore) merged[key] = value
  }
  return merged
}

function withoutUndefined<T extends object>(patch: Partial<T>, defaults: T): Partial<T> {
  const entries = Object.entries(patch)
  return Object.fromEntries(
    entries.map(([key, value]) => [key, value === undefined ? (defaults as Overrides)[key] : value]),
  ) as Partial<T>
}

function readSettingsText(path: string, maxBytes = Number.POSITIVE_INFINITY): string | null {
  const status = fs.statSync(path, { throwIfNoEntry: false })
  if (status && !status.isFile()) throw new Error('not a regular file')
  if (status && status.size > maxBytes) throw new Error(`larger than ${maxBytes} bytes`)
  return readAtomicFileSync(path)
}

function parseOverrides(text: string): Overrides {
  const parsed: unknown = JSON.parse(text)
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) throw new Error('not a JSON object')
  return parsed as Overrides
}

/** Changes with every replacement of the file; empty when there is none. */
function fileSignature(path: string): string {
  try {
    const status = fs.statSync(path, { bigint: true })
    return `${status.ino}:${status.size}:${status.mtimeNs}`
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? '' : 'unknown'
  }
}
