import path from 'node:path'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { findCanonicalGitRoot, realPath } from '../shared/folderRoots'
import { askForPrograms, type FolderTrust } from '../shared/folderTrust'
import { readFolderPrograms } from './folderPrograms'

/** What of a folder counts for a thread. */
export interface FolderAccess {
  /** The folders by which Codex knows the work tree. */
  readonly roots: readonly string[]
  /** False: its servers, hooks, rules and settings stay out. */
  readonly isTrusted: boolean
}

/** The folder that a conversation works in. Whoever wrote what lies there may not be the user. */
export class CodexFolder {
  readonly #workingDir: string
  readonly #trust: FolderTrust
  readonly #userHome: () => Promise<string>

  constructor(workingDir: string, trust: FolderTrust, userHome: () => Promise<string>) {
    this.#workingDir = workingDir
    this.#trust = trust
    this.#userHome = userHome
  }

  /** Nothing may start here before the user has answered. */
  async mustAsk(): Promise<boolean> {
    return (await this.#judge()).verdict === 'unknown'
  }

  /** Asks the user where that is needed. A question that nobody answers is asked again for the next thread. */
  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<FolderAccess> {
    const { roots, verdict, ...question } = await this.#judge()
    // Where there is nothing to trust now, nothing that comes later is trusted.
    if (verdict !== 'unknown') return { roots, isTrusted: verdict === 'allowed' && question.programs.length > 0 }
    const isTrusted = await askForPrograms(this.#trust, { workingDir: this.#workingDir, ...question }, ask)
    return { roots, isTrusted }
  }

  async #judge() {
    const { folder, root } = findRoot(this.#workingDir)
    const programs = readFolderPrograms(folder, root, await this.#userHome())
    return { roots: [root, folder], root, programs, ...this.#trust.judge(root, programs) }
  }
}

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
