import { isRecord } from '@marnu/maker-shared/records'
import type { AgentHost } from '../types'
import type { PiFolderContents } from './folder'

/** The questions by which our program on a host serves pi. */
export interface PiHostQuestions {
  piFolder(args: { readonly folder: string }): PiFolderContents
  /** Writes the configuration of one process, and finds the record of its conversation. */
  piHome(args: PiHomeRequest): Promise<PiHome>
}

export interface PiHomeRequest {
  readonly files: Readonly<Record<string, string>>
  readonly piSessionId: string
  readonly workingDir: string
}

export interface PiHome {
  readonly home: string
  readonly record: { readonly folder: string; readonly file?: string | undefined }
}

/** A folder on a host, as it was when it was last looked at. */
export class PiHostFolder {
  readonly #host: AgentHost
  readonly #folder: string
  #seen: PiFolderContents | undefined

  constructor(host: AgentHost, folder: string) {
    this.#host = host
    this.#folder = folder
  }

  get contents(): PiFolderContents {
    if (!this.#seen) throw new Error('nobody has looked at the folder yet')
    return this.#seen
  }

  async look(): Promise<void> {
    const seen = await askForPi(this.#host, 'piFolder', { folder: this.#folder })
    if (!isRecord(seen) || !Array.isArray(seen.programs))
      throw new Error('the host did not say what lies in the folder')
    this.#seen = seen
  }
}

export const askForPi = <Name extends keyof PiHostQuestions>(
  host: AgentHost,
  name: Name,
  args: Parameters<PiHostQuestions[Name]>[0],
) => host.ask(name, args) as Promise<Awaited<ReturnType<PiHostQuestions[Name]>>>
