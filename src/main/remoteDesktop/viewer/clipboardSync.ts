import { recordOf, textOf } from '@marnu/maker-shared/records'
import { packClipboardContent, parseClipboardContent } from '@marnu/maker-shared/remoteDesktop/clipboard'
import type { DesktopWish } from '@marnu/maker-shared/remoteDesktop/requests'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { SharedClipboard } from '../../../shell/types'
import { throwDesktopError } from '../desktopError'

type Ask = (wish: DesktopWish) => Promise<unknown>

/** Keeps what was copied here and on the shown computer the same. What both have already doesn't travel. */
export function createClipboardSync(clipboard: SharedClipboard) {
  const inOrder = createWorkQueue()
  /** The versions, here and there, of the same content. */
  let known: { readonly here?: string; readonly there?: string } = {}

  async function bringThere(ask: Ask): Promise<void> {
    const here = await clipboard.version()
    if (here === known.here) return
    const content = packClipboardContent(await clipboard.read())
    if (content === null) return
    const there = textOf(recordOf(await ask({ op: 'setClipboard', content })).version)
    known = { here, ...(there && { there }) }
  }

  async function bringHere(ask: Ask): Promise<void> {
    const { there: before } = known
    const answer = recordOf(await ask({ op: 'clipboard', ...(before && { version: before }) }))
    const there = textOf(answer.version)
    if (answer.content === null || answer.content === undefined) return
    const content = parseClipboardContent(answer.content)
    if (typeof content === 'string') return throwDesktopError(content)
    known = { here: await clipboard.write(content), ...(there && { there }) }
  }

  return {
    sync: (kind: 'copy' | 'paste', ask: Ask): Promise<void> =>
      inOrder(() => (kind === 'paste' ? bringThere(ask) : bringHere(ask))),
    /** Another beginning: nothing is known of the other clipboard. */
    forget(): void {
      known = {}
    },
  }
}
