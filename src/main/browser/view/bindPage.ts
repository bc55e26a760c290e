import { isSamePage } from '@marnu/maker-shared/captcha'
import type { CDPSession } from 'playwright-core'

/** Holds a page to its one address: what else it would lead to, by a link or by its server, is not even asked for. */
export async function bindPage(devtools: CDPSession, address: string): Promise<void> {
  const { frame } = (await devtools.send('Page.getFrameTree')).frameTree
  devtools.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
    const mayGo = frameId !== frame.id || isSamePage(request.url, address)
    const answer = mayGo
      ? devtools.send('Fetch.continueRequest', { requestId })
      : devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    answer.catch(() => {}) // the page has closed
  })
  await devtools.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] })
}
