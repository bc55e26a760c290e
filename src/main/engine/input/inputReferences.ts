import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'

/** What the agent gets to read behind these inputs because they refer to it; null when they refer to nothing. */
export type ReadReferences = (inputs: readonly QueuedAgentInput[]) => Promise<string | null> | null
