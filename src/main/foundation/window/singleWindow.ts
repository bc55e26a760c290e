import type { AppWindow } from '../../../shell/types'

interface SingleWindowOptions<Args extends readonly unknown[]> {
  readonly build: (...args: Args) => Promise<AppWindow>
  /** Follows each window that was built. When it closes, there is none any more. */
  readonly watch: (window: AppWindow, ...args: Args) => void
}

/** A window that exists once: whoever wants it while it opens gets the same one. */
export function createSingleWindow<Args extends readonly unknown[]>({ build, watch }: SingleWindowOptions<Args>) {
  let current: AppWindow | undefined
  let opening: Promise<AppWindow> | undefined

  async function open(...args: Args): Promise<AppWindow> {
    const window = await build(...args)
    current = window
    window.on('closed', () => {
      current = undefined
    })
    watch(window, ...args)
    return window
  }

  const alive = () => (current?.isAlive() ? current : undefined)
  return {
    current: alive,
    async open(...args: Args): Promise<AppWindow> {
      const present = alive()
      if (present) return present
      opening ??= open(...args).finally(() => {
        opening = undefined
      })
      return opening
    },
  }
}
