import type { SessionMove } from '@marnu/maker-shared/deviceLink/moves'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useCallback } from 'react'
import { bridgeOf, bridgeOfDevice, isOffered, linkedDevices, sessionPlaces } from '../../host'
import type { LinkedComputer, LinkedDevicesState } from '../../stores/devices/LinkedDevices'
import { translate } from '../../texts'
import { Store } from '../../ui/Store'
import { useHostAnswer } from '../useHostAnswer'

export interface MoveQuestion {
  readonly sessionId: string
  readonly title: string
}

/** The session about whose move the user thinks. */
class MoveQuestions extends Store<MoveQuestion | null> {
  readonly ask = ({ id, title }: Pick<SessionRow, 'id' | 'title'>): void =>
    this.replace({ sessionId: id, title: title || translate('sessionList.untitled') })
  readonly close = (): void => this.replace(null)
}

export const moveQuestion = new MoveQuestions(null)

/** The computers on which a session could go on. This one only if it lets the other one in. */
export function computersFor(
  sessionId: string,
  { link, computers }: LinkedDevicesState,
): readonly Pick<LinkedComputer, 'deviceId' | 'name'>[] {
  const home = sessionPlaces.deviceOf(sessionId)
  const others = computers.filter(({ deviceId, isOnline }) => isOnline && deviceId !== home)
  const self = home && link?.remoteControlEnabled && link.selfDeviceId
  return self ? [{ deviceId: self, name: translate('devices.thisComputer') }, ...others] : others
}

/** One that can't be reached is asked nothing. */
export const canMove = (sessionId: string): boolean => {
  const home = sessionPlaces.deviceOf(sessionId)
  const isThere = !home || linkedDevices.isOnline(home)
  const canAsk = isThere && isOffered(sessionId, ({ sessionMoves }) => sessionMoves.start)
  return canAsk && computersFor(sessionId, linkedDevices.getSnapshot()).length > 0
}

interface KnownMove {
  /** Null for a session that goes nowhere. */
  readonly move: SessionMove | null | undefined
  /** Why that is not known. */
  readonly failure: string | undefined
}

export function useSessionMove(sessionId: string): KnownMove {
  const { answer, failure } = useHostAnswer(
    useCallback(() => bridgeOf(sessionId).sessionMoves.list(), [sessionId]),
    useCallback((listener: () => void) => bridgeOf(sessionId).sessionMoves.onChanged(listener), [sessionId]),
  )
  return { move: answer && (answer.find((move) => move.sessionId === sessionId) ?? null), failure }
}

/** Answers the session as it goes on on the other computer. */
export async function findMoved({ deviceId, targetSessionId }: SessionMove): Promise<string> {
  if (targetSessionId && deviceId === linkedDevices.getSnapshot().link?.selfDeviceId) return targetSessionId
  const row = targetSessionId && (await bridgeOfDevice(deviceId).localDb.sessions.get(targetSessionId))
  if (!row || !sessionPlaces.claim(deviceId, row.id)) throw new Error('MIGRATION_TARGET_NOT_READY')
  return row.id
}
