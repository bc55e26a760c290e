import type { MoveContents, MoveOrder, SessionMove } from '../deviceLink/moves'
import { forDevices, push, request } from './define'

/** Sessions that go on on another computer of the account, with all that belongs to them. */
export const sessionMoveChannels = {
  sessionMoves: {
    list: request<() => readonly SessionMove[]>('session-moves:list', forDevices),
    look: request<(sessionId: string, deviceId: string) => MoveContents>('session-moves:look', forDevices),
    /** Answers once it has begun; `onChanged` tells the rest. */
    start: request<(order: MoveOrder) => void>('session-moves:start', forDevices),
    /** Until the other computer has all of it. */
    cancel: request<(sessionId: string) => void>('session-moves:cancel', forDevices),
    onChanged: push<readonly SessionMove[]>('session-moves:changed', { topics: ['sessions'] }),
    /** What the computer asks from which a session comes. */
    arrival: {
      /** What this computer has of a folder that would come. */
      look: request<(folder: unknown) => unknown>('session-moves:arrival:look', forDevices),
      /** A piece of a file. Answers how much of the file is there now: the next piece begins at that place. */
      put: request<(piece: unknown) => { readonly size: number }>('session-moves:arrival:put', forDevices),
      /** All files are there: the session is made of them, and rests. */
      take: request<(arrival: unknown) => { readonly sessionId: string }>('session-moves:arrival:take', forDevices),
      /** Where it goes on: here, or where it was. */
      settle: request<(moveId: string, isHere: boolean) => void>('session-moves:arrival:settle', forDevices),
    },
  },
}
