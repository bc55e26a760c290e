import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { findCanonicalGitRoot } from '../shared/folderRoots'
import { askForPrograms, type FolderTrust } from '../shared/folderTrust'
import { readFolderPrograms } from './folderPrograms'

/** What of a folder counts for a thread. */
export interface FolderAccess {
  /** The folders by which Codex knows the work tree. */
  readonly roots: readonly string[]
  /** False: its servers, hooks, rules and settings stay out. */
  readonly isTrusted: boolean
  /** What it asked for as the user saw it. */
  readonly programs: readonly FolderProgram[]
}

/** The folder that a conversation works in. Whoever wrote what lies there may not be the user. */
export class CodexFolder {
  readonly #workingDir: string
  readonly #trust: FolderTrust
  readonly #findUserHome: () => Promise<string>
  #userHome = ''

  constructor(workingDir: string, trust: FolderTrust, findUserHome: () => Promise<string>) {
    this.#workingDir = workingDir
    this.#trust = trust
    this.#findUserHome = findUserHome
  }

  /** Nothing may start here before the user has answered. */
  async mustAsk(): Promise<boolean> {
    return (await this.#judgeFirst()).verdict === 'unknown'
  }

  /** Whether another thread is needed: the programs have changed or are the first, or the user has taken an answer back. */
  hasChanged({ isTrusted, programs: before }: FolderAccess): boolean {
    const { verdict, isAskedAgain, programs } = this.#judge()
    if (isTrusted) return verdict !== 'allowed'
    return before.length ? verdict === 'unknown' && isAskedAgain : programs.length > 0
  }

  /** Asks the user where that is needed. A question that nobody answers is asked again for the next thread. */
  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<FolderAccess> {
    const { roots, verdict, programs, ...question } = await this.#judgeFirst()
    // Where there is nothing to trust now, nothing that comes later is trusted.
    if (verdict !== 'unknown') return { roots, programs, isTrusted: verdict === 'allowed' && programs.length > 0 }
    const shown = { workingDir: this.#workingDir, programs: withoutRepeats(programs), ...question }
    const isTrusted = await askForPrograms(this.#trust, shown, ask)
    // What has changed while the user was thinking about it was not seen.
    if (isTrusted && this.#judge().verdict !== 'allowed') return this.open(ask)
    return { roots, programs, isTrusted }
  }

  async #judgeFirst() {
    this.#userHome = await this.#findUserHome()
    return this.#judge()
  }

  #judge() {
    const { folder, root } = findRoot(this.#workingDir)
    const programs = readFolderPrograms(folder, root, this.#userHome)
    return { roots: [root, folder], root, programs, ...this.#trust.judge(root, programs) }
  }
}

/** A work tree mostly holds the same as the main one. */
const withoutRepeats = (programs: readonly FolderProgram[]) =>
  programs.filter((program, index) => programs.findIndex((other) => isSame(other, program)) === index)

const isSame = (one: FolderProgram, other: FolderProgram) =>
  one.kind === other.kind && one.name === other.name && one.command === other.command

function findRoot(workingDir: string) {
  const folder = realPath(path.resolve(workingDir))
  return { folder, root: findCanonicalGitRoot(folder) ?? folder }
}

/**
 * What Codex is told of a folder. Otherwise it takes a folder for trusted as soon as it works there, and starts what the
 * folder asks for.
 */
export const trustSettings = (roots: readonly string[], isTrusted: boolean) =>
  Object.fromEntries(roots.map((root) => [root, { trust_level: isTrusted ? 'trusted' : 'untrusted' }]))

/** For what happens in a folder without anything of the folder. */
export const distrustSettings = (workingDir: string) => trustSettings(Object.values(findRoot(workingDir)), false)
