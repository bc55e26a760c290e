/*
 * Plays through page loads, broken-off pages and closed windows to check which pictures are
 * blamed. Each load imports the module afresh, because it reads the storages once on import. The
 * stubbed localStorage lasts for the whole test, while a new sessionStorage stands for a new
 * window.
 */
import { expect, test, vi } from 'vitest'

function storage() {
  const items = new Map<string, string>()
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  }
}

const openWindow = () => vi.stubGlobal('sessionStorage', storage())

/** A page begins; `leave` is its orderly end. */
async function loadPage() {
  const page = new EventTarget()
  // Has to stand before the import, during which the module adds its pagehide listener to window.
  vi.stubGlobal('window', page)
  vi.resetModules()
  return { ...(await import('./unfinishedPictures')), leave: () => page.dispatchEvent(new Event('pagehide')) }
}

test('only a picture that ended the page is blamed, until the user asks for it', async () => {
  vi.stubGlobal('localStorage', storage())
  openWindow()
  const first = await loadPage()
  first.beginDrawing('drawn.svg')()
  first.beginDrawing('left.svg')
  first.leave()
  const second = await loadPage()
  second.beginDrawing('closed.svg')
  // The window is closed, and its last words get lost.
  openWindow()
  const third = await loadPage()
  // Neither an answer nor pagehide follows, so the next load in this window still finds the name
  // underway.
  third.beginDrawing('heavy.svg')
  const fourth = await loadPage()
  const blamed = ({ isBlamed }: typeof fourth) =>
    ['drawn.svg', 'left.svg', 'closed.svg', 'heavy.svg'].filter((src) => isBlamed(src))
  expect(blamed(fourth)).toEqual(['heavy.svg'])
  openWindow()
  const fifth = await loadPage()
  expect(blamed(fifth)).toEqual(['heavy.svg'])
  fifth.forgive('heavy.svg')
  expect(blamed(await loadPage())).toEqual([])
})
