import type { DesktopInput } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { ShellOtherPrograms } from '../../../shell/types'
import type { HumanDesktopInput } from '../inputTurns'
import type { ScreenCalls } from '../x11/types'

interface RemoteHandsOptions {
  readonly screen: Pick<ScreenCalls, 'act' | 'piecesOf'>
  readonly otherPrograms: Pick<ShellOtherPrograms, 'frontWindow' | 'paste'>
  /** Agents use the same mouse and keyboard. */
  readonly person: HumanDesktopInput
}

export interface RemoteHands {
  act(displayId: string, events: readonly DesktopInput[]): Promise<void>
}

/** Types and points for somebody far away. Letters that no key makes are pasted. */
export function createRemoteHands({ screen, otherPrograms, person }: RemoteHandsOptions): RemoteHands {
  const inOrder = createWorkQueue()

  async function type(displayId: string, typed: string): Promise<void> {
    for (const { text, hasKeys } of await screen.piecesOf(typed)) {
      if (hasKeys) {
        await screen.act(displayId, [{ kind: 'text', text }])
        continue
      }
      const front = await otherPrograms.frontWindow()
      if (front !== null) await otherPrograms.paste(text, front)
    }
  }

  async function actInOrder(displayId: string, events: readonly DesktopInput[]): Promise<void> {
    let plain: DesktopInput[] = []
    const flush = async () => {
      // Without any it is a sign of life of somebody who holds a key.
      if (plain.length || !events.length) await screen.act(displayId, plain)
      plain = []
    }
    for (const event of events) {
      if (event.kind !== 'text') {
        plain.push(event)
        continue
      }
      await flush()
      await type(displayId, event.text)
    }
    await flush()
  }

  return {
    act: (displayId, events) =>
      inOrder(async () => {
        const { ready, complete } = person.begin(events)
        try {
          await ready
          await actInOrder(displayId, events)
        } finally {
          complete()
        }
      }),
  }
}
