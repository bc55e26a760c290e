import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { recordOf } from '@marnu/maker-shared/records'
import type { FeishuApi } from './api'
import type { FeishuMessage } from './content'
import { readPage } from './history'

const LOOK_MS = 60_000
const MAX_OWN = 2000
/** An answer of ours may be listed before we know its id. */
const ON_ITS_WAY_MS = 60_000

/**
 * The platform gives each message to one of all the computers that are connected for an app. Nothing tells them of each
 * other but the answers in the chat.
 */
export function createOtherComputers(onChange: () => void) {
  const own = new BoundedMap<string, true>(MAX_OWN)
  let lookedAt = 0
  /** By the platform's clock. */
  let since: number | undefined
  let areThere = false
  return {
    areThere: () => areThere,
    noteOwn: (messageId: string) => void own.set(messageId, true),
    forget(): void {
      since = undefined
      areThere = false
    },
    /** Whether somebody else has answered in this chat. Never rejects. */
    async look(api: FeishuApi, appId: string, { chat_id, create_time }: FeishuMessage): Promise<void> {
      const now = Number(create_time) || Date.now()
      since ??= now
      if (areThere || now - lookedAt < LOOK_MS) return
      lookedAt = now
      const start_time = String(Math.ceil(since / 1000))
      const { items } = await readPage(api, 'chat', chat_id, { start_time }).catch(() => ({ items: [] })) // it may not be allowed
      areThere = items.some(({ message_id, sender, create_time: at }) => {
        const { id, sender_type } = recordOf(sender)
        const isOfApp = sender_type === 'app' && id === appId
        return isOfApp && Number(at) < now - ON_ITS_WAY_MS && !own.has(String(message_id))
      })
      if (areThere) onChange()
    },
  }
}
