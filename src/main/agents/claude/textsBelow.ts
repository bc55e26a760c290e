import fs from 'node:fs'
import path from 'node:path'
import { isWithin, realPath, withFoldersAbove } from '@marnu/host-files/places'
import { isRecord } from '@marnu/maker-shared/records'
import { FolderReader } from '../shared/folderReader'
import { strangeImports } from './outsideImports'

// Claude Code starts nothing that lies further down than its own folder. But beside each file that it looks at, it reads the
// instructions of all folders in between, and goes wherever a link leads. Nobody can look through a whole home folder for
// such links, so they are looked for on the way to that file, before it is read.

/** No system has longer ones. */
const MAX_PATH = 4096

export class TextsBelow {
  /** With its links followed, as Claude Code knows it, and as it was given. */
  readonly #folder: string
  readonly #named: string
  readonly #home: string
  readonly #found = new Set<string>()

  constructor(workingDir: string, home: string) {
    this.#named = path.resolve(workingDir)
    this.#folder = realPath(this.#named)
    this.#home = home
  }

  /** The texts that lead to keys, or out of the project. */
  get found(): readonly string[] {
    const nameOf = (file: string) => path.join(this.#named, path.relative(this.#folder, file))
    return [...new Set([...this.#found].flatMap((file) => [file, nameOf(file)]))]
  }

  /** Those on the way to what a call names that were not known yet. */
  besideCall(input: unknown, cwd: string): readonly string[] {
    const given = isRecord(input) ? Object.values(input).filter((value) => typeof value === 'string') : []
    const command = isRecord(input) && typeof input.command === 'string' ? wordsOf(input.command) : []
    // What is named without a folder lies where the shell stands.
    return this.#beside(['.', ...[...given, ...command].filter((name) => /[\\/]/.test(name))], [cwd, this.#folder])
  }

  /** Claude Code reads the files that a message names before it asks anybody. */
  besideMessage(text: string): readonly string[] {
    const named = [...text.matchAll(/@(?:"([^"]*)|(\S+))/g)]
    return this.#beside(
      named.map(([, quoted, plain]) => quoted ?? plain ?? ''),
      [this.#folder],
    )
  }

  #beside(names: readonly string[], from: readonly string[]): readonly string[] {
    const places = names
      .filter((name) => name.length < MAX_PATH && !/[\0\n]/.test(name))
      .map((name) => name.replace(/^~(?=[\\/])/, () => this.#home))
      .flatMap((name) => from.map((at) => path.resolve(at, name)))
    const folders = [...new Set(places.flatMap((place) => this.#foldersTo(place)))].filter(fs.existsSync)
    if (!folders.length) return []
    const strange = strangeImports(new FolderReader(), this.#folder, this.#home, folders)
      .map(({ readAs }) => readAs)
      // What lies elsewhere it doesn't take from there, and it may belong to the user's own instructions.
      .filter((file) => isWithin(this.#folder, file) && !this.#found.has(file))
    for (const text of strange) this.#found.add(text)
    return strange
  }

  /** Those between the working folder and a place; what lies there itself was judged when the process began. */
  #foldersTo(place: string): readonly string[] {
    const root = [this.#folder, this.#named].find((folder) => isWithin(folder, place))
    if (root === undefined) return []
    const real = path.join(this.#folder, path.relative(root, place))
    return withFoldersAbove(real).filter((at) => at !== this.#folder && isWithin(this.#folder, at))
  }
}

/** As a shell parts a command, without its quotes. */
const wordsOf = (text: string): readonly string[] =>
  (text.match(/(?:[^\s"'\\;&|<>()]|\\.|"[^"]*"|'[^']*')+/g) ?? []).map((word) => word.replace(/["']|\\([^\w/])/g, '$1'))
