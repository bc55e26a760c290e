/*
 * Checks where the pictures of a text are loaded from and which ones are left out. The cases
 * follow an address from its source in the text to the one that the page uses, for files here,
 * stored blobs, the web and sessions on another device, and then test which web addresses count as
 * inside.
 */
import { expect, test, vi } from 'vitest'

vi.stubGlobal('window', { hostBridge: {} })
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
const { sessionPlaces } = await import('../host')
const { leadsInside, markdownPictures, pictureAt, resolveMarkdownImageSrc } = await import('./markdownPictures')

/**
 * Encoding escapes the slashes too, so the whole path is one value of the query.
 */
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
  expect(markdownPictures(text, '/work').map(({ name, path }) => [name, path])).toEqual([
    ['a', '/work/a.png'],
    ['b', undefined],
  ])
  // Without a working directory "a.png" leads nowhere, so only the picture from the web is left.
  expect(markdownPictures(text, null)).toHaveLength(1)
})

test('pictures of a session elsewhere come from there, and no path leads to them here', () => {
  const places = vi.spyOn(sessionPlaces, 'deviceOf')
  places.mockImplementation((sessionId) => (sessionId === 'far' ? 'pc-1' : undefined))
  const [far] = markdownPictures('![](a.svg)', '/work', 'far')
  expect(far?.src).toMatch(/^\/media\/remote\?url=marnu-remote-media.*\.svg$/)
  expect([far?.name, far?.path]).toEqual(['a.svg', undefined])
  expect(markdownPictures('![](a.svg)', '/work', 'near')).toMatchObject([{ path: '/work/a.svg' }])
  // The spy sits on a shared object and would otherwise answer in later tests too.
  places.mockRestore()
})

test('nothing of this computer or its network is asked for because a text names it', () => {
  const inside = [
    ...[
      'http://localhost:3000/a.png',
      'http://127.0.0.1/a',
      'http://0x7f.1/a',
      'http://2130706433/a',
      'http://[::1]/a',
    ],
    ...['http://[::ffff:10.0.0.1]/a', 'http://10.1.2.3/a', 'http://172.20.0.1/a', 'http://192.168.1.1/a'],
    ...['http://169.254.169.254/a', 'http://printer/a', 'http://nas.local./a', 'http://app.marnu.localhost/a'],
  ]
  const outside = [
    'https://a.b/c.png',
    'http://172.32.0.1/a',
    'http://8.8.8.8/a',
    'http://10.example.com/a',
    'data:image/png,a',
  ]
  expect([...inside, ...outside].filter(leadsInside)).toEqual(inside)
})
