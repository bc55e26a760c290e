import type { CDPSession } from 'playwright-core'
import { mayOpen } from '../guard'
import type { PageScripts } from './pageScripts'

const MOST_BYTES = 512 * 1024

interface IconPlace {
  readonly devtools: CDPSession
  readonly scripts: PageScripts
  /** Of the page that names the icon. */
  readonly pageUrl: string
}

/** The icon of a page as a small picture. The browser of the page gets it: the app's own windows ask no site. */
export async function readIcon({ devtools, scripts, pageUrl }: IconPlace, url: string): Promise<string> {
  const draw = async (file: Buffer, type: string) => {
    const drawn = await scripts.call('drawIcon', [file.toString('base64'), type], 'main')
    return typeof drawn === 'string' ? drawn : ''
  }
  if (/^data:/i.test(url) && url.length < 2 * MOST_BYTES) {
    const file = await (await fetch(url)).blob()
    return draw(Buffer.from(await file.arrayBuffer()), file.type)
  }
  if (!/^https?:/i.test(url)) return ''
  await mayOpen(url, { linkedFrom: pageUrl })
  const { frameTree } = await devtools.send('Page.getFrameTree')
  const { resource } = await devtools.send('Network.loadNetworkResource', {
    ...{ frameId: frameTree.frame.id, url },
    options: { disableCache: false, includeCredentials: false },
  })
  const { stream, httpStatusCode = 200, headers = {} } = resource
  if (!stream) return ''
  const file = await readStream(devtools, stream)
  if (!file || httpStatusCode >= 400) return ''
  const [, type = ''] = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type') ?? []
  return draw(file, String(type))
}

/** Nothing where it is too large for an icon. */
async function readStream(devtools: CDPSession, handle: string): Promise<Buffer | undefined> {
  const parts: Buffer[] = []
  try {
    for (let size = 0; size <= MOST_BYTES; ) {
      const { data, base64Encoded, eof } = await devtools.send('IO.read', { handle })
      const part = Buffer.from(data, base64Encoded ? 'base64' : 'utf8')
      size += part.length
      parts.push(part)
      if (eof) return size <= MOST_BYTES ? Buffer.concat(parts) : undefined
    }
    return undefined
  } finally {
    await devtools.send('IO.close', { handle }).catch(() => {}) // the page has closed
  }
}
