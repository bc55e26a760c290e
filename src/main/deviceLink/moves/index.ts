/*
 * Serves the channels by which sessions move between linked computers. Calls about sessions that
 * leave go to `departures`, and their ids and flags are checked here first. Calls under `arrival`
 * must come from a linked device and go to `arrivals`. Both halves get the same options and log,
 * but each has a folder of its own.
 */
import path from 'node:path'
import { sessionMoveChannels } from '@marnu/maker-shared/channels'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import { type Caller, type Router, requireLinkedDevice } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { createArrivals } from './arrivals'
import { createDepartures, type DeparturesOptions } from './departures'

export interface SessionMovesOptions extends Omit<DeparturesOptions, 'log'> {
  readonly router: Pick<Router, 'serve'>
  readonly log?: Logger
}

const MAX_ID_CHARS = 200

/** Sessions go on on another computer of the account, and those of other ones on this one. */
export function createSessionMoves(options: SessionMovesOptions) {
  const { router, folder, log = createLogger('session-moves') } = options
  // `folder` has to come after the spread: there it replaces the one in `options`, so that the two
  // halves don't write into the same place.
  const departures = createDepartures({ ...options, log, folder: path.join(folder, 'leaving') })
  const arrivals = createArrivals({ ...options, log, folder: path.join(folder, 'coming') })
  const idOf = (value: unknown, name: string) => requireString(value, name, { maxLength: MAX_ID_CHARS })
  const stop = router.serve(sessionMoveChannels, {
    sessionMoves: {
      list: departures.list,
      look: (_, sessionId, deviceId) => departures.look(idOf(sessionId, 'sessionId'), idOf(deviceId, 'deviceId')),
      start(_, value) {
        const { sessionId, deviceId, withPrivateFiles } = requireObject(value, 'order')
        return departures.start({
          sessionId: idOf(sessionId, 'sessionId'),
          deviceId: idOf(deviceId, 'deviceId'),
          withPrivateFiles: requireBoolean(withPrivateFiles, 'withPrivateFiles'),
        })
      },
      cancel: (_, sessionId) => departures.cancel(idOf(sessionId, 'sessionId')),
      arrival: {
        // The device id isn't passed on here. It is asked for so that a caller who is no linked
        // device gets no answer.
        look: (caller, value) => deviceOf(caller) && arrivals.look(value),
        put: (caller, value) => arrivals.put(value, deviceOf(caller)),
        take: (caller, value) => arrivals.take(value, deviceOf(caller)),
        settle: (caller, moveId, isHere) => arrivals.settle(moveId, requireBoolean(isHere, 'isHere'), deviceOf(caller)),
      },
    },
  })
  return {
    /** The user has brought a session back that had gone, or deleted it. */
    forget: departures.forget,
    async dispose(): Promise<void> {
      // New calls are shut out first, so that none reaches a half that is already being disposed
      // of.
      stop()
      await Promise.all([departures.dispose(), arrivals.dispose()])
    },
  }
}

const deviceOf = (caller: Caller): string => requireLinkedDevice(caller).deviceId
