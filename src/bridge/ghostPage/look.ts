import type { GhostPageLook } from '@marnu/maker-shared/ghosts/pageMessages'

/** Keeps the colours and the theme of the window at the root of the page. */
export function followLook(): void {
  addEventListener('message', ({ source, data }: MessageEvent<Partial<GhostPageLook> | undefined>) => {
    if (source !== parent || data?.type !== 'marnu-look') return
    const root = document.documentElement
    root.dataset.marnuTheme = data.theme
    for (const [name, value] of Object.entries(data.variables ?? {})) root.style.setProperty(name, value)
  })
}
