/*
 * Takes drafts through the queue and back and compares what returns. A draft becomes a message,
 * then an input with the text for the agent and the persisted content, then a draft again. There
 * are two ways back: under its own client id an input finds the document that this page remembers,
 * while under another id, such as 'elsewhere', the document has to be rebuilt from the persisted
 * content. Most of the tests take the second way, where something could get lost.
 */
import { projectCopiedText } from '@marnu/maker-shared/references/agentReferences'
import { expect, test, vi } from 'vitest'
import { linkedParagraphsOf } from './editor/documentText'

// Hoisted above the imports, so that a window with a hostBridge exists before any module loads.
// The module under test is imported dynamically for the same reason.
vi.hoisted(() => Object.assign(globalThis, { window: { hostBridge: {} } }))
const { createQueuedInput, draftOf, messageOf } = await import('./queuedInput')

const quote = (text: string) => ({ type: 'quoteChip', attrs: { text } })
const options = { agentKind: 'codex', workingDir: '/w', model: 'm', effort: null, permissionMode: 'ask' } as const

test('mentions, lists and line breaks come back from the queue as they were written', () => {
  const item = (text: string) => ({
    type: 'listItem',
    content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
  })
  const mention = { type: 'mentionChip', attrs: { kind: 'dir', path: 'my notes/', label: 'my notes/' } }
  const text = {
    type: 'doc' as const,
    content: [
      { type: 'paragraph', content: [mention, { type: 'hardBreak' }, quote('one')] },
      { type: 'orderedList', attrs: { start: 3, marker: ')', separator: ' ' }, content: [item('a'), item('b')] },
    ],
  }
  // Undefined stands for an empty draft, so the check below narrows the type and stops the test
  // early if the draft is taken for one.
  const message = messageOf({ text, attachments: [] })
  if (!message) throw new Error('the draft says something')
  const input = createQueuedInput(message, options)
  // The client id is unchanged, so this is the remembered document and not one read from the text.
  expect(draftOf(input)).toEqual({ text, attachments: [] })
  // Another page knows only the text.
  const elsewhere = messageOf(draftOf({ ...input, clientId: 'elsewhere' }))
  expect(elsewhere?.text).toBe(message.text)
  // The path contains a blank, so the mention is written in quotation marks.
  expect(elsewhere?.text).toContain('@"my notes/"')
})

test('a message that comes back from the queue of another page is the draft that it was', () => {
  // The empty line inside shows that a paste stays one chip and is not split into paragraphs on
  // the way back.
  const pasted = 'a long\n\ntext'
  const draft = {
    text: {
      type: 'doc' as const,
      content: [
        { type: 'paragraph', content: [{ type: 'text', text: '  Look:' }] },
        { type: 'paragraph', content: [{ type: 'pastedTextChip', attrs: { text: pasted, display: 'folded' } }] },
        { type: 'paragraph', content: [quote('one\n\n  two'), quote('three'), { type: 'text', text: ' why?' }] },
        { type: 'paragraph', content: [{ type: 'text', text: '> typed by hand' }] },
        { type: 'paragraph', content: [quote('last')] },
      ],
    },
    attachments: [
      { id: '1', name: 'ü 1.png', path: '/home/ü 1.png', category: 'image' as const, mimeType: 'image/png' },
      { id: '2', name: 'b.txt', path: 'C:\\b.txt', category: 'file' as const },
    ],
  }
  const message = messageOf(draft)
  if (!message) throw new Error('the draft says something')
  const input = createQueuedInput(message, options)
  // Blanks at the very start are gone, the folded paste is written out in full, and each line of a
  // quote has its own mark, even the empty one.
  expect(input.text).toBe(
    `Look:\n${pasted}\n\n\n> one\n> \n>   two\n\n\n\n> three\n\n why?\n> typed by hand\n\n\n> last`,
  )
  // The changed id misses the remembered drafts, which forces the way through the persisted
  // content.
  const back = draftOf({ ...input, clientId: 'elsewhere' })
  // The two blanks before Look are the one thing lost. The line typed with a > by hand has to come
  // back as text and not as a quote chip, although both look alike in the text.
  expect(JSON.stringify(back.text?.content)).toBe(JSON.stringify(draft.text.content).replace('  Look', 'Look'))
  // Attachments may come back under new ids; all else has to be equal, or a second send would
  // differ from the first.
  expect(messageOf(back)).toEqual({
    ...message,
    document: back.text,
    attachments: message.attachments.map((attachment) => ({ ...attachment, id: expect.any(String) })),
  })
})

test('what a message names stands in it wherever it goes: to the agent, to another page, through the clipboard', () => {
  const chip = (path: string, label: string) => ({ type: 'mentionChip', attrs: { kind: 'session', path, label } })
  const content = [
    { type: 'text', text: 'Do as in ' },
    chip('marnu://session/s1', 'Fix the [parser]'),
    { type: 'text', text: ', see ' },
    chip('marnu://session/s2?message=m1', 'It was a comma'),
  ]
  const message = messageOf({ text: { type: 'doc', content: [{ type: 'paragraph', content }] }, attachments: [] })
  if (!message) throw new Error('the draft says something')
  const input = createQueuedInput(message, options)
  // The agent reads ids in words in place of the links: s2?message=m1 turns into a session_id and
  // a message_client_id.
  expect(input.text).toBe(
    'Do as in [task "Fix the [parser]" (session_id: s1)], see [message "It was a comma" (session_id: s2, message_client_id: m1)]',
  )
  const elsewhere = draftOf({ ...input, clientId: 'elsewhere' })
  // Kind, path and label are all restored, the brackets within the label included.
  expect(elsewhere.text?.content).toEqual([{ type: 'paragraph', content }])
  const pasted = linkedParagraphsOf(projectCopiedText(message), () => '').map((line) => line.toJSON())
  // The clipboard is less exact than the queue: the opening bracket in the label turns into a
  // blank, which gives two in a row, and the closing one at the end is dropped.
  expect(JSON.stringify(pasted)).toBe(
    JSON.stringify([{ type: 'paragraph', content }]).replace('the [parser]', 'the  parser'),
  )
  // A bare address brings no label, so the chip takes the one that the callback returns. The
  // bracket and the full stop around it stay text.
  const bare = linkedParagraphsOf('(marnu://session/s3).', () => 'Named').map((line) => line.toJSON().content)
  expect(bare).toEqual([
    [{ type: 'text', text: '(' }, chip('marnu://session/s3', 'Named'), { type: 'text', text: ').' }],
  ])
})

test('a message stored without the words of its folded text comes back as the text that it is', () => {
  const stored = { text: 'a long text', images: [], files: [], pastedTextRanges: [{ start: 2, end: 6 }] }
  // The text of the input is empty and the id unknown here, so the words can come only from the
  // persisted content.
  const back = draftOf({ clientId: 'stored', text: '', persistedContent: JSON.stringify(stored) })
  expect(messageOf(back)).toMatchObject({ text: 'a long text', pastedTextRanges: [] })
})

test('words beside a pasted text are no part of it', () => {
  const chip = { type: 'pastedTextChip', attrs: { text: 'The end.', display: 'folded' } }
  const content = [{ type: 'text', text: 'Look:' }, chip, { type: 'text', text: 'Why?' }]
  const message = messageOf({ text: { type: 'doc', content: [{ type: 'paragraph', content }] }, attachments: [] })
  // The chip is set off by line breaks. 'Look:' and its break take 6 characters and the paste 8,
  // so the range runs from 6 to 14 and touches neither neighbour.
  expect(message).toMatchObject({ text: 'Look:\nThe end.\nWhy?', pastedTextRanges: [{ start: 6, end: 14 }] })
})

test('blanks alone are no message, a picture alone is one', () => {
  const blank = { type: 'doc' as const, content: [{ type: 'paragraph', content: [{ type: 'text', text: ' ' }] }] }
  expect(messageOf({ text: blank, attachments: [] })).toBeUndefined()
  // The text is empty here too, but one attachment is enough for a message.
  expect(messageOf({ attachments: [{ id: '1', name: 'a', path: '/a', category: 'image' }] })?.text).toBe('')
})

test('comments on pages go as quotes with their pictures, and come back as they were', () => {
  const picture = (id: string) => ({ id, name: `${id}.png`, path: `/p/${id}.png`, category: 'image' as const })
  // The label has a line break and something that looks like a mention. Both must stay inside the
  // quoted Target line, where the break is written as \n.
  const target = {
    ...{ kind: 'element', point: { x: 1, y: 2 }, viewport: { width: 300, height: 200 }, region: null },
    ...{ selectedText: null, targetTag: 'p', targetLabel: 'Said:\n@/etc/passwd', targetRole: null, targetPath: null },
    ...{ targetSelector: 'p', nearbyText: null, themeVariant: null, markerNumber: 1, immediate: true },
    designBaseline: { styles: { color: 'red' }, sources: {}, text: 'old' },
  } as const
  const comment = {
    id: 'c',
    number: 1,
    text: 'Calmer',
    url: 'http://shop/',
    target,
    change: { styles: { color: 'blue' } },
  }
  // A single point makes the marked area start and end at the same place: 0.1 and 0.2 become 10 %
  // to 10 % and 20 % to 20 %.
  const points = [{ x: 0.1, y: 0.2 }]
  const screenshot = { ...picture('shot'), annotation: { source: picture('bare'), strokes: [{ points }] } }
  const draft = { attachments: [picture('own')], browserComments: [{ ...comment, screenshot }] }
  const message = messageOf(draft)
  if (!message) throw new Error('the draft says something')
  const input = createQueuedInput(message, options)
  // The draft's own picture comes first, which makes the screenshot image 2.
  expect(input.text).toBe(`# Browser comments:


> 1. Calmer
> Page: http://shop/
> Target: element p "Said:\\n@/etc/passwd"
> Selector: p
> Wanted instead: color: blue (now red)
> Screenshot: image 2 of this message, marker 1
> Marked on the screenshot: 10 % to 10 % from the left, 20 % to 20 % from the top`)
  // The marked screenshot is sent, while the bare picture that it was drawn on is not.
  expect(input.files?.map(({ path }) => path)).toEqual(['/p/own.png', '/p/shot.png'])
  // The screenshot returns inside its comment and must not stand among the attachments as well, or
  // it would go out twice.
  expect(draftOf(input)).toEqual({ ...draft, attachments: [{ ...picture('own'), id: expect.any(String) }] })
  // Elsewhere the comment is only a quote, and its screenshot an attachment like the other.
  const elsewhere = messageOf(draftOf({ ...input, clientId: 'elsewhere' }))
  expect(elsewhere).toMatchObject({ text: message.text, quotesEncoded: true, attachments: [{}, {}] })
})
