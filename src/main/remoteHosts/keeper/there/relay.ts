import net, { type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { listenOnLoopback } from '@marnu/host-files/loopback'

/** Whoever asks for more at once isn't the agent. */
const MAX_CONNECTIONS = 200

export interface Relay {
  readonly port: number
  /** Another app answers from now on. What the last one had not answered, the agent asks again. */
  follow(begin: () => Duplex): void
  close(): void
}

/** A port by which the agent reaches its models and tools on the app's computer. While that is away, it waits. */
export async function openRelay(): Promise<Relay> {
  const sockets = new Set<Socket>()
  const waiting = new Set<Socket>()
  let begin: (() => Duplex) | undefined
  const pass = (socket: Socket) => {
    const stream = begin?.()
    if (!stream) return void waiting.add(socket)
    stream.on('error', () => undefined)
    stream.on('close', () => stream.readableEnded || socket.destroy())
    socket.on('close', () => stream.destroy())
    socket.pipe(stream).pipe(socket)
  }
  const server = net.createServer({ allowHalfOpen: true }, (socket) => {
    if (sockets.size >= MAX_CONNECTIONS) return void socket.destroy()
    sockets.add(socket)
    socket.setNoDelay(true)
    socket.on('error', () => undefined)
    socket.on('close', () => {
      sockets.delete(socket)
      waiting.delete(socket)
    })
    pass(socket)
  })
  await listenOnLoopback(server, 0, '127.0.0.1')
  return {
    port: (server.address() as net.AddressInfo).port,
    follow(next) {
      begin = next
      for (const socket of sockets) if (!waiting.has(socket)) socket.destroy()
      const held = [...waiting]
      waiting.clear()
      for (const socket of held) pass(socket)
    },
    close() {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}
