import type { MemoryChange } from '@marnu/maker-shared/channels'
import type { MakerMemoryManager } from './manager'
import type { FileChange } from './storage'

export type { FileChange, Written } from './storage'

/** The memory as the agents' tools use it. */
export interface AgentMemory {
  readonly manager: MakerMemoryManager
  /** Whose memory a session has: that of its folder. */
  scopeKeyOf(place: { readonly sessionId?: string | undefined; readonly workingDir: string }): Promise<string>
  /** Has it stand in the conversation. */
  noteChange(
    sessionId: string | undefined,
    change: Omit<MemoryChange, 'isUndone'>,
    files: readonly FileChange[],
  ): Promise<void>
}
