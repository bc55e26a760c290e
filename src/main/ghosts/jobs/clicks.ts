import { randomUUID } from 'node:crypto'
import { steadyNow } from '../../foundation/clock'
import { PluginTaskError } from '../tasks/taskError'
import type { InstalledGhosts } from '../types'
import { CLICK_LIMIT_MS, MAX_CLICKS } from './limits'

interface Click {
  readonly ghostKey: string
  readonly sessionId: string
  readonly expiresAt: number
}

export type GhostClicks = ReturnType<typeof createGhostClicks>

/** What the user clicks in a plug-in lets it say one thing in the session where that was. */
export function createGhostClicks(installed: Pick<InstalledGhosts, 'find'>, now: () => number = steadyNow) {
  /** By token, the oldest first. */
  const clicks = new Map<string, Click>()
  const expired = (message: string) => new PluginTaskError('TOKEN_EXPIRED', message)

  return {
    /** Null for a plug-in that has no use for it. */
    issueUserActionToken(ghostKey: string, sessionId: string): string | null {
      const ghost = installed.find(ghostKey)
      if (!sessionId || !ghost?.enabled || !ghost.manifest.agent) return null
      for (const [token, { expiresAt }] of clicks) if (expiresAt <= now()) clicks.delete(token)
      for (const token of clicks.keys()) {
        if (clicks.size < MAX_CLICKS) break
        clicks.delete(token)
      }
      const token = randomUUID()
      clicks.set(token, { ghostKey, sessionId, expiresAt: now() + CLICK_LIMIT_MS })
      return token
    },
    /** The session of the click. One that belongs to another plug-in stays good for that. */
    use(token: string, ghostKey: string): string {
      const click = clicks.get(token)
      if (!click) throw expired('通行票不存在、已用过或已过期')
      if (click.ghostKey !== ghostKey) throw new PluginTaskError('PERMISSION_DENIED', '通行票不属于这个插件')
      clicks.delete(token)
      if (click.expiresAt <= now()) throw expired('通行票已过期，请重新点击')
      return click.sessionId
    },
  }
}
