import { isRemoteMediaAddress, REMOTE_MEDIA_ROOT } from '@marnu/maker-shared/mediaAddress'
import { isRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import type { RemoteMediaOrigin } from './types'

interface RemoteMedium {
  readonly origin: RemoteMediaOrigin
  /** Its address over there. */
  readonly origUrl: string
}

/** Null for everything but the address of a medium elsewhere. */
export function parseRemoteMediaUrl(url: string): RemoteMedium | null {
  if (!isRemoteMediaAddress(url)) return null
  const [token, original, ...others] = url.slice(REMOTE_MEDIA_ROOT.length).split('/')
  const [where, origUrl] = [decode(token), decode(original)]
  const origin = where && parseOrigin(where)
  return origin && origUrl && !others.length ? { origin, origUrl } : null
}

/** Undefined where it isn't the text that comes out when the bytes are written that way again. */
function decode(segment = ''): string | undefined {
  const bytes = Buffer.from(segment, 'base64url')
  const text = bytes.toString('utf8')
  return bytes.toString('base64url') === segment && Buffer.from(text).equals(bytes) ? text : undefined
}

function parseOrigin(token: string): RemoteMediaOrigin | null {
  if (!token.startsWith('{')) return { kind: 'device', deviceId: token }
  const value = parseJson(token)
  const { k, id, wd } = isRecord(value) ? value : {}
  const [name, workdir] = [textOf(id), textOf(wd)]
  if (k === 'dev' && name) return { kind: 'device', deviceId: name }
  return k === 'ssh' && name && workdir ? { kind: 'ssh', remoteHostId: name, workdir } : null
}
