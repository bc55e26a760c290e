/*
 * Checks what toHistoryItems keeps within its limit of 200,000 characters, which it fills from the
 * newest message back.
 */
import { expect, it } from 'vitest'
import { toHistoryItems } from './history'

it('another thread hears the newest part of a long conversation, and of a novel as much as there is room for', () => {
  const novel = 'x'.repeat(300_000)
  const items = toHistoryItems([
    { role: 'user', text: 'first' },
    { role: 'user', text: novel },
    { role: 'assistant', text: 'A fine novel.' },
  ])
  const texts = items.map(({ content }) => (content as { text: string }[])[0]?.text ?? '')
  // The answer takes 13 characters, which leaves 199,987 for the novel and nothing for the first
  // message.
  expect(texts).toEqual([expect.stringMatching(/^x{190000}x*\n\[/), 'A fine novel.'])
  expect(toHistoryItems([{ role: 'user', text: novel }])).toHaveLength(1)
})

it('no call of a tool goes without its answer, and no answer without its call', () => {
  const call = (id: string) => ({ role: 'tool' as const, text: '{}', item: { type: 'function_call', call_id: id } })
  const output = (id: string, text: string) => ({
    role: 'tool' as const,
    text,
    item: { type: 'function_call_output', call_id: id, output: text },
  })
  const long = 'x'.repeat(150_000)
  // Read from the end, the newest call and the pair of a leave 49,996 characters. The old output
  // doesn't fit and is dropped rather than cut, and its call finds no room. The interrupted call
  // fits but has no answer, so it goes as well.
  const items = toHistoryItems([call('old'), output('old', long), call('a'), output('a', long), call('interrupted')])
  expect(items.map(({ type, call_id }) => [type, call_id])).toEqual([
    ['function_call', 'a'],
    ['function_call_output', 'a'],
  ])
})
