import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { GhostSlot, GhostSlots, InstalledGhost } from '../types'

export interface AnsweringSlots extends GhostSlots {
  /** Never fails: what can't be answered is refused. */
  answer(ghost: InstalledGhost, message: unknown, signal: AbortSignal): Promise<unknown>
}

export const refusal = (errorCode: string, message: string) => ({ ok: false, errorCode, message })

/** Leads each message of a plug-in's logic to whoever answers messages of its type. */
export function createGhostSlots(log: Logger): AnsweringSlots {
  const slots = new Map<string, GhostSlot>()
  return {
    add(type, slot) {
      if (slots.has(type)) throw new Error(`two slots for "${type}"`)
      slots.set(type, slot)
    },
    async answer(ghost, message, signal) {
      const type = isRecord(message) && typeof message.type === 'string' ? message.type : ''
      const slot = slots.get(type)
      if (!slot || !isRecord(message)) {
        return refusal('INVALID_REQUEST', `The app knows no message of type "${type.slice(0, 100)}".`)
      }
      try {
        return await slot({ ghost, message, signal })
      } catch (error) {
        // Its text can name files or addresses that are none of the plug-in's business.
        log.error('a message of a plug-in was not answered', { ghost: ghost.key, type, error: errorText(error) })
        return refusal('INTERNAL', `The app failed to answer "${type}".`)
      }
    },
  }
}
