import { askOnHost, HostFolder } from '../shared/hostFolder'
import type { AgentHost } from '../types'
import type { PiFolderContents } from './folder'
import type { RecordPlace } from './recordPlace'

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
  readonly record: RecordPlace
}

export const askForPi = askOnHost<PiHostQuestions>()

export const piHostFolder = (host: AgentHost, folder: string) =>
  new HostFolder<PiFolderContents>(() => askForPi(host, 'piFolder', { folder }))
