import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { AppWindow, Shell, WindowEvents, WindowOptions } from '../../../shell/types'
import { createHostTexts } from '../hostTexts'
import { createRouter } from '../router'

type AnyListener = (...args: never[]) => void

/** A desktop for tests: windows that only remember, and a message box that waits for its answer. */
export function createFakeShell(platform: 'linux' | 'win32' | 'darwin' = 'linux') {
  const userData = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-window-'))
  // Both isAlive and the list of windows come from this set, so the two can't disagree.
  const alive = new Set<FakeWindow>()
  const opened: ((window: AppWindow) => void)[] = []
  const secondInstance: ((args: readonly string[], workingDir: string) => void)[] = []
  const beforeQuit: (() => void | Promise<void>)[] = []
  // Each holds the resolve function of its promise: the code that asked goes on when a test calls
  // answer with the index of a button.
  const boxes: { readonly message: string; readonly answer: (button: number) => void }[] = []
  let quits = 0

  class FakeWindow {
    readonly pageProcessId = 1
    readonly pushed: unknown[][] = []
    /**
     * Counts the calls of focus; isFocused says true regardless.
     */
    focused = 0
    /**
     * Can be changed by a test to move the page elsewhere; route() gives the current value.
     */
    place: string
    minimized: boolean
    readonly #listeners = new Map<string, AnyListener[]>()
    constructor(
      readonly id: number,
      readonly options: WindowOptions,
    ) {
      this.place = options.route
      this.minimized = options.minimized === true
    }
    get label() {
      return this.options.label
    }
    isAlive = () => alive.has(this)
    isFocused = () => true
    isMinimized = () => this.minimized
    isFullscreen = () => false
    bounds = () => ({ x: 5, y: 6, width: 1200, height: 800 })
    route = () => this.place
    focus = async () => {
      this.minimized = false
      this.focused++
    }
    minimize = async () => {
      this.minimized = true
    }
    setFullscreen = async () => {}
    reload = async () => {}
    /**
     * Closing by code reports false. A test calls end(true) to play a user who closes the window.
     */
    close = async () => this.end(false)
    push = (...values: unknown[]) => void this.pushed.push(values)
    on<K extends keyof WindowEvents>(event: K, listener: WindowEvents[K]) {
      // A new array each time, so a listener added during an emit isn't called in that same round.
      this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), listener])
      // Unsubscribing does nothing here, so a listener still hears events after its owner has let
      // go.
      return () => {}
    }
    emit(event: keyof WindowEvents, ...values: unknown[]) {
      for (const listener of this.#listeners.get(event) ?? []) (listener as (...args: unknown[]) => void)(...values)
    }
    end(byUser: boolean) {
      // The window leaves the set before its event: listeners that count the remaining windows
      // must not find it among them.
      alive.delete(this)
      this.emit('closed', byUser)
    }
  }

  let lastId = 0
  const shell = {
    facts: { platform, version: '1', packaged: false, locale: 'en-GB' },
    paths: { userData, resources: userData, temp: userData, home: userData },
    windows: {
      async open(options: WindowOptions) {
        const window = new FakeWindow(++lastId, options)
        alive.add(window)
        // Listeners hear of the window before the caller of open gets it.
        for (const listener of opened) listener(window)
        return window
      },
      all: () => [...alive],
      on: (_event: 'opened', listener: (window: AppWindow) => void) => {
        opened.push(listener)
        return () => {}
      },
    },
    lifecycle: {
      // Just counts. The listeners for quitting run when a test calls beforeQuit.
      quit: () => void quits++,
      isQuitting: () => quits > 0,
      onBeforeQuit: (listener: () => void | Promise<void>) => {
        beforeQuit.push(listener)
        return () => {}
      },
      onSecondInstance: (listener: (args: readonly string[], workingDir: string) => void) => {
        secondInstance.push(listener)
        return () => {}
      },
    },
    dialogs: {
      // Stays pending until a test answers; title, buttons and parent are not recorded.
      showMessageBox: ({ message }: { message: string }) =>
        new Promise<number>((answer) => boxes.push({ message, answer })),
    },
    tray: { create: async () => null },
    appearance: { isDark: () => null, onDarkChange: () => () => {} },
    bridge: { onCall: () => () => {} },
  } as unknown as Shell

  return {
    shell,
    router: createRouter(shell),
    texts: createHostTexts(),
    windows: () => [...alive],
    boxes,
    quits: () => quits,
    startAgain: () => {
      for (const listener of secondInstance) listener([], userData)
    },
    // Starts them all together and fails if one of them does.
    beforeQuit: () => Promise.all(beforeQuit.map((listener) => listener())),
    dispose: () => fs.rmSync(userData, { recursive: true, force: true }),
  }
}
