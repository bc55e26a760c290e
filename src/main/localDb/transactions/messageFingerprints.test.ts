/*
 * Pins down which stored forms count as the same message text: plain, a JSON string, object or
 * block list, and file citations that are finished, cut off or no citation.
 */
import { expect, test } from 'vitest'
import { normalizeStoredMessageText } from './messageFingerprints'

test.each([
  ['plain  text\nhere', 'plain text here'],
  ['42', '42'],
  ['"quoted"', 'quoted'],
  [JSON.stringify({ text: 'typed', images: [] }), 'typed'],
  [JSON.stringify([{ type: 'text', text: 'one' }, { type: 'image' }, { type: 'output_text', text: 'two' }]), 'one two'],
  ['see `a.ts` and 【F:b%20c.ts†L3】', 'see a.ts and b c.ts'],
  ['see 【F:a.ts†L3 and all after it', 'see'],
  ['a【note】 b', 'a【note】 b'],
])('%j compares as %j', (content, text) => expect(normalizeStoredMessageText(content)).toBe(text))
