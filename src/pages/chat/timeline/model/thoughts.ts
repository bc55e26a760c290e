import type { MessageItem, TimelineItem } from './timelineItems'

type ThoughtItem = MessageItem & { readonly message: { readonly role: 'thinking' } }

export const isThought = (item: TimelineItem): item is ThoughtItem =>
  item.type === 'message' && item.message.role === 'thinking'

/** The steps of some work, each alone. Thoughts that follow each other, as when the model is asked again, are one step. */
export function joinThoughts(items: readonly TimelineItem[]): readonly (readonly [TimelineItem, ...TimelineItem[]])[] {
  const steps: [TimelineItem, ...TimelineItem[]][] = []
  for (const item of items) {
    const last = steps.at(-1)
    if (last && isThought(last[0]) && isThought(item)) last.push(item)
    else steps.push([item])
  }
  return steps
}

/** How long several thoughts took; undefined where nobody has measured it. */
export function thinkingTime(thoughts: readonly MessageItem[]): number | undefined {
  const times = thoughts.flatMap(({ message }) => message.thinkingDurationMs ?? [])
  return times.length ? times.reduce((sum, time) => sum + time) : undefined
}
