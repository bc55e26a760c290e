/*
 * Finds the first adb that runs, remembers it while the candidates stay the same, and runs
 * commands with it. Before the app's own copy is used, it is settled whether somebody else's
 * server is there already; if not, the server that the command starts is noted in a file. At the
 * end that server is stopped, also when only the note of an earlier life tells of it. The
 * variables inside createAdbProgram carry this from call to call.
 */
import { execFile, spawn } from 'node:child_process'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { findProgram, isProgram } from '@marnu/host-files/findProgram'
import { errorText } from '../foundation/errorCode'
import { askProgram } from '../foundation/shortPrograms'
import type { Logger } from '../foundation/types'
import { type AdbCandidate, type AdbPlaces, type AdbSource, getAdbCandidates } from './adbCandidates'
import { MAX_OUTPUT_BYTES, STATUS_MS } from './limits'
import { createOwnServer, type ScanProcesses } from './ownServer'
import { adbName } from './platformTools'
import { AndroidDriverError, type AndroidSettings } from './types'

const USUAL_PORT = 5037

export interface AdbResult {
  readonly exitCode: number
  readonly stdout: string
  readonly stderr: string
  /** Only where it was asked for. */
  readonly bytes?: Buffer
}

/**
 * Kept apart from AndroidDriverError, so that a caller can tell a command that took too long from
 * one that could not run.
 */
export class AdbTimeoutError extends Error {
  override readonly name = 'AdbTimeoutError'
  constructor(
    readonly args: readonly string[],
    readonly timeoutMs: number,
  ) {
    super(`adb ${args.join(' ')} timed out after ${timeoutMs}ms`)
  }
}

export interface ResolvedAdb {
  readonly command: string
  readonly source: AdbSource
  /**
   * The list of candidates as JSON. A found adb counts only while this is unchanged.
   */
  readonly signature: string
  /** What it has said of its version just now. */
  readonly probe?: AdbResult
}

export interface AdbOptions {
  readonly readSettings: () => AndroidSettings
  /** With the environment in which the user's programs run. */
  readonly places: () => Promise<AdbPlaces>
  /** Where the app notes that it has started a server. */
  readonly serverNote: string
  readonly scanProcesses: ScanProcesses
  readonly log: Logger
}

export type AdbProgram = ReturnType<typeof createAdbProgram>

/** Finds an adb that runs, and runs it. */
export function createAdbProgram({ readSettings, places, serverNote, scanProcesses, log }: AdbOptions) {
  const ownServer = createOwnServer(serverNote, scanProcesses)
  let runnable: Omit<ResolvedAdb, 'probe'> | undefined
  // The answer to version from the search, handed out once by spawnAdb in place of a second run.
  let probe: AdbResult | undefined
  /** The app's own adb, once it may have started a server. */
  let managed: { readonly command: string; readonly env: AdbPlaces['env'] } | undefined
  /** Somebody else's. */
  let hadServer: Promise<boolean> | undefined
  let noting: Promise<void> | undefined

  // A port that answers is somebody else's unless the app's note names the same port. With 5037
  // answering and no note this is true; with a note of 5037 it is false.
  async function isOthersRunning(env: AdbPlaces['env']): Promise<boolean> {
    return (await isServerRunning(env)) && (await ownServer.find())?.port !== portOf(env)
  }

  async function candidates() {
    const here = await places()
    const list = getAdbCandidates(readSettings(), here)
    return { here, list, signature: JSON.stringify(list) }
  }

  // Tries the candidates in order and takes the first whose version command exits with 0. One that
  // fails is passed over, but a strict one throws, since the user has named it.
  async function resolveAdbCommandForSpawn(): Promise<ResolvedAdb> {
    const { here, list, signature } = await candidates()
    if (runnable?.signature === signature) return runnable
    for (const { command, source, strict } of list) {
      try {
        if (!(await isUsable(command, here))) {
          if (!strict) continue
          throw new AndroidDriverError('ANDROID_DRIVER_ERROR', `There is no adb at ${command}`)
        }
        const said = await runAdb(command, ['version'], STATUS_MS, here.env)
        if (said.exitCode !== 0)
          throw new AndroidDriverError('ANDROID_DRIVER_ERROR', said.stderr.trim() || 'adb failed')
        runnable = { command, source, signature }
        probe = said
        return { ...runnable, probe: said }
      } catch (error) {
        if (strict) throw error
        log.debug('Skipping unusable Android adb candidate', { source, command, error: errorText(error) })
      }
    }
    // No candidate ran. This is not remembered, so the next call searches again.
    return { command: adbName(here.platform), source: 'fallback', signature }
  }

  async function spawnAdb(args: readonly string[], timeoutMs: number, isBinary = false): Promise<AdbResult> {
    const { command, source, signature } = await resolveAdbCommandForSpawn()
    const isVersion = args.length === 1 && args[0] === 'version'
    if (isVersion && !isBinary && probe) {
      const said = probe
      probe = undefined
      return said
    }
    const { env } = await places()
    // The version command is left out, as it needs no server.
    if (!isVersion && (source === 'bundled' || source === 'prepared')) {
      // This has to be asked before the command runs, because adb starts a server by itself and
      // the port would then answer in any case. The shared promise gives calls at the same time
      // one answer from before the start.
      hadServer ??= isOthersRunning(env)
      await hadServer
      managed = { command, env }
    }
    const result = await runAdb(command, args, timeoutMs, env, isBinary)
    // It needed the server, so there is one.
    if (managed && result.exitCode === 0 && !(await hadServer)) {
      // Noted once in the life of this program. A note that can't be written is logged and doesn't
      // fail the command.
      noting ??= ownServer.note(portOf(env)).catch((error) => {
        log.warn('nobody will know whose the adb server is', { error: errorText(error) })
      })
      await noting
    }
    if (result.exitCode === 0 && source !== 'fallback') runnable = { command, source, signature }
    return result
  }

  return {
    resolveAdbCommandForSpawn,
    spawnAdb,
    /** Whether one lies here. None is started. */
    async isThere(): Promise<boolean> {
      const { here, list } = await candidates()
      for (const { command } of list) if (await isUsable(command, here)) return true
      return false
    },
    /** Ends the server only where the app has started it. */
    async disposeAndroidAdb(): Promise<void> {
      // Taken and cleared before anything is waited for, so a second dispose sends no second
      // kill-server.
      const used = managed
      managed = undefined
      if (!used) {
        // An earlier life of the app was killed before it got here.
        await ownServer.end()
        return ownServer.forget()
      }
      if (await hadServer) {
        return log.debug('quit cleanup: skipping kill-server — server pre-existed before our usage')
      }
      // The note goes first, as nobody waits for the process that is started next.
      await ownServer.forget()
      log.debug('quit cleanup: adb kill-server')
      // Detached, without streams and not referenced, it doesn't keep the app from quitting and
      // can outlive it.
      const options = { detached: true, stdio: 'ignore', windowsHide: true, env: { ...used.env } } as const
      const child = spawn(used.command, ['kill-server'], options)
      // Without a listener, Node would throw the error of a program that can't be started.
      child.on('error', (error) => log.debug('quit cleanup: adb kill-server failed', { error: errorText(error) }))
      child.unref()
    },
  }
}

/**
 * A full path is checked as it stands; a bare name such as adb is searched for on the PATH of
 * these places, not of the app.
 */
const isUsable = async (command: AdbCandidate['command'], { env }: AdbPlaces): Promise<boolean> =>
  path.isAbsolute(command) ? isProgram(command) : (await findProgram(command, env)) !== undefined

async function runAdb(
  command: string,
  args: readonly string[],
  timeoutMs: number,
  env: AdbPlaces['env'],
  isBinary = false,
): Promise<AdbResult> {
  const program = { file: command, args, env, cwd: os.tmpdir(), timeoutMs, maxOutputBytes: MAX_OUTPUT_BYTES }
  const { stdout, stderr, failure } = await (isBinary ? readBytes(program) : askProgram.call(program))
  // A numeric exit code is a result and no error: exit 1 is returned as exitCode 1 with its
  // stderr.
  const code = failure?.code ?? 0
  // A null code means that the process ended without an exit code, as when it is killed at the
  // time limit.
  if (failure && failure.code === null) throw new AdbTimeoutError(args, timeoutMs)
  // Text codes come from Node, such as ENOENT for a missing program or the one for too much
  // output.
  if (typeof code === 'string') {
    throw new AndroidDriverError('ANDROID_DRIVER_ERROR', failure?.text ?? `adb failed: ${code}`)
  }
  const isBytes = typeof stdout !== 'string'
  return { exitCode: code, stdout: isBytes ? '' : stdout, stderr, ...(isBytes && { bytes: stdout }) }
}

type Program = Parameters<typeof askProgram.call>[0]

/**
 * Does for bytes what askProgram does for text, since decoding would damage output that isn't
 * text. It never rejects: a failure is part of the result.
 */
function readBytes({ file, args, env, cwd, timeoutMs, maxOutputBytes }: Program) {
  const options = {
    env,
    cwd,
    timeout: timeoutMs,
    maxBuffer: maxOutputBytes,
    encoding: 'buffer',
    windowsHide: true,
  } as const
  return new Promise<{ stdout: Buffer; stderr: string; failure?: { code: number | string | null; text: string } }>(
    (resolve) => {
      execFile(file, args, options, (error, stdout, stderr) => {
        const failure = error && { code: error.code ?? null, text: errorText(error) }
        resolve({ stdout, stderr: String(stderr), ...(failure && { failure }) })
      })
    },
  )
}

/**
 * A port that is missing, zero or not a number gives 5037.
 */
const portOf = (env: AdbPlaces['env']): number => Number(env.ANDROID_ADB_SERVER_PORT) || USUAL_PORT

function isServerRunning(env: AdbPlaces['env']): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = net.connect(portOf(env), '127.0.0.1')
    // More than one event may get here, but only the first one settles the promise. A port that is
    // silent for a second counts as closed.
    const end = (isThere: boolean) => {
      socket.destroy()
      resolve(isThere)
    }
    socket.setTimeout(1000, () => end(false))
    socket.on('connect', () => end(true)).on('error', () => end(false))
  })
}
