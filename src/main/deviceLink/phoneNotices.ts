import { createHash } from 'node:crypto'
import type { DeviceLinkClient, SessionNews } from './types'

const MAX_TITLE_CHARS = 100
const MAX_BODY_CHARS = 200

/** Tells the account's phones of sessions on this computer. The latest word of a session stands for all before it. */
export function tellPhones(client: Pick<DeviceLinkClient, 'getSelfDeviceId' | 'notify'>, news: readonly SessionNews[]) {
  const self = client.getSelfDeviceId()
  if (!self) return
  for (const { sessionId, title, body, kind } of news) {
    client.notify({
      category: `session-${kind}`,
      title: (title.trim() || sessionId.slice(0, 8)).slice(0, MAX_TITLE_CHARS),
      body: body.slice(0, MAX_BODY_CHARS),
      deepLink: `/cc-agent/${encodeURIComponent(sessionId)}?deviceId=${encodeURIComponent(self)}`,
      collapseId: createHash('sha256').update(`${self}:${sessionId}`).digest('hex').slice(0, 32),
    })
  }
}
