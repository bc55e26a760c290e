import { expect, test, vi } from 'vitest'

vi.hoisted(() => Object.assign(globalThis, { window: { hostBridge: {} } }))
const { createQueuedInput, draftOf, messageOf } = await import('./queuedInput')

const options = { agentKind: 'codex', workingDir: '/w', model: 'm', effort: null, permissionMode: 'ask' } as const

test('a message that comes back from the queue is the draft that it was', () => {
  const pasted = 'a long\n\ntext'
  const draft = {
    text: {
      type: 'doc' as const,
      content: [
        { type: 'paragraph', content: [{ type: 'text', text: '  Look:' }] },
        { type: 'paragraph', content: [{ type: 'pastedTextChip', attrs: { text: pasted, display: 'folded' } }] },
      ],
    },
    attachments: [
      { id: '1', name: 'ü 1.png', path: '/home/ü 1.png', category: 'image' as const, mimeType: 'image/png' },
      { id: '2', name: 'b.txt', path: 'C:\\b.txt', category: 'file' as const },
    ],
  }
  const message = messageOf(draft)
  if (!message) throw new Error('the draft says something')
  expect(message.text).toBe(`Look:\n${pasted}`)
  const back = draftOf(createQueuedInput(message, options), () => 'folded')
  expect(messageOf(back)).toEqual({
    ...message,
    attachments: message.attachments.map((attachment) => ({ ...attachment, id: expect.any(String) })),
  })
})

test('blanks alone are no message, a picture alone is one', () => {
  const blank = { type: 'doc' as const, content: [{ type: 'paragraph', content: [{ type: 'text', text: ' ' }] }] }
  expect(messageOf({ text: blank, attachments: [] })).toBeUndefined()
  expect(messageOf({ attachments: [{ id: '1', name: 'a', path: '/a', category: 'image' }] })?.text).toBe('')
})
