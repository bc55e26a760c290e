import { isRecord } from '@marnu/maker-shared/records'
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

/** A folder on a host, as it was when it was last looked at. */
export class ClaudeHostFolder {
  readonly #host: AgentHost
  readonly #folder: string
  readonly #texts = new Set<string>()
  #seen: FolderBelongings | undefined

  constructor(host: AgentHost, folder: string) {
    this.#host = host
    this.#folder = folder
  }

  get home(): string {
    return this.#host.home
  }

  get contents(): FolderBelongings {
    if (!this.#seen) throw new Error('nobody has looked at the folder yet')
    return this.#seen
  }

  async look(added: readonly string[]): Promise<void> {
    const seen = await this.#ask('claudeFolder', { folder: this.#folder, added })
    if (!isRecord(seen) || !Array.isArray(seen.programs))
      throw new Error('the host did not say what lies in the folder')
    this.#seen = seen
  }

  async trust(folder: string): Promise<void> {
    await this.#ask('claudeTrust', { folder })
  }

  /** As `TextsBelow` finds them on this computer. */
  readonly below = {
    found: () => [...this.#texts],
    besideCall: (input: unknown, cwd: string) => this.#findTexts({ folder: this.#folder, call: { input, cwd } }),
    besideMessage: (message: string) => this.#findTexts({ folder: this.#folder, message }),
  }

  async #findTexts(where: TextsBeside): Promise<readonly string[]> {
    const found = await this.#ask('claudeTextsBeside', where)
    const news = found.filter((text) => !this.#texts.has(text))
    for (const text of news) this.#texts.add(text)
    return news
  }

  #ask<Name extends keyof ClaudeHostQuestions>(name: Name, args: Parameters<ClaudeHostQuestions[Name]>[0]) {
    return this.#host.ask(name, args) as Promise<ReturnType<ClaudeHostQuestions[Name]>>
  }
}
