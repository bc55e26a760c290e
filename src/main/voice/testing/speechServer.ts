import http, { type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gunzipSync, gzipSync } from 'node:zlib'
import { type WebSocket, WebSocketServer } from 'ws'
import { createToneEar } from './tones'

/** One connection, as the service has seen it. */
export interface SpeechRun {
  readonly url: string
  readonly key: string
  soundMs: number
  readonly words: string[]
}

/** What goes wrong on one line. */
export interface Trouble {
  /** It is cut when more words than this were said. */
  readonly cutAfter?: number
  /** It ends with this error of the service as soon as it stands. */
  readonly error?: string
  /** The service is late to say that it listens. */
  readonly delayMs?: number
  /** The service takes the sound and says nothing of it. */
  readonly isSilent?: boolean
}

export interface SpeechServer {
  readonly port: number
  /** What a server of the user's own is reached by. */
  readonly address: string
  readonly runs: readonly SpeechRun[]
  /** The lines that follow are cut after so many words, one after the other. */
  cutAfter(...words: readonly number[]): void
  /** What befalls the lines that follow, one after the other. */
  trouble(...troubles: readonly Trouble[]): void
  /** New lines get this status; undefined admits them again. */
  refuse(status: number | undefined): void
  /** The service's own error, on every line that stands. */
  fail(code: string): void
  /** Words that it takes for others. */
  mishear(words: Readonly<Record<string, string>>): void
  /** Takes a web socket that was opened elsewhere, such as at the name of a service. */
  listen(socket: WebSocket, request: IncomingMessage): void
  close(): Promise<void>
}

/** What a service says, in its own way. */
interface Tongue {
  readonly rate: number
  greet(): void
  grow(part: number, words: readonly string[]): void
  end(part: number, words: readonly string[]): void
  fail(code: string): void
  read(data: Buffer): { readonly sound?: Uint8Array | undefined; readonly isEnd?: boolean }
}

const WAV_HEAD_BYTES = 44

/** Stands for the services that turn speech into text. They understand tones, each of which is a word. */
export async function speechServer(): Promise<SpeechServer> {
  const runs: SpeechRun[] = []
  const tongues = new Map<WebSocket, Tongue>()
  const troubles: Trouble[] = []
  let refusal: number | undefined
  let misheard: Readonly<Record<string, string>> = {}
  const sockets = new WebSocketServer({ noServer: true })
  const server = http.createServer(async (request, response) => {
    const { url = '', headers } = request
    if (!url.endsWith('/audio/transcriptions')) return response.writeHead(404).end()
    const body = Buffer.concat(await request.toArray())
    const form = await new Response(body, { headers: { 'content-type': headers['content-type'] ?? '' } }).formData()
    const sound = Buffer.from(await (form.get('file') as File).arrayBuffer())
    const words = createToneEar(sound.readUInt32LE(24))(sound.subarray(WAV_HEAD_BYTES))
    response.end(JSON.stringify({ text: words.join(' ') }))
  })
  server.on('upgrade', (request, socket, head) => {
    if (refusal) socket.end(`HTTP/1.1 ${refusal} No\r\ncontent-length: 0\r\nconnection: close\r\n\r\n`)
    else sockets.handleUpgrade(request, socket, head, (opened) => listen(opened, request))
  })

  function listen(socket: WebSocket, { url = '', headers, socket: wire }: IncomingMessage): void {
    const { cutAfter = Number.POSITIVE_INFINITY, error, delayMs = 0, isSilent = false } = troubles.shift() ?? {}
    const tongue = tongueFor(url, socket)
    const key = String(headers['xi-api-key'] ?? headers['x-api-access-key'] ?? headers.authorization ?? '')
    const run: SpeechRun = { url, key: key.replace('Bearer ', ''), soundMs: 0, words: [] }
    const hear = createToneEar(tongue.rate)
    let part = 0
    let open: string[] = []
    runs.push(run)
    tongues.set(socket, tongue)
    socket.on('close', () => tongues.delete(socket))
    const begin = () => {
      wire.cork()
      tongue.greet()
      if (error) tongue.fail(error)
      wire.uncork()
    }
    if (delayMs) setTimeout(begin, delayMs)
    else begin()
    socket.on('message', (data) => {
      const { sound, isEnd } = tongue.read(data as Buffer)
      if (sound) {
        run.soundMs += sound.length / 2 / (tongue.rate / 1000)
        for (const word of hear(sound)) {
          run.words.push(word)
          open.push(misheard[word] ?? word)
          if (run.words.length > cutAfter) return socket.terminate()
          if (!isSilent) tongue.grow(part, open)
        }
      }
      if (!isEnd || isSilent) return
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
    cutAfter: (...words) => void troubles.push(...words.map((cutAfter) => ({ cutAfter }))),
    trouble: (...next) => void troubles.push(...next),
    mishear: (words) => {
      misheard = words
    },
    listen,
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

function tongueFor(url: string, socket: WebSocket): Tongue {
  const say = (message: object) => socket.send(JSON.stringify(message))
  if (url.includes('/speech-to-text/')) return elevenLabs(say)
  if (url.includes('/api-ws/')) return qwen(say)
  return url.includes('/sauc/') ? volcengine((frame) => socket.send(frame)) : openAi(say)
}

type Say = (message: object) => unknown

const soundIn = (value: unknown) => (typeof value === 'string' ? Buffer.from(value, 'base64') : undefined)

const elevenLabs = (say: Say): Tongue => ({
  rate: 16_000,
  greet: () => say({ message_type: 'session_started' }),
  grow: (_part, words) => say({ message_type: 'partial_transcript', text: words.join(' ') }),
  end: (_part, words) => say({ message_type: 'committed_transcript', text: words.join(' ') }),
  fail: (code) => say({ message_type: code, error: 'no' }),
  read(data) {
    const { audio_base_64: sound, commit } = JSON.parse(String(data))
    return { sound: soundIn(sound), isEnd: commit === true }
  },
})

const ABOUT = 'conversation.item.input_audio_transcription'

const openAi = (say: Say): Tongue => ({
  rate: 24_000,
  greet: () => say({ type: 'session.created' }),
  grow: (part, words) => say({ type: `${ABOUT}.delta`, item_id: `item_${part}`, delta: ` ${words.at(-1)}` }),
  end(part, words) {
    say({ type: 'input_audio_buffer.committed', item_id: `item_${part}` })
    say({ type: `${ABOUT}.completed`, item_id: `item_${part}`, transcript: words.join(' ') })
  },
  fail: (code) => say({ type: 'error', error: { type: 'server_error', code, message: 'no' } }),
  read(data) {
    const message = JSON.parse(String(data))
    if (message.type === 'session.update') say({ type: 'session.updated' })
    return { sound: soundIn(message.audio), isEnd: message.type === 'input_audio_buffer.commit' }
  },
})

const SENTENCE = 3

/** Ends a sentence by itself after some words, and the session when it is told to. */
const qwen = (say: Say): Tongue => {
  const about = (kind: string, more: object) => say({ type: `${ABOUT}.${kind}`, item_id: 'item', ...more })
  const sentence = (words: readonly string[]) => words.slice(words.length - (words.length % SENTENCE || SENTENCE))
  return {
    rate: 16_000,
    greet: () => say({ type: 'session.created' }),
    grow(_part, words) {
      const now = sentence(words)
      about('text', { text: now.slice(0, -1).join(' '), stash: ` ${now.at(-1)}` })
      if (now.length === SENTENCE) about('completed', { transcript: now.join(' ') })
    },
    end(_part, words) {
      if (words.length % SENTENCE) about('completed', { transcript: sentence(words).join(' ') })
      say({ type: 'session.finished' })
    },
    fail: (code) => say({ type: 'error', error: { code, message: 'no' } }),
    read(data) {
      const message = JSON.parse(String(data))
      if (message.type === 'session.update') say({ type: 'session.updated' })
      return { sound: soundIn(message.audio), isEnd: message.type === 'session.finish' }
    },
  }
}

/** Frames of its own: four bytes of what follows, a number, a length, and something packed. */
const volcengine = (send: (frame: Uint8Array) => unknown): Tongue => {
  const say = (kind: number, words: readonly string[]) => {
    const text = words.join(' ')
    const utterances = [{ text: words[0] ?? '', definite: kind === 0x93 }]
    const payload = gzipSync(JSON.stringify({ result: { utterances, text }, audio_info: { duration: 1 } }))
    const head = Buffer.from([0x11, kind, 0x11, 0, 0, 0, 0, 1, 0, 0, 0, 0])
    head.writeUInt32BE(payload.length, 8)
    send(Buffer.concat([head, payload]))
  }
  return {
    rate: 16_000,
    greet: () => {},
    grow: (_part, words) => say(0x91, words),
    end: (_part, words) => say(0x93, words),
    fail(code) {
      const frame = Buffer.from([0x11, 0xf0, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0x6e, 0x6f])
      frame.writeUInt32BE(Number(code), 4)
      send(frame)
    },
    read(data) {
      const payload = gunzipSync(data.subarray(12, 12 + data.readUInt32BE(8)))
      const isSound = data.readUInt8(1) >> 4 === 2
      return { sound: isSound ? payload : undefined, isEnd: data.readInt32BE(4) < 0 }
    },
  }
}
