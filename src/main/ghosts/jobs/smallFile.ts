import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJson } from '@marnu/maker-shared/records'

/** A list that plug-ins add to now and then, as a file in the folder of their owner. What can't be read there counts as none. */
export function createSmallFile<T>(file: string, parse: (stored: unknown) => T) {
  let known: T | undefined
  return {
    read(): T {
      known ??= parse(parseJson(readAtomicFileSync(file) ?? 'null'))
      return known
    },
    write(value: T): void {
      atomicWriteFileSync(file, JSON.stringify(value))
      known = value
    },
  }
}
