import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'

export interface StoredPackage {
  readonly id: string
  /** As pi takes it. */
  readonly source: string
  /** The same for every version of the package. */
  readonly identity: string
  /** The folder of ours that holds it with all that it needs. One of the user's own stays where it is. */
  readonly home: string | null
  /** The package itself: below our folder of packages, or an absolute path. */
  readonly place: string
  readonly isEnabled: boolean
  /** Something of it wants to run. */
  readonly needsApproval: boolean
  /** What was fetched, before its scripts had run. */
  readonly fetched: string
  readonly approved: Approval | null
}

export interface Approval {
  readonly fingerprint: string
  /** The state of its files then. While that is the same, they needn't be read again. */
  readonly mark: string
}

/** The packages that the user has installed for pi. They are few, so their file is read whenever they are asked for. */
export class PackageStore {
  readonly folder: string
  readonly #file: string

  constructor(runtimeRoot: string) {
    this.folder = path.join(runtimeRoot, 'packages')
    this.#file = path.join(this.folder, 'packages.json')
  }

  /** A file that can't be understood is never written over. */
  read(): readonly StoredPackage[] {
    const text = readAtomicFileSync(this.#file)
    if (text === null) return []
    const packages = parseJsonRecord(text)?.packages
    if (!Array.isArray(packages) || !packages.every(isStoredPackage)) {
      throw new Error('The list of pi packages can not be read.')
    }
    return packages
  }

  /** Adds the package, or puts it in the place of the one with its id. */
  put(entry: StoredPackage): void {
    const packages = this.read()
    const isKnown = packages.some(({ id }) => id === entry.id)
    this.#write(isKnown ? packages.map((one) => (one.id === entry.id ? entry : one)) : [...packages, entry])
  }

  remove(id: string): void {
    this.#write(this.read().filter((entry) => entry.id !== id))
  }

  #write(packages: readonly StoredPackage[]): void {
    atomicWriteFileSync(this.#file, `${JSON.stringify({ version: 1, packages }, null, 2)}\n`)
  }

  placeOf({ place }: Pick<StoredPackage, 'place'>): string {
    return path.resolve(this.folder, place)
  }

  /** All that runs with the package, and where links may lead. */
  treeOf({ home, place }: Pick<StoredPackage, 'home' | 'place'>): {
    readonly root: string
    readonly isClosed: boolean
  } {
    return { root: path.resolve(this.folder, home ?? place), isClosed: home !== null }
  }
}

function isStoredPackage(value: unknown): value is StoredPackage {
  if (!isRecord(value)) return false
  const { id, source, identity, home, place, isEnabled, needsApproval, fetched, approved } = value
  const hasTexts = [id, source, identity, place, fetched].every((text) => typeof text === 'string')
  const hasSwitches = typeof isEnabled === 'boolean' && typeof needsApproval === 'boolean'
  const isApproval = isRecord(approved) && typeof approved.fingerprint === 'string' && typeof approved.mark === 'string'
  return hasTexts && hasSwitches && (home === null || typeof home === 'string') && (approved === null || isApproval)
}
