import { createTestDatabase } from '../../localDb/testing/testDatabase'
import type { ImConnector, ImEvents, ImHost } from '../types'
import { createWechatConnector, type WechatHost } from '../wechat'
import type { StandIn } from './standIn'
import { createWechatServer, WECHAT_HOSTS, WECHAT_LOGIN } from './wechatServer'

/** WeChat beside the other platforms. Ann has scanned the code. */
export function wechatStandIn(): StandIn {
  const server = createWechatServer()
  return {
    credentials: { ...WECHAT_LOGIN, userId: 'ann' },
    services: Object.fromEntries(WECHAT_HOSTS.map((host) => [host, server.service])),
    sockets: {},
    requests: [],
    say: (person, text) => void server.say(text, { from: person }),
    shown: () => server.shown.map(({ text }) => text),
    cut: server.cut,
  }
}

/** With a database of its own. */
export async function createTestWechat(
  host: ImHost,
  events: ImEvents,
  more: Partial<WechatHost> = {},
): Promise<ImConnector> {
  const { client, close } = await createTestDatabase()
  const own = {
    db: client,
    appVersion: '1.0.0',
    deleteFile: async () => {},
    decodeVoice: async (clip: Uint8Array) => clip,
  }
  // `more` comes last, so a test can replace even the database or the voice decoder.
  const connector = createWechatConnector({ ...host, ...own, ...more }, events)
  // Everything but `dispose` is inherited from the connector. The database closes only after the
  // connector has finished with it.
  return Object.assign(Object.create(connector), {
    async dispose() {
      await connector.dispose()
      close()
    },
  })
}
