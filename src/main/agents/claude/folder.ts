import { realPath } from '@marnu/host-files/places'
import type {
  FolderProgram,
  InteractionDecision,
  InteractionRequest,
  PermissionUpdate,
} from '@marnu/maker-shared/interactions'
import { errorText } from '../../foundation/errorCode'
import { detectSensitivePath, SENSITIVE_CREDENTIAL_GLOB_PATTERNS } from '../../foundation/sensitivePaths'
import type { Logger } from '../../foundation/types'
import type { Environment } from '../environment'
import { FolderGate } from '../shared/folderGate'
import type { FolderTrust } from '../shared/folderTrust'
import { gitVariables } from '../shared/gitPrograms'
import { allowRule, type FolderBelongings, readFolder } from './folderPrograms'
import type { ClaudeHostFolder } from './hostFolder'
import { homeOf, readTerminalTrust, trustInTerminal } from './terminalTrust'
import { TextsBelow } from './textsBelow'

export interface ClaudeFolderOptions {
  readonly workingDir: string
  readonly trust: Pick<FolderTrust, 'judge' | 'allow' | 'refuse' | 'leaveOut' | 'noteOwn'>
  /** Where it lies, if not on this computer. */
  readonly onHost?: ClaudeHostFolder | undefined
  /** Those that the user has added to the conversation. Their skills and subagents come along. */
  readonly addedFolders?: () => readonly string[]
  readonly environment: Environment
  readonly log: Logger
}

/** What of a folder counts for a process. */
export interface FolderAccess {
  /** False: its programs, settings and permissions stay out, and only what restricts the agent holds. */
  readonly isTrusted: boolean
  readonly rules: FolderBelongings['rules']
  /** Instructions that Claude Code may not read, as patterns. */
  readonly hiddenTexts: readonly string[]
  /** Keep git from running what the folder names. */
  readonly variables: Readonly<Record<string, string>>
}

/** The instructions below a folder that lead elsewhere. On a host it takes a moment to find them. */
export interface BelowTexts {
  found(): readonly string[]
  besideCall(input: unknown, cwd: string): readonly string[] | Promise<readonly string[]>
  besideMessage(text: string): readonly string[] | Promise<readonly string[]>
}

const textsHere = (texts: TextsBelow): BelowTexts => ({
  found: () => texts.found,
  besideCall: (...call) => texts.besideCall(...call),
  besideMessage: (text) => texts.besideMessage(text),
})

/** The folder that a conversation works in. Whoever wrote what lies there may not be the user. */
export class ClaudeFolder {
  readonly #options: ClaudeFolderOptions
  readonly #gate: FolderGate<FolderBelongings>
  readonly below: BelowTexts

  constructor(options: ClaudeFolderOptions) {
    const { workingDir, trust, environment, addedFolders, onHost } = options
    this.#options = options
    this.below = onHost?.below ?? textsHere(new TextsBelow(workingDir, homeOf(environment)))
    this.#gate = new FolderGate({
      workingDir,
      trust,
      read: () => onHost?.contents ?? readFolder(workingDir, homeOf(environment), addedFolders?.()),
      // What the user saw there in the terminal is what lies there now, as far as anybody knows.
      wasAllowedElsewhere({ root, imports }) {
        if (onHost) return false
        const { isTrusted, mayImport } = readTerminalTrust(environment, root)
        return isTrusted && imports.every(({ target }) => mayImport && !detectSensitivePath(target))
      },
    })
  }

  mustAsk(): boolean {
    return this.#gate.mustAsk()
  }

  isTrusted(): boolean {
    return this.#gate.isTrusted()
  }

  hasLost(wasTrusted: boolean): boolean {
    return this.#gate.hasLost(wasTrusted)
  }

  /** The user has taken back what was allowed, as opposed to something new that nobody has seen yet. */
  isWithdrawn(): boolean {
    const { verdict, isAskedAgain } = this.#gate.judge()
    return verdict === 'refused' || (verdict === 'unknown' && isAskedAgain)
  }

  /** On this computer each judgement looks anew. What lies on a host is as it was when somebody looked. */
  async look(): Promise<void> {
    const { onHost, addedFolders } = this.#options
    await onHost?.look(addedFolders?.() ?? [])
  }

  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<FolderAccess> {
    const { environment, log, onHost } = this.#options
    let wasAsked = false
    await this.look()
    const folder = await this.#gate.open(async (request) => {
      wasAsked = true
      const answer = await ask(request)
      await this.look()
      return answer
    })
    const { isTrusted, root, rules, git } = folder
    // A repository in the home folder would speak for everything in there.
    if (wasAsked && isTrusted && root !== (onHost?.home ?? realPath(homeOf(environment)))) {
      await (onHost?.trust(root) ?? trustInTerminal(environment, root)).catch((error) => {
        log.warn('Claude Code could not be told that the folder is trusted', { error: errorText(error) })
      })
    }
    const variables = isTrusted ? {} : gitVariables(git.without, environment)
    return { isTrusted, rules, variables, hiddenTexts: hiddenTexts(folder) }
  }

  /** With those that came up since. Nobody was asked about them. */
  allHidden({ hiddenTexts }: FolderAccess): string[] {
    return [...hiddenTexts, ...this.below.found().map(asPattern)]
  }

  /** The user has allowed it for good, and Claude Code writes it into the settings of the folder. */
  noteGrants(updates: readonly PermissionUpdate[]): void {
    const granted = updates.flatMap(programsOf)
    if (!granted.length) return
    const { root, otherRoots = [] } = this.#gate.judge()
    // What is the root of a repository today can be a part of one, or of none, tomorrow.
    for (const folder of new Set([root, ...otherRoots])) this.#options.trust.noteOwn(folder, granted)
  }
}

/**
 * What lies in folders further down is read as soon as the agent looks there, so that keys and passwords are kept out by their
 * names. Whoever has allowed some of them wants them.
 */
function hiddenTexts({ isTrusted, root, imports }: FolderBelongings & { readonly isTrusted: boolean }): string[] {
  if (isTrusted && imports.some(({ target }) => detectSensitivePath(target))) return []
  const secrets = SENSITIVE_CREDENTIAL_GLOB_PATTERNS.map((pattern) => `${asPattern(root)}/${pattern}`)
  return [...(isTrusted ? [] : imports.map(({ readAs }) => asPattern(readAs))), ...secrets]
}

/** Claude Code takes no signs that would make others plain. */
const asPattern = (place: string) => place.replaceAll('\\', '/').replace(/[*?[\]{}()!+@|]/g, '?')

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
export const writeRule = ({ toolName, ruleContent }: { readonly toolName: string; readonly ruleContent?: string }) =>
  ruleContent ? `${toolName}(${ruleContent.replace(/[\\()]/g, '\\$&')})` : toolName
