/*
 * Decides by number and by JSON length whether one more input may wait.
 */
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { MAX_QUEUE_SIZE, MAX_WAITING_INPUTS, SHARE_OF_GUESTS } from '../limits'

/** Whether an input of this size may wait beside these. */
export function hasRoom(waiting: readonly QueuedAgentInput[], size: number, isOfGuest: boolean): boolean {
  const fits = (inputs: readonly QueuedAgentInput[], share: number) =>
    inputs.length < MAX_WAITING_INPUTS * share && JSON.stringify(inputs).length + size <= MAX_QUEUE_SIZE * share
  const ofGuests = () => waiting.filter(({ sharedTaskAuthor }) => sharedTaskAuthor)
  // A guest's input must fit twice: among all that wait, and among those of guests within their
  // share.
  return fits(waiting, 1) && (!isOfGuest || fits(ofGuests(), SHARE_OF_GUESTS))
}
