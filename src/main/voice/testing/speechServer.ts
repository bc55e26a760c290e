import http, { type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { createToneEar } from './tones'

/** One connection, as the service has seen it. */
export interface SpeechRun {
  readonly url: string
  readonly key: string
  soundMs: number
  readonly words: string[]
}

export interface SpeechServer {
  readonly port: number
  /** What a server of the user's own is reached by. */
  readonly address: string
  readonly runs: readonly SpeechRun[]
  /** The lines that follow are cut after so many words, one after the other. */
  cutAfter(...words: readonly number[]): void
  /** The next line ends with this error of the service as soon as it stands. */
  failNext(code: string): void
  /** New lines get this status; undefined admits them again. */
  refuse(status: number | undefined): void
  /** The service's own error, on every line that stands. */
  fail(code: string): void
  close(): Promise<void>
}

/** What a service says, in its own way. */
interface Tongue {
  readonly rate: number
  greet(): void
  grow(part: number, words: readonly string[]): void
  end(part: number, words: readonly string[]): void
  fail(code: string): void
  read(message: Record<string, unknown>): { readonly sound?: unknown; readonly isEnd?: boolean }
}

/** Stands for the services that turn speech into text. They understand tones, each of which is a word. */
export async function speechServer(): Promise<SpeechServer> {
  const runs: SpeechRun[] = []
  const tongues = new Map<WebSocket, Tongue>()
  const cuts: number[] = []
  let refusal: number | undefined
  let nextFailure: string | undefined
  const sockets = new WebSocketServer({ noServer: true })
  const server = http.createServer((_request, response) => response.writeHead(404).end())
  server.on('upgrade', (request, socket, head) => {
    if (refusal) socket.end(`HTTP/1.1 ${refusal} No\r\ncontent-length: 0\r\nconnection: close\r\n\r\n`)
    else sockets.handleUpgrade(request, socket, head, (opened) => listen(opened, request))
  })

  function listen(socket: WebSocket, { url = '', headers, socket: wire }: IncomingMessage): void {
    const say = (message: object) => socket.send(JSON.stringify(message))
    const tongue = url.includes('/speech-to-text/') ? elevenLabs(say) : openAi(say)
    const key = String(headers['xi-api-key'] ?? headers.authorization ?? '').replace('Bearer ', '')
    const run: SpeechRun = { url, key, soundMs: 0, words: [] }
    const hear = createToneEar(tongue.rate)
    const cut = cuts.shift() ?? Number.POSITIVE_INFINITY
    let part = 0
    let open: string[] = []
    runs.push(run)
    tongues.set(socket, tongue)
    socket.on('close', () => tongues.delete(socket))
    wire.cork()
    tongue.greet()
    if (nextFailure) tongue.fail(nextFailure)
    nextFailure = undefined
    wire.uncork()
    socket.on('message', (data) => {
      const { sound, isEnd } = tongue.read(JSON.parse(String(data)))
      if (typeof sound === 'string') {
        const pcm = Buffer.from(sound, 'base64')
        run.soundMs += pcm.length / 2 / (tongue.rate / 1000)
        for (const word of hear(pcm)) {
          run.words.push(word)
          open.push(word)
          if (run.words.length > cut) return socket.terminate()
          tongue.grow(part, open)
        }
      }
      if (!isEnd) return
      tongue.end(part++, open)
      open = []
    })
  }

  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return {
    port,
    address: `ws://127.0.0.1:${port}/v1/realtime?intent=transcription`,
    runs,
    cutAfter: (...words) => void cuts.push(...words),
    failNext: (code) => {
      nextFailure = code
    },
    refuse: (status) => {
      refusal = status
    },
    fail: (code) => {
      for (const tongue of tongues.values()) tongue.fail(code)
    },
    close: () =>
      new Promise((resolve) => {
        for (const socket of sockets.clients) socket.terminate()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

type Say = (message: object) => unknown

const elevenLabs = (say: Say): Tongue => ({
  rate: 16_000,
  greet: () => say({ message_type: 'session_started' }),
  grow: (_part, words) => say({ message_type: 'partial_transcript', text: words.join(' ') }),
  end: (_part, words) => say({ message_type: 'committed_transcript', text: words.join(' ') }),
  fail: (code) => say({ message_type: code, error: 'no' }),
  read: ({ audio_base_64: sound, commit }) => ({ sound, isEnd: commit === true }),
})

const openAi = (say: Say): Tongue => {
  const about = 'conversation.item.input_audio_transcription'
  return {
    rate: 24_000,
    greet: () => say({ type: 'session.created' }),
    grow: (part, words) => say({ type: `${about}.delta`, item_id: `item_${part}`, delta: ` ${words.at(-1)}` }),
    end(part, words) {
      say({ type: 'input_audio_buffer.committed', item_id: `item_${part}` })
      say({ type: `${about}.completed`, item_id: `item_${part}`, transcript: words.join(' ') })
    },
    fail: (code) => say({ type: 'error', error: { type: 'server_error', code, message: 'no' } }),
    read(message) {
      if (message.type === 'session.update') say({ type: 'session.updated' })
      return { sound: message.audio, isEnd: message.type === 'input_audio_buffer.commit' }
    },
  }
}
