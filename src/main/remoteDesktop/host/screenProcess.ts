import { setTimeout as sleep } from 'node:timers/promises'
import type { DesktopCode } from '@marnu/maker-shared/remoteDesktop/requests'
import type { Helper, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { helperEnvironment } from '../../foundation/helperEnvironment'
import { PortCalls } from '../../foundation/lastingThread'
import { throwDesktopError } from '../desktopError'
import type { ScreenCalls, ScreenOrder } from '../x11/types'

export interface ScreenProcess extends ScreenCalls {
  /** It lets go of the keys and gives the screen its size back first. Resolves when it has ended, or takes too long. */
  end(): Promise<void>
}

interface ScreenProcessOptions {
  readonly startHelper: Shell['startHelper']
  readonly display: string
  /** Where it notes what has to be undone. */
  readonly notesFile: string
  /** Nobody here has ended it. */
  readonly onLost: () => void
}

const END_LIMIT_MS = 3000
/** A display that says nothing for so long says nothing more. Another process finds out. */
const ANSWER_LIMIT_MS = 10_000
const CALLS = ['displays', 'look', 'act', 'piecesOf', 'modes', 'setMode'] as const satisfies (keyof ScreenCalls)[]
const CODE = /^DESKTOP_[A-Z_]+$/

/** The process that has the display. The host never waits for one, and what it has pressed outlives none of them. */
export function startScreenProcess({ startHelper, display, notesFile, onLost }: ScreenProcessOptions): ScreenProcess {
  const helper: Helper = startHelper('remoteScreen', {
    serviceName: 'marnu-screen',
    env: helperEnvironment('HOME', 'XAUTHORITY'),
    args: [display, notesFile],
  })
  let isEnding = false
  let isOver = false
  const calls = new PortCalls(
    {
      postMessage: (message) => helper.send(message),
      on: (event, listener) => helper.on(event, listener as (message: unknown) => void),
    },
    () => undefined,
  )
  let markEnded = () => {}
  const ended = new Promise<void>((resolve) => {
    markEnded = resolve
  })
  helper.on('exit', () => {
    isOver = true
    markEnded()
    calls.end(new Error('DESKTOP_UNAVAILABLE'))
    if (!isEnding) onLost()
  })
  const ask = async (...order: ScreenOrder): Promise<unknown> => {
    // Nobody would ever answer.
    if (isOver) return throwDesktopError('DESKTOP_UNAVAILABLE')
    const timer = setTimeout(() => helper.kill(), ANSWER_LIMIT_MS)
    try {
      return await calls.ask(order)
    } catch (error) {
      const text = errorText(error)
      return throwDesktopError(CODE.test(text) ? (text as DesktopCode) : 'DESKTOP_VIDEO_UNAVAILABLE')
    } finally {
      clearTimeout(timer)
    }
  }
  const asked = Object.fromEntries(
    CALLS.map((call) => [call, (...input: unknown[]) => ask(...([call, ...input] as unknown as ScreenOrder))]),
  ) as unknown as ScreenCalls
  return {
    ...asked,
    async end() {
      isEnding = true
      helper.kill()
      await Promise.race([ended, sleep(END_LIMIT_MS, undefined, { ref: false })])
    },
  }
}
