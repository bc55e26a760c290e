import { readFile, rm } from 'node:fs/promises'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { isCertainlyProcess, readProcessStartIdentity } from '../foundation/processIdentity'

interface Server {
  readonly pid: number
  /** When it started, by which it is told from a later process with this id. */
  readonly start: string
  readonly port: number
}

/** The processes of this computer. */
export type ScanProcesses = () => Promise<{
  readonly rows: readonly { readonly pid: number; readonly cmdLineLower: string }[]
}>

/** Remembers the server that the app's own adb has started: it outlasts an app that is killed. `file`: where that is noted. */
export function createOwnServer(file: string, scanProcesses: ScanProcesses) {
  /** By the words with which adb starts its server. */
  async function findStarted(port: number): Promise<number | undefined> {
    const isItsPort = (word: string) => word.startsWith('tcp:') && word.endsWith(`:${port}`)
    const { rows } = await scanProcesses()
    return rows.find(({ cmdLineLower: line }) => {
      return line.includes('fork-server server') && line.split(' ').some(isItsPort)
    })?.pid
  }

  async function find(): Promise<Server | undefined> {
    const text = await readFile(file, 'utf8').catch(() => null) // there is none
    const { pid, start, port } = parseJsonRecord(text) ?? {}
    const noted = { pid: Number(pid), start: textOf(start) ?? '', port: Number(port) }
    return noted.pid > 0 && (await isCertainlyProcess(noted.pid, noted.start)) ? noted : undefined
  }

  return {
    /** The one that still runs, be it of an earlier life of the app. */
    find,
    /** The server has just been started there. */
    async note(port: number): Promise<void> {
      const pid = await findStarted(port)
      const start = pid === undefined ? undefined : await readProcessStartIdentity(pid)
      if (start?.state !== 'running') return
      const server = { pid, start: start.identity, port }
      await replaceFileDurably(file, JSON.stringify(server))
    },
    async end(): Promise<void> {
      const server = await find()
      if (server) endProcess(server.pid)
    },
    forget: () => rm(file, { force: true }),
  }
}

function endProcess(pid: number): void {
  try {
    process.kill(pid)
  } catch {
    // It has just ended by itself.
  }
}
