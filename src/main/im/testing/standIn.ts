import type { IncomingMessage } from 'node:http'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'

/** A chat platform in a test, as one bot and its people see it. */
export interface StandIn {
  readonly credentials: Readonly<Record<string, string>>
  readonly services: Readonly<Record<string, Service>>
  readonly sockets: Readonly<Record<string, SocketService>>
  /** Everything that came in, to be searched for what must not stand there. */
  readonly requests: readonly string[]
  say(person: string, text: string): void
  press?(person: string, label: string): void
  /** What the chat shows, oldest first. */
  shown(): readonly string[]
  /** Ends the connection without a word. */
  cut(): void
  /** What was said meanwhile came all the same. */
  readonly wasGoneOn?: () => boolean
}

export async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
}
