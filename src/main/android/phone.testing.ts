/*
 * Plays an Android phone by speaking the device side of the adb protocol on a local TCP port, with
 * a real adb server started beside it. `connectPhone` opens the port, starts that server with a
 * home and a port of its own, and asks until adb lists the phone. From then on shell commands
 * arrive at `serve`, are recorded, and are answered with what the given function returns. Whoever
 * connects a phone has to close it, which ends the adb process and removes the temporary home.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import net, { type AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'

/** Says what a command of the phone's shell prints. */
export type PhoneAnswers = (command: string) => string | Buffer | undefined

export interface Phone {
  readonly serial: string
  /** Every command that it has got. */
  readonly commands: readonly string[]
  /** For programs that are to see it. */
  readonly env: Readonly<Record<string, string | undefined>>
  close(): Promise<void>
}

/** From this version on nobody looks at checksums, and "exec:" is known. */
const VERSION = 0x01000001
const MAX_PIECE = 256 * 1024

/** A phone without a phone, connected to a server of adb of its own. */
export async function connectPhone(answers: PhoneAnswers): Promise<Phone> {
  const commands: string[] = []
  // The array filled here is the one handed out as `commands`, so it grows while a test holds it.
  // A command without an answer prints nothing.
  const answer = (command: string) => {
    commands.push(command)
    return answers(command) ?? ''
  }
  const device = net.createServer((socket) => serve(socket, answer))
  const port = await listen(device)
  const home = await mkdtemp(path.join(os.tmpdir(), 'marnu-phone-'))
  const adbPort = await freePort()
  // With a fresh home and a free port this server meets neither the keys nor the running server of
  // the user's own adb.
  const env = { ...process.env, HOME: home, TMPDIR: home, ADB_MDNS: '0', ANDROID_ADB_SERVER_PORT: String(adbPort) }
  const server = spawn('adb', ['nodaemon', 'server'], { env, stdio: 'ignore' })
  const serial = `127.0.0.1:${port}`
  // The printed text decides, and a failed run counts as empty text, so a failure only leads to
  // another attempt. The list is asked as well because the phone must have reached the state
  // "device" there.
  const isConnected = async () => {
    const { stdout } = await promisify(execFile)('adb', ['connect', serial], { env, timeout: 5000 }).catch(() => ({
      stdout: '',
    }))
    const listed = await promisify(execFile)('adb', ['devices'], { env }).catch(() => ({ stdout: '' }))
    return /connected to/.test(stdout) && /\tdevice/.test(listed.stdout)
  }
  // The port is tried first, since an adb client that finds no server starts one itself. Fifty
  // waits of 200 ms make ten seconds before this gives up.
  for (let attempt = 0; !(await isReachable(adbPort)) || !(await isConnected()); attempt++) {
    if (attempt === 50) throw new Error('adb does not see the phone')
    await new Promise((resolve) => setTimeout(resolve, 200))
  }
  return { serial, commands, env, close: () => close(server, device, home) }
}

/**
 * A process that has exited emits no second 'exit', so waiting for it would hang. The home goes
 * last, when adb no longer writes to it.
 */
async function close(server: ChildProcess, device: net.Server, home: string): Promise<void> {
  if (server.exitCode === null) {
    server.kill()
    await once(server, 'exit')
  }
  device.close()
  await rm(home, { recursive: true, force: true })
}

function serve(socket: net.Socket, answer: PhoneAnswers): void {
  const send = (name: string, first: number, second: number, data: string | Buffer = '') => {
    const [head, body] = [Buffer.alloc(24), Buffer.from(data as string)]
    const code = Buffer.from(name).readUInt32LE()
    // Command, two arguments, body length, checksum and the command with its bits flipped. XOR
    // gives a signed number in JavaScript, and `>>> 0` makes it one that `writeUInt32LE` accepts.
    for (const [index, value] of [code, first, second, body.length, 0, (code ^ 0xffffffff) >>> 0].entries()) {
      head.writeUInt32LE(value, index * 4)
    }
    socket.write(Buffer.concat([head, body]))
  }
  /** By stream: what is still to be sent. */
  const left = new Map<number, Buffer>()
  // Sends one piece for each OKAY of adb. An answer of 600 KiB goes out as 256, 256 and 88 KiB,
  // and the fourth call finds nothing left and closes the stream. An empty answer closes it at
  // once, and an OKAY for a closed stream does nothing.
  const sendNext = (stream: number) => {
    const rest = left.get(stream)
    if (!rest) return
    if (rest.length) {
      left.set(stream, rest.subarray(MAX_PIECE))
      send('WRTE', stream, stream, rest.subarray(0, MAX_PIECE))
    } else {
      left.delete(stream)
      send('CLSE', stream, stream)
    }
  }
  let received = Buffer.alloc(0)
  socket.on('error', () => {}) // adb has gone
  socket.on('data', (data) => {
    received = Buffer.concat([received, data])
    // TCP may cut a message anywhere or join several, so bytes wait until a header and its whole
    // body are here. The first check keeps the length from being read out of a header that is
    // still incomplete.
    while (received.length >= 24 && received.length >= 24 + received.readUInt32LE(12)) {
      const [name, stream] = [received.toString('latin1', 0, 4), received.readUInt32LE(4)]
      const end = 24 + received.readUInt32LE(12)
      const text = received.toString('utf8', 24, end).replace(/\0$/, '')
      received = received.subarray(end)
      if (name === 'CNXN') send('CNXN', VERSION, MAX_PIECE, 'device::ro.product.name=test;ro.product.model=Test;')
      // `shell:wm size` gives `wm size`. The `s` flag lets a command run over several lines.
      const command = /^(?:shell|exec)[^:]*:(.*)$/s.exec(text)?.[1]
      if (name === 'OPEN' && command !== undefined) {
        // The stream has to be accepted before data may follow on it. Adb's number for the stream
        // serves as the phone's own number too.
        send('OKAY', stream, stream)
        left.set(stream, Buffer.from(answer(command) as string))
        sendNext(stream)
      } else if (name === 'OPEN') send('CLSE', 0, stream)
      if (name === 'OKAY') sendNext(stream)
    }
  })
}

const listen = (server: net.Server): Promise<number> =>
  new Promise((resolve) => {
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })

/**
 * Takes a port from the system and gives it back, so that adb can bind that number itself.
 */
async function freePort(): Promise<number> {
  const server = net.createServer()
  const port = await listen(server)
  await new Promise((resolve) => server.close(resolve))
  return port
}

const isReachable = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = net.connect(port, '127.0.0.1')
    socket.on('connect', () => resolve(true)).on('error', () => resolve(false))
    socket.on('connect', () => socket.destroy())
  })
