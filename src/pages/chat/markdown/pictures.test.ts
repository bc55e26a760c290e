/*
 * Checks which source a picture's address in Markdown leads to, and which pictures of a text are
 * found. The globals are stubbed before a dynamic import, since a static one would load the module
 * ahead of them.
 */
import { expect, test, vi } from 'vitest'

vi.stubGlobal('window', { hostBridge: {} })
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
const { markdownPictures, pictureAt, resolveMarkdownImageSrc } = await import('./pictures')

const served = (path: string) => `/media/file?path=${encodeURIComponent(path)}`
const hash = 'a'.repeat(64)

test.each([
  ['out/my%20chart.png', served('/work/out/my chart.png')],
  ['../a.png', served('/a.png')],
  ['/tmp/a.png', served('/tmp/a.png')],
  ['file:///tmp/%C3%BC.png', served('/tmp/ü.png')],
  ['file:///C:/a.png', served('C:/a.png')],
  [`marnu-media://blobs/${hash}.png`, `/media/blobs/${hash}.png`],
  ['https://a.b/c.png', 'https://a.b/c.png'],
  ['data:image/png;base64,AA', 'data:image/png;base64,AA'],
  ['data:text/html,x', undefined],
  ['javascript:alert(1)', undefined],
])('the picture %s is shown from %s', (source, expected) => {
  const address = resolveMarkdownImageSrc(source, '/work')
  expect(address && pictureAt(address)?.src).toBe(expected)
})

test('pictures are found where the text shows them', () => {
  const text = 'One ![a](a.png), two ![b][far].\n\n```md\n![no](no.png)\n```\n\n[far]: https://a.b/b.png'
  // The remote picture has no path, and the one inside the code fence isn't listed.
  expect(markdownPictures(text, '/work').map(({ name, path }) => [name, path])).toEqual([
    ['a', '/work/a.png'],
    ['b', undefined],
  ])
  // With no folder to resolve a.png against, one picture is expected instead of two.
  expect(markdownPictures(text, null)).toHaveLength(1)
})
