import { randomBytes } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { CDPSession, Page } from 'playwright-core'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Tab } from './tab'

const QUALITY = 80
/** A page that shows more than this many pictures behind doesn't get further ones until it has caught up. */
const MAX_BEHIND_BYTES = 4 * 1024 * 1024

/**
 * Shows tabs to the app's own pages, picture by picture, and hands on what the user does there. The socket is reached
 * through the app's page server alone, which knows the path.
 */
export function createViewServer(tabOf: (tabId: string) => Tab) {
  const path = `/${randomBytes(24).toString('base64url')}`
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 1024 * 1024 })
  let listening: Promise<number> | undefined

  function listen(): Promise<number> {
    const server = http.createServer((_, response) => void response.writeHead(404).end())
    server.on('upgrade', (request, socket, head) => {
      const url = new URL(request.url ?? '', 'http://view')
      const tabId = url.searchParams.get('tab') ?? ''
      if (url.pathname !== path) return void socket.destroy()
      sockets.handleUpgrade(request, socket, head, (accepted) => {
        show(accepted, tabId).catch(() => accepted.close(4404)) // there is no such tab any more
      })
    })
    return new Promise((resolve) => {
      server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
    })
  }

  async function show(socket: WebSocket, tabId: string): Promise<void> {
    const tab = tabOf(tabId)
    const { page, secrets, dialogs } = tab
    const devtools = await page.context().newCDPSession(page)
    devtools.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (socket.bufferedAmount < MAX_BEHIND_BYTES) socket.send(Buffer.from(data, 'base64'))
      devtools.send('Page.screencastFrameAck', { sessionId }).catch(() => {}) // the page is closing
    })
    const leave = () => socket.close()
    page.once('close', leave)
    // Nothing else of the page moves until somebody has answered.
    const tellDialogs = () => socket.send(JSON.stringify({ dialogs: dialogs.open() }))
    const stopTelling = dialogs.onChange(tellDialogs)
    tellDialogs()
    socket.on('close', () => {
      stopTelling()
      page.off('close', leave)
      devtools.detach().catch(() => {}) // as above
    })
    /** In this order, though before a key the page is looked at. */
    let last = Promise.resolve()
    socket.on('message', (data, isBinary) => {
      const event = isBinary ? undefined : parseJsonRecord(String(data))
      if (!event) return
      if (event.type === 'dialog') return void answer(tab, event).then(tellDialogs, () => {}) // somebody was quicker
      const isKey = isTyping(event)
      last = last
        .then(() => !isKey || secrets.beforeTyping())
        .then((mayPass) => {
          if (!mayPass) return socket.send(JSON.stringify({ dialogs: [SCRIPTED] }))
          const taken = take(page, devtools, event)
          taken.then(() => (isKey ? secrets.afterTyping() : undefined)).catch(() => {}) // the page has moved on meanwhile
        })
    })
    await devtools.send('Page.startScreencast', { format: 'jpeg', quality: QUALITY })
  }

  return {
    async address(): Promise<{ readonly port: number; readonly path: string }> {
      listening ??= listen()
      return { port: await listening, path }
    },
  }
}

/** Asked before a password is typed on a page on which a script of an agent has run. */
const SCRIPTED = { id: 'scripted', type: 'scripted', message: '' }

async function answer({ page, secrets, dialogs }: Tab, event: Readonly<Record<string, unknown>>): Promise<void> {
  const { dialogId, accept, promptText } = event
  if (typeof dialogId !== 'string') return
  if (dialogId === SCRIPTED.id) {
    if (accept === true) await page.reload({ waitUntil: 'commit' })
    else secrets.trustScripts()
    return
  }
  const said = { accept: accept === true, ...(typeof promptText === 'string' && { promptText }) }
  await dialogs.answer(said, { dialogId, by: 'user' })
}

const isTyping = ({ type, event }: Readonly<Record<string, unknown>>): boolean =>
  type === 'text' || (type === 'key' && isRecord(event) && event.type !== 'keyUp')

/** People's input, as the browser's own events: nobody else hears it. */
async function take(page: Page, devtools: CDPSession, event: Readonly<Record<string, unknown>>): Promise<void> {
  const { type, width, height } = event
  if (type === 'size' && isSize(width) && isSize(height)) return page.setViewportSize({ width, height })
  if (type === 'text' && typeof event.text === 'string') {
    await devtools.send('Input.insertText', { text: event.text })
  } else if (type === 'mouse' && isRecord(event.event)) {
    await devtools.send('Input.dispatchMouseEvent', event.event as never)
  } else if (type === 'key' && isRecord(event.event)) {
    await devtools.send('Input.dispatchKeyEvent', event.event as never)
  }
}

const isSize = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0 && Number(value) < 8000
