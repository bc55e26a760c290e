import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { FolderGate } from '../shared/folderGate'
import { findCanonicalGitRoot } from '../shared/folderRoots'
import type { FolderTrust } from '../shared/folderTrust'
import { gitVariables } from '../shared/gitPrograms'
import type { CodexHosts } from './appServer/hosts'
import { keepGitQuiet } from './folderGit'
import { type CodexFolderContents, readCodexFolder } from './folderPrograms'

/** What of a folder counts for a thread. */
export interface FolderAccess {
  /** The folders by which Codex knows the work tree. */
  readonly roots: readonly string[]
  /** False: its servers, hooks, rules and settings stay out. */
  readonly isTrusted: boolean
  /** What it asked for as the user saw it. */
  readonly programs: readonly FolderProgram[]
  /** Keep git from running what the folder names. */
  readonly variables: Readonly<Record<string, string>>
  /** Of a folder that it may not trust, Codex would leave them out as well. */
  readonly instructions: string | undefined
}

/** The folder that a conversation works in. Whoever wrote what lies there may not be the user. */
export class CodexFolder {
  readonly #hosts: Pick<CodexHosts, 'userHome' | 'appHome'>
  readonly #gate: FolderGate<CodexFolderContents>
  #userHome = ''

  constructor(workingDir: string, trust: FolderTrust, hosts: Pick<CodexHosts, 'userHome' | 'appHome'>) {
    this.#hosts = hosts
    this.#gate = new FolderGate({ workingDir, trust, read: () => readCodexFolder(workingDir, this.#userHome) })
  }

  async mustAsk(): Promise<boolean> {
    this.#userHome = await this.#hosts.userHome()
    return this.#gate.mustAsk()
  }

  /** Whether another thread is needed: the programs have changed or are the first, or the user has taken an answer back. */
  hasChanged({ isTrusted, programs: before }: FolderAccess): boolean {
    return this.#gate.hasLost(isTrusted) || (!before.length && this.#gate.judge().ownPrograms.length > 0)
  }

  /** The user has taken back what was allowed, as opposed to something new that nobody has seen yet. */
  isWithdrawn(): boolean {
    const { verdict, isAskedAgain } = this.#gate.judge()
    return verdict === 'refused' || (verdict === 'unknown' && isAskedAgain)
  }

  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<FolderAccess> {
    this.#userHome = await this.#hosts.userHome()
    const { roots, isTrusted, ownPrograms: programs, git, instructions } = await this.#gate.open(ask)
    keepGitQuiet(this.#hosts.appHome, isTrusted ? { ...git, without: [] } : git)
    if (isTrusted) return { roots, isTrusted, programs, variables: {}, instructions: undefined }
    return {
      roots,
      isTrusted,
      programs,
      variables: gitVariables(git.without, {}),
      instructions: instructions.join('\n\n'),
    }
  }
}

/** For the commands that Codex runs. What the user's own file says of them holds beside it. */
export function describeVariables(variables: FolderAccess['variables'], policy: unknown): JsonRecord {
  const given = Object.entries(variables)
  if (!given.length) return {}
  if (!isRecord(policy)) {
    return Object.fromEntries(given.map(([name, value]) => [`shell_environment_policy.set.${name}`, value]))
  }
  return { shell_environment_policy: { ...policy, set: { ...recordOf(policy.set), ...variables } } }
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
