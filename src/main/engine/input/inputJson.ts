import type { InputQueueProjection, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { EncodedValue } from '@marnu/maker-shared/wire'

/** From this length on an input travels as what was made of it once. */
const LONG_TEXT = 20_000

const texts = new WeakMap<QueuedAgentInput, string>()
const encoded = new WeakMap<QueuedAgentInput, EncodedValue<QueuedAgentInput>>()

/** Inputs never change, and a whole queue is stored and told at each step of one of them. */
export function inputJson(input: QueuedAgentInput): string {
  const known = texts.get(input)
  if (known !== undefined) return known
  const json = JSON.stringify(input)
  texts.set(input, json)
  return json
}

/** The queue as it goes to the windows. */
export function sendableQueue(projection: InputQueueProjection): InputQueueProjection {
  const { pendingQueue } = projection
  if (!pendingQueue.some(isLong)) return projection
  // Whoever receives it gets the inputs themselves.
  const sent = pendingQueue.map((input) => (isLong(input) ? encodedInput(input) : input)) as readonly unknown[]
  return { ...projection, pendingQueue: sent as InputQueueProjection['pendingQueue'] }
}

const isLong = ({ persistedContent }: QueuedAgentInput) => persistedContent.length > LONG_TEXT

function encodedInput(input: QueuedAgentInput): EncodedValue<QueuedAgentInput> {
  const known = encoded.get(input)
  if (known) return known
  const value = new EncodedValue<QueuedAgentInput>(Buffer.from(inputJson(input)))
  encoded.set(input, value)
  return value
}
