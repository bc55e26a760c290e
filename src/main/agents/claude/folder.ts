import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type {
  FolderProgram,
  InteractionDecision,
  InteractionRequest,
  PermissionUpdate,
} from '@marnu/maker-shared/interactions'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { Environment } from '../environment'
import { askForPrograms, type FolderTrust } from '../shared/folderTrust'
import { allowRule, type FolderBelongings, readFolder } from './folderPrograms'
import { homeOf, readTerminalTrust, trustInTerminal } from './terminalTrust'

export interface ClaudeFolderOptions {
  readonly workingDir: string
  readonly trust: FolderTrust
  readonly environment: Environment
  readonly log: Logger
}

/** What of a folder counts for a process. */
export interface FolderAccess {
  /** False: its programs, settings and permissions stay out, and only what restricts the agent holds. */
  readonly isTrusted: boolean
  readonly rules: FolderBelongings['rules']
}

/** The folder that a conversation works in. Whoever wrote what lies there may not be the user. */
export class ClaudeFolder {
  readonly #options: ClaudeFolderOptions

  constructor(options: ClaudeFolderOptions) {
    this.#options = options
  }

  /** Nothing may start here before the user has answered. */
  mustAsk(): boolean {
    return this.#judge().verdict === 'unknown'
  }

  /** It holds nothing that the user has not allowed. */
  isTrusted(): boolean {
    return this.#judge().verdict === 'allowed'
  }

  /** Whether what a process was started with no longer holds. */
  hasLost(wasTrusted: boolean): boolean {
    const { verdict, isAskedAgain } = this.#judge()
    return wasTrusted ? verdict !== 'allowed' : verdict === 'unknown' && isAskedAgain
  }

  /** Asks the user where that is needed. A question that nobody answers is asked again for the next process. */
  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<FolderAccess> {
    const { workingDir, trust, environment, log } = this.#options
    const { verdict, wasAllowedBefore, root, programs, rules } = this.#judge()
    if (verdict !== 'unknown') return { isTrusted: verdict === 'allowed', rules }
    const isTrusted = await askForPrograms(trust, { workingDir, root, programs, wasAllowedBefore }, ask)
    // What has changed while the user was thinking about it was not seen.
    if (isTrusted && !this.isTrusted()) return this.open(ask)
    // A repository in the home folder would speak for everything in there.
    if (isTrusted && root !== realPath(homeOf(environment))) {
      await trustInTerminal(environment, root).catch((error) => {
        log.warn('Claude Code could not be told that the folder is trusted', { error: errorText(error) })
      })
    }
    return { isTrusted, rules }
  }

  /** The user has allowed it for good, and Claude Code writes it into the settings of the folder. */
  noteGrants(updates: readonly PermissionUpdate[]): void {
    const { trust } = this.#options
    const granted = updates.flatMap(programsOf)
    if (!granted.length) return
    // What is the root of a repository today can be a part of one, or of none, tomorrow.
    for (const folder of new Set([this.#read().root, this.#workingDir])) trust.noteOwn(folder, granted)
  }

  get #workingDir(): string {
    return realPath(path.resolve(this.#options.workingDir))
  }

  #read(): FolderBelongings {
    const { workingDir, environment } = this.#options
    return readFolder(workingDir, homeOf(environment))
  }

  #judge() {
    const { trust, environment } = this.#options
    const belongings = this.#read()
    const { root, programs } = belongings
    const judgement = trust.judge(root, programs, this.#workingDir)
    if (judgement.verdict !== 'unknown' || judgement.wasAnswered) return { ...belongings, ...judgement }
    // What the user saw there in the terminal is what lies there now, as far as anybody knows.
    const { isTrusted, mayImport } = readTerminalTrust(environment, root)
    if (!isTrusted || (!mayImport && programs.some(({ kind }) => kind === 'import'))) {
      return { ...belongings, ...judgement }
    }
    trust.allow(root, programs)
    return { ...belongings, ...judgement, verdict: 'allowed' as const }
  }
}

const FOLDER_SETTINGS: readonly unknown[] = ['localSettings', 'projectSettings']

function programsOf({ type, destination, behavior, rules = [], directories }: PermissionUpdate): FolderProgram[] {
  if (!FOLDER_SETTINGS.includes(destination)) return []
  if (type === 'addDirectories' && Array.isArray(directories)) {
    return directories.map((directory) => ({
      kind: 'permission_rule',
      name: 'additionalDirectories',
      command: String(directory),
      source: '',
    }))
  }
  return type === 'addRules' && behavior === 'allow' ? rules.map((rule) => allowRule(writeRule(rule), '')) : []
}

/** As Claude Code writes a rule. */
const writeRule = ({ toolName, ruleContent }: { readonly toolName: string; readonly ruleContent?: string }) =>
  ruleContent ? `${toolName}(${ruleContent.replace(/[\\()]/g, '\\$&')})` : toolName
