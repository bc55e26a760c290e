import type { FolderProgram } from '../interactions'
import { request } from './define'

/** What the user has said of the programs that a folder brings along. */
export interface FolderAnswer {
  readonly folder: string
  /** Without credentials that stand in their commands. */
  readonly allowed: readonly AnsweredProgram[]
  readonly refused: readonly AnsweredProgram[]
}

export type AnsweredProgram = Pick<FolderProgram, 'kind' | 'name' | 'command'>

/** Skills, commands, subagents, hooks and servers of a folder, and how they carry over between agents. */
export const customizationChannels = {
  folderTrust: {
    /** The latest answer comes first. */
    list: request<() => readonly FolderAnswer[]>('folder-trust:list'),
    /** Takes the answer back: the next session there asks again. */
    askAgain: request<(folder: string) => readonly FolderAnswer[]>('folder-trust:ask-again'),
  },
}
