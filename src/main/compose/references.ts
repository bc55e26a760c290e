import type { Data } from './data'
import type { Sessions } from './sessions'

/** What a message refers to goes to the agent with it. Who never refers to anything needs nothing of it. */
export function connectReferences({ captureOwner }: Data, { coordinator }: Sessions): void {
  coordinator.readReferences.set(async (inputs) => {
    if (!inputs.some(({ persistedContent }) => persistedContent.includes('"agentReferences"'))) return null
    const owner = captureOwner()
    const { readReferences } = await import('../sessions/references')
    return readReferences(owner, inputs)
  })
}
