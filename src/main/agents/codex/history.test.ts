import { expect, it } from 'vitest'
import { toHistoryItems } from './history'

it('another thread hears the newest part of a long conversation, and of a novel as much as there is room for', () => {
  const novel = 'x'.repeat(300_000)
  const items = toHistoryItems([
    { role: 'user', text: 'first' },
    { role: 'user', text: novel },
    { role: 'assistant', text: 'A fine novel.' },
  ])
  const texts = items.map(({ content }) => content[0]?.text ?? '')
  expect(texts).toEqual([expect.stringMatching(/^x{190000}x*\n\[/), 'A fine novel.'])
  expect(toHistoryItems([{ role: 'user', text: novel }])).toHaveLength(1)
})
