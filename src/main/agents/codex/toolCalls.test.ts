/*
 * Checks, through `describeResult`, that results of a tool server are split into the text and the
 * pictures that the user gets.
 */
import { expect, it } from 'vitest'
import { describeResult } from './toolCalls'

const picture = { type: 'image', data: 'AAAA', mimeType: 'image/png' }
const shown = { url: 'data:image/png;base64,AAAA', mimeType: 'image/png' }

// The text keeps the order of the content, with the picture left out. Audio is neither text nor
// picture, so its content comes as JSON, where 'BBBB' is found.
it.each([
  { what: 'a picture alone', content: [picture], fullText: '', images: [shown] },
  {
    what: 'a picture, a link and a file beside a text',
    content: [
      { type: 'text', text: 'See there:' },
      picture,
      { type: 'resource_link', name: 'Notes', uri: 'file:///notes.md' },
      { type: 'resource', resource: { uri: 'file:///a.txt', text: 'what it says' } },
    ],
    fullText: 'See there:\nNotes: file:///notes.md\nwhat it says',
    images: [shown],
  },
  { what: 'data', content: [{ type: 'audio', data: 'BBBB' }], fullText: expect.stringContaining('BBBB'), images: [] },
])('the user sees of a tool server $what', ({ content, fullText, images }) => {
  const item = { type: 'mcpToolCall', id: 'a', status: 'completed', result: { content } }
  expect(describeResult(item)).toMatchObject({ fullText, images })
})
