import { randomBytes } from 'node:crypto'
import http from 'node:http'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { WebSocketServer } from 'ws'
import type { DevToolsMessage, DevToolsPipe, PipeMember } from './devtoolsPipe'

export interface Relay {
  /** Holds the password: whoever has it steers the browser, with all its logins. */
  readonly address: string
  close(): void
}

/**
 * The way for programs that want a web socket instead of the pipe. The password is the socket's path. Pages can't come in:
 * browsers send an `Origin` with every socket.
 */
export async function openRelay(pipe: DevToolsPipe): Promise<Relay> {
  const path = `/${randomBytes(32).toString('base64url')}`
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 256 * 1024 * 1024 })
  const server = http.createServer((_, response) => void response.writeHead(404).end())
  server.on('upgrade', (request, socket, head) => {
    if (request.headers.origin !== undefined || !isSameSecret(request.url ?? '', path)) return void socket.destroy()
    sockets.handleUpgrade(request, socket, head, (accepted) => {
      const early: DevToolsMessage[] = []
      let member: PipeMember | undefined
      accepted.on('message', (data) => {
        const message = parseJsonRecord(String(data)) as DevToolsMessage | undefined
        if (!message) return
        if (member) member.send(message)
        else early.push(message)
      })
      pipe
        .join((message) => accepted.send(JSON.stringify(message)))
        .then(
          (joined) => {
            if (accepted.readyState !== accepted.OPEN) return joined.leave()
            member = joined
            accepted.on('close', joined.leave)
            for (const message of early) joined.send(message)
          },
          () => accepted.close(),
        )
    })
  })
  const port = await listenOnLoopback(server)
  return {
    address: `ws://127.0.0.1:${port}${path}`,
    close() {
      for (const socket of sockets.clients) socket.terminate()
      server.close()
    },
  }
}
