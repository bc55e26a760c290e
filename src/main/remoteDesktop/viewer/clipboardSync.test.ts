import type { ClipboardContent } from '@marnu/maker-shared/remoteDesktop/clipboard'
import type { DesktopWish } from '@marnu/maker-shared/remoteDesktop/requests'
import { expect, test } from 'vitest'
import { createClipboardSync } from './clipboardSync'

function clipboard() {
  let content: ClipboardContent = {}
  let count = 0
  const version = async () => String(count)
  const write = async (next: ClipboardContent) => {
    content = next
    count++
    return version()
  }
  return { version, write, read: async () => content }
}

test('what is copied on one side is on the other, and the same content never travels back', async () => {
  const [here, there] = [clipboard(), clipboard()]
  const asked: string[] = []
  const ask = async (wish: DesktopWish) => {
    asked.push(wish.op)
    if (wish.op === 'setClipboard') return { version: await there.write(JSON.parse(wish.content)) }
    const version = await there.version()
    const isKnown = wish.op === 'clipboard' && wish.version === version
    return { version, content: isKnown ? null : JSON.stringify(await there.read()) }
  }
  const { sync } = createClipboardSync(here)
  await here.write({ text: 'from here' })
  for (const kind of ['paste', 'paste', 'copy'] as const) await sync(kind, ask)
  expect(await there.read()).toEqual({ text: 'from here' })
  expect(asked).toEqual(['setClipboard', 'clipboard'])
  await there.write({ text: 'from there', html: '<b>from there</b>' })
  for (const kind of ['copy', 'paste'] as const) await sync(kind, ask)
  expect(await here.read()).toEqual({ text: 'from there', html: '<b>from there</b>' })
  expect(asked.at(-1)).toBe('clipboard')
  await there.write({ url: 'javascript:alert(1)' })
  await expect(sync('copy', ask)).rejects.toThrow('CLIPBOARD_UNSUPPORTED')
})
