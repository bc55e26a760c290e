/*
 * Feeds made-up browser calls through usedPages and checks which pages remain and with what
 * address and title. The helpers build calls in the stored form, as JSON text in the message
 * content, since usedPages parses that itself.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import type { ToolCall } from './toolCalls'
import { usedPages } from './usedPages'

/**
 * Both have the form that the pattern for tab ids asks for; a short id like t1 below does not.
 */
const [A, B] = ['0a6f6f0e-1c6e-4c57-9d3f-0a2f5c1b7d10', '1a6f6f0e-1c6e-4c57-9d3f-0a2f5c1b7d10']
const message = (content: string) => ({ clientId: content, content }) as unknown as SessionMessage
/**
 * The JSON stands on the first line of the result, and below adds what follows it, which must not
 * disturb the parsing.
 */
const call = (tool: string, input: object, result?: object, below = ''): ToolCall => ({
  message: message(JSON.stringify({ toolName: `mcp__${tool}`, input })),
  result: result && message(`${JSON.stringify({ ok: true, ...result })}${below}`),
  images: [],
})

test('work leads to the pages that it has used, as they were last, and to none that it closed', () => {
  const opened = call('marnu_browser__browser_open', {}, { targetId: A, url: 'http://a.test/', title: 'A' })
  const read = call(
    'marnu_browser__browser_read',
    { tab: A },
    { targetId: A, url: 'http://a.test/2', title: '' },
    '\n- text',
  )
  const other = call('marnu_browser__browser_open', {}, { targetId: B, url: 'http://b.test/', title: 'B' })
  const page = { tabId: A, url: 'http://a.test/', title: 'A' }
  // The act result names neither tab nor address, so the tab comes from the input and the rest
  // from the earlier open.
  expect(usedPages([opened, call('marnu_browser__browser_act', { tab: A }, {})])).toEqual([page])
  expect(usedPages([opened, read])).toEqual([{ ...page, url: 'http://a.test/2', title: '' }])
  expect(usedPages([opened, other, call('marnu_browser__browser_close', { tab: B }, { tabId: B })])).toEqual([page])
  // None of these counts: the first has no result, the second no full tab id, the third another
  // server.
  expect(
    usedPages([
      call('marnu_browser__browser_open', {}),
      call('marnu_browser__browser_open', {}, { targetId: 't1', url: 'http://own.window/' }),
      call('elsewhere__browser_open', {}, { targetId: A, url: 'http://a.test/' }),
    ]),
  ).toEqual([])
})
