/*
 * Holds WebRTC connections by line name and carries out the host's commands on them. One end runs
 * `offer`, the other `accept` with the description that came out of it, and the first then
 * `answer` with the second one's. After that `send` fetches a part from the host and passes it
 * over the data channel, where the receiver at the other end gathers the pieces and posts them to
 * its own host. Each command is answered under its id, and a line that ends by itself is told as
 * `lost`.
 */
import {
  type FromLinePage,
  LINE_IN_PATH,
  LINE_OUT_PATH,
  type LineCommand,
  MAX_PART_BYTES,
  type ToLinePage,
} from '@marnu/maker-shared/deviceLink/linePage'
import { parseJsonRecord } from '@marnu/maker-shared/records'

// A page without a window. It holds the direct lines to other computers, over which parts of files travel.

const PIECE_BYTES = 64 * 1024
/** What the browser holds and has not sent yet. */
const MAX_BUFFERED_BYTES = 4 * 1024 * 1024
/** A computer without a network never has all its addresses. */
const GATHERING_LIMIT_MS = 3000
const OPENING_LIMIT_MS = 10_000

interface Line {
  readonly connection: RTCPeerConnection
  readonly opened: Promise<RTCDataChannel>
  /** Parts leave one after the other. */
  sending: Promise<unknown>
}

interface Arriving {
  readonly part: string
  readonly size: number
  readonly pieces: ArrayBuffer[]
  received: number
}

const scope = globalThis as unknown as { readonly tellHost: (text: string) => void; hearHost: (text: string) => void }
const tell = (message: FromLinePage) => scope.tellHost(JSON.stringify(message))
const lines = new Map<string, Line>()

/**
 * `opened` never rejects, not even when the line is closed, so whoever must not wait for good
 * needs a limit of his own.
 */
function open(line: string, iceServers: unknown, isOffer: boolean): Line {
  const connection = new RTCPeerConnection({ iceServers: iceServers as RTCIceServer[] })
  const opened = new Promise<RTCDataChannel>((resolve) => {
    const use = (channel: RTCDataChannel) => {
      channel.binaryType = 'arraybuffer'
      channel.bufferedAmountLowThreshold = MAX_BUFFERED_BYTES / 2
      channel.onmessage = receiver(line)
      channel.onclose = () => lose(line)
      channel.onopen = () => resolve(channel)
      if (channel.readyState === 'open') resolve(channel)
    }
    if (isOffer) use(connection.createDataChannel('parts'))
    else connection.ondatachannel = ({ channel }) => use(channel)
  })
  connection.onconnectionstatechange = () => {
    // 'disconnected' isn't among them, because a connection can recover from it.
    if (connection.connectionState === 'failed' || connection.connectionState === 'closed') lose(line)
  }
  const made: Line = { connection, opened, sending: Promise.resolve() }
  lines.set(line, made)
  return made
}

/**
 * The line leaves the map before its connection closes, so the events that follow find nothing and
 * report nothing.
 */
function close(line: string): boolean {
  const found = lines.get(line)
  lines.delete(line)
  found?.connection.close()
  return found !== undefined
}

/**
 * Several events may tell of the same end; only the first still finds the line and reports it.
 */
const lose = (line: string) => void (close(line) && tell({ lost: line }))

function find(line: string): Line {
  const found = lines.get(line)
  if (!found) throw new Error('there is no such line')
  return found
}

/** What this end says of itself, with all the addresses under which it may be reached. */
async function describe({ connection }: Line): Promise<string> {
  // Without an argument the browser makes an offer or an answer itself, whichever the state of the
  // connection asks for.
  await connection.setLocalDescription()
  await within(
    GATHERING_LIMIT_MS,
    new Promise<void>((resolve) => {
      const look = () => connection.iceGatheringState === 'complete' && resolve()
      connection.onicegatheringstatechange = look
      // Gathering may be complete by now, and then no further event would come.
      look()
    }),
  ).catch(() => {}) // those that are known have to do
  const sdp = connection.localDescription?.sdp ?? ''
  if (!/^a=candidate:/m.test(sdp)) throw new Error('no way leads out of this computer')
  return sdp
}

function within<T>(limitMs: number, work: Promise<T>): Promise<T> {
  return Promise.race([
    work,
    new Promise<never>((_, reject) => setTimeout(() => reject(new Error('it takes too long')), limitMs)),
  ])
}

async function send(line: string, part: string, size: number): Promise<void> {
  const { opened } = find(line)
  const [channel, answer] = await Promise.all([opened, fetch(`${LINE_OUT_PATH}?part=${part}`)])
  const bytes = await answer.arrayBuffer()
  if (!answer.ok || bytes.byteLength !== size) throw new Error('the part is not there')
  // The header goes first as text and the bytes follow. The channel keeps its order by default, so
  // the pieces need no numbers.
  channel.send(JSON.stringify({ part, size }))
  // A part of 150,000 bytes leaves as two pieces of 65,536 and one of 18,928.
  for (let start = 0; start < size; start += PIECE_BYTES) {
    // Above 4 MiB it waits until the buffer has sunk to the threshold of 2 MiB, so that a large
    // part doesn't pile up in the browser.
    if (channel.bufferedAmount > MAX_BUFFERED_BYTES) await whenLow(channel)
    channel.send(bytes.slice(start, start + PIECE_BYTES))
  }
}

function whenLow(channel: RTCDataChannel): Promise<void> {
  return new Promise((resolve, reject) => {
    channel.onbufferedamountlow = () => resolve()
    // A channel that has closed may never report a low buffer, and the sender would wait for good.
    channel.addEventListener('close', () => reject(new Error('the line has ended')), { once: true })
  })
}

/** The other end may say anything: what doesn't fit ends the line. */
function receiver(line: string): (event: MessageEvent<unknown>) => void {
  let arriving: Arriving | undefined
  return ({ data }) => {
    if (typeof data === 'string') {
      const { part, size } = parseJsonRecord(data.slice(0, 200)) ?? {}
      const isPart = typeof part === 'string' && /^[\da-f-]{36}$/.test(part)
      const fits = typeof size === 'number' && size > 0 && size <= MAX_PART_BYTES
      // A new header before the last part is complete doesn't fit either.
      if (arriving || !isPart || !fits) return lose(line)
      arriving = { part, size, pieces: [], received: 0 }
      return
    }
    if (!arriving || !(data instanceof ArrayBuffer)) return lose(line)
    arriving.pieces.push(data)
    arriving.received += data.byteLength
    if (arriving.received < arriving.size) return
    const { part, size, pieces, received } = arriving
    // Cleared before the upload, so the next header may arrive while this part is still on its way
    // to the host.
    arriving = undefined
    // With a size of 100 and pieces of 60 and 50 bytes, the count jumps to 110 and the line ends.
    if (received > size) return lose(line)
    fetch(`${LINE_IN_PATH}?line=${line}&part=${part}`, { method: 'POST', body: new Blob(pieces) }).then(
      ({ ok }) => ok || lose(line),
      () => lose(line),
    )
  }
}

async function run(command: LineCommand): Promise<string> {
  const { line } = command
  switch (command.action) {
    case 'offer':
      return describe(open(line, command.iceServers, true))
    case 'accept': {
      const made = open(line, command.iceServers, false)
      await made.connection.setRemoteDescription({ type: 'offer', sdp: command.sdp })
      return describe(made)
    }
    case 'answer': {
      const { connection, opened } = find(line)
      await connection.setRemoteDescription({ type: 'answer', sdp: command.sdp })
      await within(OPENING_LIMIT_MS, opened)
      return ''
    }
    case 'send': {
      const found = find(line)
      const { part, size } = command
      const sent = found.sending.then(() => send(line, part, size))
      // The stored promise never rejects, so the next part still gets its turn; it then fails in
      // `find`, as the line is gone. The command itself waits for `sent` and hears of the failure.
      found.sending = sent.catch(() => lose(line))
      await sent
      return ''
    }
    case 'close':
      close(line)
      return ''
  }
}

scope.hearHost = (text) => {
  const { id, ...command } = JSON.parse(text) as ToLinePage
  run(command as LineCommand).then(
    (value) => tell({ id, ok: true, value }),
    (error: unknown) => {
      // A failed `send` has already lost its line through the chain above. The others close theirs
      // here without a `lost`, since the error answer tells the host.
      if (command.action !== 'send') close(command.line)
      tell({ id, ok: false, error: String(error) })
    },
  )
}
// Comes last, when `hearHost` is in place and commands can be taken.
tell({ isReady: true })
