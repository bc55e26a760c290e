/*
 * Posts markdown to a WeCom group through a webhook address that is kept among the secrets. `set`
 * checks an address, tries it with a greeting and then keeps it; `tell` reads it back and checks
 * it again before sending. Both go through `send`, which throws unless WeCom reports success.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import type { Secrets } from '../accounts'
import { readBoundedText } from '../foundation/boundedText'
import { timeLimit } from '../foundation/timeLimit'
import { cutBytes } from './groups/window'
import { RefusedError } from './socket'
import type { ImHost } from './types'

const WEBHOOK_HOST = 'qyapi.weixin.qq.com'
const WEBHOOK_PATH = '/cgi-bin/webhook/send'
const MAX_RESPONSE_BYTES = 65_536
const MAX_MESSAGE_BYTES = 4096
const SEND_MS = 30_000
const ADDRESS_KEY = 'im_wecom-group_address'

export interface WecomGroupDeps {
  readonly secrets: Pick<Secrets, 'read' | 'write' | 'remove' | 'list'>
  readonly network: Pick<ImHost['network'], 'fetch'>
}

/** A group in WeCom that hears of scheduled runs, by the address of its own robot. The address is a secret. */
export function createWecomGroup({ secrets, network }: WecomGroupDeps) {
  async function send(address: URL, markdown: string): Promise<void> {
    // The limit counts bytes, and the ellipsis takes 3 of them in UTF-8, so 4096 leaves 4093 for
    // the text.
    const cut = cutBytes(markdown, MAX_MESSAGE_BYTES - Buffer.byteLength('…'))
    const content = cut === markdown ? markdown : `${cut}…`
    const response = await network.fetch(address.href, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ msgtype: 'markdown', markdown: { content } }),
      // Elsewhere nobody has to know the key.
      redirect: 'error',
      signal: timeLimit(SEND_MS),
    })
    const tooLong = () => new Error('WECOM_GROUP_RESPONSE_TOO_LARGE')
    const { errcode, errmsg } = recordOf(parseJsonRecord(await readBoundedText(response, MAX_RESPONSE_BYTES, tooLong)))
    // The body decides, not the HTTP status; that only stands in for a missing `errcode` in the
    // error.
    if (errcode !== 0) throw new RefusedError(`WeCom refuses: ${errcode ?? response.status} ${errmsg ?? ''}`)
  }
  return {
    isSet: () => secrets.list().includes(ADDRESS_KEY),
    async tell(markdown: string): Promise<void> {
      const address = secrets.read(ADDRESS_KEY)
      if (address === null) throw new Error('the address of the group is not there')
      await send(parseWebhookUrl(address), markdown)
    },
    /** A first message shows in the group whether the address is right. */
    async set(text: string, greeting: string): Promise<void> {
      const address = parseWebhookUrl(text)
      // If this throws, nothing has been written, and an address kept earlier stays.
      await send(address, greeting)
      if (!secrets.write(ADDRESS_KEY, address.href)) throw new Error('the address could not be kept')
    },
    forget: () => secrets.remove(ADDRESS_KEY),
  }
}

export function parseWebhookUrl(text: string): URL {
  const address = text.trim()
  const url = address.length <= 2048 && URL.canParse(address) ? new URL(address) : undefined
  // `host` includes a port other than the default one, so an address with such a port is refused
  // below.
  const { protocol, host, pathname, username, password, hash, searchParams } = url ?? {}
  // `?key=abc` gives the name `key`, the key `abc` and no others; `?key=a&key=b` leaves one pair
  // in `others` and is refused.
  const [[name, key = ''] = [], ...others] = searchParams ?? []
  const isRight =
    protocol === 'https:' && host === WEBHOOK_HOST && pathname === WEBHOOK_PATH && !username && !password && !hash
  if (!url || !isRight || others.length || name !== 'key' || !key || key.length > 256) {
    throwIpcError('INVALID_PARAMS', 'WECOM_GROUP_WEBHOOK_INVALID')
  }
  return url
}
