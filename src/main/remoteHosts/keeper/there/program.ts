import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../../foundation/errorCode'
import { type Greeting, KEEPER_PROTOCOL } from '../protocol'
import { type AnswerQuestion, keep } from './keeper'

const START_LIMIT_MS = 15_000

/** What runs on a host. */
export async function runOnHost([command, place = '']: readonly string[], answer: AnswerQuestion): Promise<void> {
  // Each version lies in a folder of its own, which has its name.
  const managerVersion = path.basename(path.dirname(process.argv[1] ?? ''))
  if (command === '--version') return tell({ managerVersion, protocolVersion: KEEPER_PROTOCOL })
  if (command === 'keep') return keep(place, answer)
  if (command === 'begin') return begin(place)
  if (command === 'look') return void process.stdout.write((await look(place)) ?? '{}\n')
  if (command === 'connect') return connect(place)
  if (command === 'ask') return ask(answer)
  throw new Error('there is no such command')
}

const tell = (answer: unknown) => void process.stdout.write(`${JSON.stringify(answer)}\n`)

/** Says how it stands with an agent; where nobody keeps it, somebody does from now on. */
async function begin(socketPath: string): Promise<void> {
  const there = await look(socketPath)
  if (there) return void process.stdout.write(there)
  fs.mkdirSync(path.dirname(socketPath), { recursive: true, mode: 0o700 })
  const [, script = ''] = process.argv
  // In a session of its own it outlives the connection.
  const keeper = spawn(process.execPath, [script, 'keep', socketPath], { cwd: '/', detached: true, stdio: 'ignore' })
  keeper.unref()
  for (const end = Date.now() + START_LIMIT_MS; Date.now() < end && keeper.exitCode === null; await wait(20)) {
    const answer = await look(socketPath)
    if (answer) return void process.stdout.write(answer)
  }
  throw new Error('the program that keeps the agent did not start')
}

async function look(socketPath: string): Promise<string | undefined> {
  const socket = net.connect(socketPath)
  try {
    await once(socket, 'connect')
    const greeting: Greeting = { client: '', heard: 0, isLook: true }
    socket.write(`${JSON.stringify(greeting)}\n`)
    return (await text(socket)) || undefined
  } catch {
    return undefined // Nobody listens.
  } finally {
    socket.destroy()
  }
}

/** For servers that lead nobody to a socket: the same bytes on the streams of a command. */
async function connect(socketPath: string): Promise<void> {
  const socket = net.connect(socketPath)
  await once(socket, 'connect')
  process.stdin.pipe(socket).pipe(process.stdout)
  await once(socket, 'close')
}

async function ask(answer: AnswerQuestion): Promise<void> {
  const { method, args } = JSON.parse(await text(process.stdin))
  try {
    tell({ value: (await answer(method, args)) ?? null })
  } catch (error) {
    tell({ error: errorText(error) })
  }
}
