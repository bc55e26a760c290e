/*
 * Checks how stored messages are read back and how their content is shortened for previews, with
 * tables of stored text and expected result. The cases dwell on text that only looks like JSON.
 */
import { expect, test } from 'vitest'
import { boundSerializedMessageContent, messageToCamel } from './messageRecord'

const row = {
  id: 'm',
  clientId: 'c',
  sessionId: 's',
  role: 'assistant',
  content: '',
  toolUseId: null,
  agentMeta: null,
  agentKind: null,
  createdAt: 0,
}

test.each<[string, string, unknown]>([
  ['user', '{"text":"hi"}', { text: 'hi' }],
  ['user', '"hi"', 'hi'],
  ['user', 'not {json', 'not {json'],
  ['assistant', 'see \uE200cite\uE202turn0\uE201this \uE200open', 'see this '],
  ['user', 'a\uE200b\uE201', 'a\uE200b\uE201'],
  // An answer that happens to read like a JSON scalar stays what was said.
  ['assistant', '12345678901234567890', '12345678901234567890'],
  ['assistant', 'null', 'null'],
])('%s content %j reads as %j', (role, content, value) => {
  // Citation marks go from assistant texts only; an unclosed one takes the rest of the text with
  // it.
  expect(messageToCamel({ ...row, role, content }).content).toEqual(value)
})

test('metadata that does not parse counts as none', () => {
  const read = (agentMeta: string) => messageToCamel({ ...row, agentMeta })
  expect(read('{"a":1}')).toMatchObject({ agentMeta: { a: 1 }, createdAt: '1970-01-01T00:00:00.000Z' })
  // '[1]' is valid JSON but a list, not a record.
  expect([read('{').agentMeta, read('[1]').agentMeta]).toEqual([null, null])
})

test.each([
  [null, null],
  ['abcde', 'abcde'],
  ['abcdefgh', 'abcde'],
  ['"abcdefgh"', '"abcde"'],
  ['{"text":"abcdefgh","n":1}', '{"text":"abcde","n":1}'],
  ['["abcdefgh"]', '["abcdefgh"]'],
])('a preview of five characters cuts %j to %j', (stored, cut) => {
  // The bound counts the characters of the text inside, not the JSON around it: '"abcde"' is seven
  // long. A list comes back whole.
  expect(boundSerializedMessageContent(stored, 5)).toBe(cut)
})
