import type { OpenProcess } from '../shared/connection'
import type { ClaudeConnection } from './connection'
import type { ClaudeUserMessage } from './protocol'

/** Beside the working directory: folders to read, and folders to work in. */
export interface AccessibleFolders {
  readonly extraDirs: readonly string[]
  readonly writableDirs: readonly string[]
}

/** A process of Claude Code together with its way to the models. */
export interface OpenClaude extends OpenProcess<ClaudeUserMessage> {
  readonly connection: ClaudeConnection
  /** The models are paid for by the user's login with Claude Code. */
  readonly usesOwnLogin: boolean
  /** The line to the host on which it runs is down. */
  isOutOfReach(): boolean
  /** False: these models can only be reached by a new process. */
  setModel(model: string, providerId: string | null): Promise<boolean>
  /** Tells the process what may be done unasked from now on: in these folders, and by what was allowed for the session. */
  setAccess(folders: AccessibleFolders): Promise<void>
}
