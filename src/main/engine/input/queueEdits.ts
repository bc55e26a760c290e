import type { QueuedAgentInput, QueuedContent } from '@marnu/maker-shared/inputQueue'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import { type AgentInputState, isOfGuest, nextEntry, type QueueEntry } from './state'

// What the user does with inputs that wait. One that is joining the running turn can't be changed any more.

export function findEditable(state: AgentInputState, clientId: string): QueueEntry | undefined {
  if (state.steering.has(clientId)) return undefined
  return state.pendingQueue.find(({ item }) => item.clientId === clientId && !item.autoResumeInfo)
}

/** Answers the input as it was, or nothing when it can't be changed. */
export function updateQueuedContent(
  state: AgentInputState,
  clientId: string,
  { text, persistedContent, chatMessage, files, sourceDevice, sharedTaskAuthor: guest }: QueuedContent,
): QueueEntry | undefined {
  const entry = findEditable(state, clientId)
  // What somebody else wrote would become the word of who changes it. What the agent may know already can't be unsaid.
  const isOwn = entry && (guest ? isOfGuest(entry.item, guest.memberId) : isUsersOwn(entry.item))
  if (!isOwn || entry.mayHaveArrived || (!text.trim() && !files?.length)) return undefined
  const { files: _, sourceDevice: __, heldBackBy, isHeld, ...old } = entry.item
  const { createdAt } = old.chatMessage
  const changed = {
    ...old,
    text,
    persistedContent,
    chatMessage: { ...chatMessage, clientId, createdAt },
    ...(files?.length && { files }),
    ...(sourceDevice && { sourceDevice }),
    // What a plug-in had against it may be gone.
    ...(isHeld && !heldBackBy && { isHeld }),
  }
  replaceItem(state, { ...entry, isPersisted: false }, changed)
  return entry
}

export function setHeld(state: AgentInputState, clientId: string, isHeld: boolean): boolean {
  const entry = findEditable(state, clientId)
  if (!entry || (entry.item.isHeld ?? false) === isHeld) return false
  const { isHeld: _, heldBackBy, ...free } = entry.item
  replaceItem(state, entry, isHeld ? { ...free, isHeld } : free)
  return true
}

/** The position counts the queue as it stands before the move. */
export function moveWaiting(state: AgentInputState, clientId: string, position: number): boolean {
  const entry = findEditable(state, clientId)
  if (!entry) return false
  const from = state.pendingQueue.indexOf(entry)
  const target = Math.min(Math.max(position, 0), state.pendingQueue.length)
  const to = from < target ? target - 1 : target
  if (to === from) return false
  const others = state.pendingQueue.filter((other) => other !== entry)
  state.pendingQueue = [...others.slice(0, to), entry, ...others.slice(to)]
  return true
}

/** Inputs pass one that has to wait for something else than its turn. */
export function bringForwardFree(state: AgentInputState, mustWait: (entry: QueueEntry) => boolean): void {
  const next = nextEntry(state)
  if (!next || !mustWait(next)) return
  const { pendingQueue, steering } = state
  const free = pendingQueue.find(
    (entry) => !entry.item.isHeld && !steering.has(entry.item.clientId) && !mustWait(entry),
  )
  if (free) state.pendingQueue = [free, ...pendingQueue.filter((entry) => entry !== free)]
}

function replaceItem(state: AgentInputState, entry: QueueEntry, item: QueuedAgentInput): void {
  state.pendingQueue = state.pendingQueue.map((other) => (other.item === entry.item ? { ...entry, item } : other))
}
