import { askOnHost, HostFolder } from '../shared/hostFolder'
import type { AgentHost } from '../types'
import type { FolderBelongings } from './folderPrograms'

/** The questions by which our program on a host looks at a folder for Claude Code. */
export interface ClaudeHostQuestions {
  claudeFolder(args: { readonly folder: string; readonly added: readonly string[] }): FolderBelongings
  claudeTrust(args: { readonly folder: string }): void
  /** Which instructions below the folder lead elsewhere, on the way to what a call or a message names. */
  claudeTextsBeside(args: TextsBeside): readonly string[]
}

export interface TextsBeside {
  readonly folder: string
  readonly message?: string
  readonly call?: { readonly input: unknown; readonly cwd: string }
}

const ask = askOnHost<ClaudeHostQuestions>()

export class ClaudeHostFolder extends HostFolder<FolderBelongings, [added: readonly string[]]> {
  readonly #host: AgentHost
  readonly #folder: string
  readonly #texts = new Set<string>()

  constructor(host: AgentHost, folder: string) {
    super((added) => ask(host, 'claudeFolder', { folder, added }))
    this.#host = host
    this.#folder = folder
  }

  get home(): string {
    return this.#host.home
  }

  async trust(folder: string): Promise<void> {
    await ask(this.#host, 'claudeTrust', { folder })
  }

  /** As `TextsBelow` finds them on this computer. */
  readonly below = {
    found: () => [...this.#texts],
    besideCall: (input: unknown, cwd: string) => this.#findTexts({ folder: this.#folder, call: { input, cwd } }),
    besideMessage: (message: string) => this.#findTexts({ folder: this.#folder, message }),
  }

  async #findTexts(where: TextsBeside): Promise<readonly string[]> {
    const found = await ask(this.#host, 'claudeTextsBeside', where)
    const news = found.filter((text) => !this.#texts.has(text))
    for (const text of news) this.#texts.add(text)
    return news
  }
}
