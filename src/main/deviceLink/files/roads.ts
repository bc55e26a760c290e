import { setTimeout as sleep } from 'node:timers/promises'
import type { PartRoad } from '@marnu/maker-shared/deviceLink/transfers'
import { steadyNow } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { createPeerTransferCooldown } from './cooldown'
import type { DirectLines } from './directLines'
import { SMALL_FILE_BYTES, WORTH_A_LINE_BYTES } from './limits'

export interface RoadsOptions {
  readonly lines: Pick<DirectLines, 'connect' | 'isOpen' | 'close'>
  /** Offers a line to a device, and answers what that has answered. */
  readonly offer: (peer: string, line: string, sdp: string) => Promise<string>
  readonly lineWaitMs: number
  readonly log: Pick<Logger, 'info'>
}

/** By which way the parts of a file go to a device, or come from there. */
export function createRoads({ lines, offer, lineWaitMs, log }: RoadsOptions) {
  const cooldown = createPeerTransferCooldown(steadyNow)
  const open = new Map<string, string>()
  let isStoreLost = false

  async function connect(peer: string): Promise<string | undefined> {
    if (cooldown.remaining(peer) > 0) return undefined
    try {
      const line = await lines.connect(peer, (id, sdp) => offer(peer, id, sdp))
      open.set(peer, line)
      return line
    } catch (error) {
      log.info('no direct line to a device', { peer, error: errorText(error), restMs: cooldown.fail(peer) })
      return undefined
    }
  }
  /** All parts wait for the same line. */
  const connecting = new Map<string, ReturnType<typeof connect>>()
  function lineTo(peer: string): ReturnType<typeof connect> {
    const waiting = connecting.get(peer) ?? connect(peer).finally(() => connecting.delete(peer))
    connecting.set(peer, waiting)
    return waiting
  }

  return {
    async choose(peer: string, size: number): Promise<PartRoad> {
      if (size <= SMALL_FILE_BYTES) return { by: 'request' }
      const known = open.get(peer)
      if (known !== undefined && lines.isOpen(known)) return { by: 'line', line: known }
      // For a picture a line takes longer to open than the store to pass it on.
      const isWorthIt = size > WORTH_A_LINE_BYTES || isStoreLost
      const line = isWorthIt
        ? await Promise.race([lineTo(peer), sleep(lineWaitMs, undefined, { ref: false })])
        : undefined
      return line === undefined ? { by: 'store' } : { by: 'line', line }
    },
    noteSuccess(peer: string, road: PartRoad): void {
      if (road.by === 'line') cooldown.success(peer)
      if (road.by === 'store') isStoreLost = false
    },
    /** Another one is taken next. */
    noteFailure(peer: string, road: PartRoad): void {
      if (road.by === 'store') isStoreLost = true
      if (road.by !== 'line' || open.get(peer) !== road.line) return
      open.delete(peer)
      lines.close(peer, road.line, 'a part was lost')
      cooldown.fail(peer)
    },
  }
}
