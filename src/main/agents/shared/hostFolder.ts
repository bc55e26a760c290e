import { isRecord } from '@marnu/maker-shared/records'
import type { AgentHost } from '../types'
import type { FolderContents } from './folderGate'

type Question = (args: never) => unknown

/** Asks our program on a host one of the questions that it answers for an agent. */
export const askOnHost =
  <Questions extends { readonly [Name in keyof Questions]: Question }>() =>
  <Name extends keyof Questions & string>(host: AgentHost, name: Name, args: Parameters<Questions[Name]>[0]) =>
    host.ask(name, args) as Promise<Awaited<ReturnType<Questions[Name]>>>

/** A folder on a host, as it was when it was last looked at. */
export class HostFolder<Contents extends FolderContents, Args extends readonly unknown[] = []> {
  readonly #read: (...args: Args) => Promise<Contents>
  #seen: Contents | undefined

  constructor(read: (...args: Args) => Promise<Contents>) {
    this.#read = read
  }

  get contents(): Contents {
    if (!this.#seen) throw new Error('nobody has looked at the folder yet')
    return this.#seen
  }

  async look(...args: Args): Promise<void> {
    const seen = await this.#read(...args)
    if (!isRecord(seen) || !Array.isArray(seen.programs))
      throw new Error('the host did not say what lies in the folder')
    this.#seen = seen
  }
}
