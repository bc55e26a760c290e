/*
 * Starts, shares, restarts and ends the programs of installed plug-ins. A request is checked
 * first, then `ensure` finds or starts the place for its entry, and the program there answers.
 * `places` holds what is current, `ending` what still has to go and `crashes` what has failed of
 * late; `end` and `noteEnd` keep these in step. A change of the installed plug-ins ends outdated
 * programs and starts resident ones.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { openFileInRoot } from '@marnu/host-files/rootFiles'
import type { GhostSecretBinding } from '@marnu/maker-shared/ghosts/manifest'
import type { Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { idleLimitOf, isResident } from '../rest'
import { CRASHES_WITHIN_MS, MAX_CRASHES, RESTART_AFTER_MS } from '../runtime/limits'
import type { GhostCalls, GhostRuntime, GhostSlots, InstalledGhost, InstalledGhosts } from '../types'
import { MAX_PROGRAMS, REQUEST_LIMIT_MS } from './limits'
import { failure, type ProgramAnswer, type ProgramRequest } from './link'
import { isLoginAddress } from './loginAddress'
import type { WishAnswer } from './messages'
import { type RunningProgram, type SecretAnswer, startProgram } from './program'

export interface GhostProgramsOptions {
  readonly shell: Pick<Shell, 'paths'>
  readonly installed: InstalledGhosts
  readonly slots: GhostSlots
  readonly calls: Pick<GhostCalls, 'findPending'>
  readonly runtime: Pick<GhostRuntime, 'send'>
  /** The folder of a plug-in's private files, in which its programs run. */
  readonly folderOf: (key: string) => string
  /** What the user has given for this declaration of the manifest; null while there is nothing. */
  readonly readSecret: (ghost: InstalledGhost, binding: GhostSecretBinding) => Promise<string | null>
  /** Asks the user whether the page may open on which he signs in, and opens it. */
  readonly openLogin: (ghost: InstalledGhost, url: string) => Promise<boolean>
  readonly log: Logger
}

export { createLoginQuestion } from './askLogin'

export interface GhostPrograms {
  request(ghost: InstalledGhost, request: ProgramRequest & { readonly entry?: string }): Promise<ProgramAnswer>
  /** Something waits for a program of this plug-in, or one has started others. */
  isBusy(key: string): boolean
  /** Its programs have gone when this resolves. The next request starts them anew. */
  stop(key: string): Promise<void>
  /** Starts its first program, however often that has failed. */
  startForRecovery(key: string): Promise<{ readonly ok: true } | { readonly ok: false; readonly reason: string }>
  dispose(): void
}

/** One program of a plug-in, by the entry that it runs. */
interface Place {
  readonly ghost: InstalledGhost
  readonly entry: string
  /**
   * Set as soon as the start begins and kept afterwards, so that later requests and `end` work
   * with the same promise.
   */
  starting?: Promise<RunningProgram>
  /**
   * Missing until the start has succeeded.
   */
  running?: RunningProgram
  idleTimer?: NodeJS.Timeout
}

/** Runs the programs of plug-ins: each when it is first asked for something, until it has rested long enough. */
export function createGhostPrograms(options: GhostProgramsOptions): GhostPrograms {
  const { shell, installed, slots, calls, runtime, folderOf, readSecret, openLogin, log } = options
  const preparation = path.join(shell.paths.workers, 'ghostProgram.js')
  const places = new Map<string, Place>()
  // By the same id as `places`. A new start of an entry waits here until the stop of the old one
  // has succeeded or failed.
  const ending = new Map<string, Promise<void>>()
  /** Of what the user has approved last: what has failed before was another program. */
  const crashes = new Map<string, { readonly revision: string; readonly times: readonly number[] }>()
  // At most one waiting restart for a plug-in, by its key.
  const restarts = new Map<string, NodeJS.Timeout>()
  let isDisposed = false

  const idOf = (key: string, entry: string) => `${key}::${entry}`
  const placesOf = (key: string) => [...places.values()].filter(({ ghost }) => ghost.key === key)
  // Of three noted failures, one of them older than `CRASHES_WITHIN_MS`, two count; under another
  // revision, none does.
  const recentCrashes = ({ key, revision }: InstalledGhost): readonly number[] => {
    const known = crashes.get(key)
    return known?.revision === revision ? known.times.filter((time) => time > Date.now() - CRASHES_WITHIN_MS) : []
  }

  // Begins the rest anew; called after the start and on each sign of activity.
  function restLater(place: Place): void {
    clearTimeout(place.idleTimer)
    const { ghost, entry, running } = place
    // The main program of a resident plug-in gets no timer, but its other entries do.
    if (isResident(ghost.manifest) && entry === ghost.manifest.node?.entry) return
    place.idleTimer = setTimeout(() => {
      // A long request may give no sign of activity, so a busy program gets another full wait
      // instead of being stopped.
      if (running && !running.isIdle()) return restLater(place)
      log.debug('ghost node process lifecycle', { ghostId: ghost.key, entry, stage: 'idle-stop' })
      end(place).catch(() => {}) // told already
    }, idleLimitOf(ghost.manifest)).unref()
  }

  // Takes the place out of `places` at once, before any waiting, so that a new one can be made
  // under the same id. It rejects when the program can't be stopped; callers that don't wait have
  // to catch that.
  async function end(place: Place): Promise<void> {
    const id = idOf(place.ghost.key, place.entry)
    // A newer place may already stand under this id and must stay.
    if (places.get(id) === place) places.delete(id)
    clearTimeout(place.idleTimer)
    // Goes by `starting`, not `running`: a program that is still coming up is stopped as soon as
    // it is there.
    const stopping = place.starting?.then(
      (program) => program.stop(),
      () => {}, // it never ran
    )
    if (!stopping) return
    // This copy never rejects, so a failed stop doesn't make the next start fail as well.
    const settled = stopping.catch((error) => log.warn('a program of a plug-in stays', { error: errorText(error) }))
    ending.set(id, settled)
    // A later stop may have put its own promise here, which must not be removed.
    settled.then(() => ending.get(id) === settled && ending.delete(id))
    await stopping
  }

  // Called when a program has ended by itself or its start has failed. Only a fault counts as a
  // crash and can lead to a restart.
  function noteEnd(place: Place, isFault: boolean, reason: string): void {
    const { ghost, entry } = place
    const id = idOf(ghost.key, entry)
    clearTimeout(place.idleTimer)
    log.debug('ghost node process lifecycle', { ghostId: ghost.key, entry, stage: 'exit' })
    // `end` and a newer revision both change the entry beforehand, so a wanted stop is not counted
    // as a crash.
    if (places.get(id) !== place) return // it was stopped
    places.delete(id)
    if (!isFault) return
    // Rebuilt from the recent ones, so old times drop out and the list doesn't grow without end.
    const times = [...recentCrashes(ghost), Date.now()]
    crashes.set(ghost.key, { revision: ghost.revision, times })
    log.warn('a program of a plug-in has failed', { ghostId: ghost.key, entry, reason })
    if (isResident(ghost.manifest)) startResidentLater(ghost, times.length)
  }

  async function start(place: Place): Promise<RunningProgram> {
    const { ghost, entry } = place
    const { key, manifest } = ghost
    // Keeps the new process from working in the same folder beside the old one while that is being
    // stopped.
    await ending.get(idOf(key, entry))
    const file = await findProgram(ghost, entry)
    if (!file) throw new MissingProgramError('The package has no such program.')
    const folder = folderOf(key)
    await mkdir(folder, { recursive: true })
    const program = await startProgram({
      ...{ label: idOf(key, entry), preparation, file, folder, log },
      isMcp: manifest.node?.protocol === 'mcp-stdio',
      findFile: (other) => findProgram(ghost, other),
      // A child asks under its own entry, not under that of the program which has started it.
      readSecret: (child, secret, methods) => giveSecret(ghost, child ?? entry, secret, methods),
      openLogin: (url) => giveLogin(ghost, url),
      // Before `running` is set there is nothing to rest; the timer begins at the end of the
      // start.
      onActive: () => place.running && restLater(place),
      onNotification: (method, params) => void runtime.send(key, { type: 'node-message', entry, method, params }),
    })
    place.running = program
    program.ended.then(({ isFault, reason }) => noteEnd(place, isFault, reason))
    restLater(place)
    return program
  }

  // Finds the declaration that fits both key and entry, and reads the value only then. A refusal
  // is an answer with a code, not an error.
  async function giveSecret(
    ghost: InstalledGhost,
    entry: string,
    key: string,
    methods: readonly string[],
  ): Promise<SecretAnswer> {
    const { node } = ghost.manifest
    // A binding without an entry belongs to the main program. With `main.js` as that, a child
    // `sync.js` gets a secret only from a binding that names `sync.js`.
    const binding = node?.secretBindings?.find((one) => one.key === key && (one.entry ?? node.entry) === entry)
    // Without listed methods a binding holds at any time; otherwise one of them must be among
    // those passed in.
    const isNow = !binding?.methods || binding.methods.some((method) => methods.includes(method))
    if (!binding || !isNow) {
      return {
        ok: false,
        code: 'NOT_DECLARED',
        message: `"${key.slice(0, 100)}" is not declared for this program now.`,
      }
    }
    const value = await readSecret(ghost, binding)
    return value === null
      ? { ok: false, code: 'SECRET_MISSING', message: `The user has not given "${binding.label}" yet.` }
      : { ok: true, value }
  }

  async function giveLogin(ghost: InstalledGhost, url: string): Promise<WishAnswer> {
    const refuse = (code: string, message: string): WishAnswer => ({ ok: false, code, message })
    const rejected = 'DEVICE_AUTHORIZATION_TARGET_REJECTED'
    // Checked before the user is asked, so he sees no question about an address that the manifest
    // doesn't cover.
    if (!isLoginAddress(ghost.manifest, url)) return refuse(rejected, rejected)
    if (!(await openLogin(ghost, url))) return refuse('CANCELLED', 'The user has not opened the page.')
    return { ok: true, value: { kind: 'opened' } }
  }

  // Requests for the same entry and revision share one start, so that several at once don't run
  // several processes.
  async function ensure(ghost: InstalledGhost, entry: string): Promise<RunningProgram> {
    const id = idOf(ghost.key, entry)
    const known = places.get(id)
    if (known?.starting && known.ghost.revision === ghost.revision) return known.starting
    const place: Place = { ghost, entry }
    places.set(id, place)
    place.starting = start(place)
    // Only the caller that began the start notes its failure. Others wait on the bare promise, so
    // one failed start counts as one crash however many waited.
    return place.starting.catch((error) => {
      // A missing file is no crash: it clears the place but doesn't bring the plug-in closer to
      // its limit.
      noteEnd(place, !(error instanceof MissingProgramError), errorText(error))
      throw error
    })
  }

  async function request(
    ghost: InstalledGhost,
    { entry: wanted, ...asked }: ProgramRequest & { readonly entry?: string },
  ): Promise<ProgramAnswer> {
    const { node } = ghost.manifest
    const entry = wanted ?? node?.entry
    // The caller may hold a plug-in that has been updated or removed since.
    const isCurrent = installed.find(ghost.key)?.revision === ghost.revision
    if (isDisposed || !node || !entry || !ghost.enabled || !isCurrent) {
      return failure('NOT_DECLARED', 'The plug-in declares no program, or it is off.')
    }
    // Counted for the whole plug-in: failures of one entry hold back the others too.
    if (recentCrashes(ghost).length >= MAX_CRASHES) {
      return failure('PROGRAM_FAILED', 'The program has failed too often and rests for a while.')
    }
    // The limit is for new entries only; a program that is already there goes on taking requests.
    if (!places.has(idOf(ghost.key, entry)) && placesOf(ghost.key).length >= MAX_PROGRAMS) {
      return failure('RATE_LIMITED', `No more than ${MAX_PROGRAMS} programs of a plug-in at a time.`)
    }
    // One limit covers both the start and the answer, and the caller's own signal can end either
    // wait sooner.
    const signal = AbortSignal.any([timeLimit(REQUEST_LIMIT_MS), ...(asked.signal ? [asked.signal] : [])])
    try {
      // Giving up ends only this wait: `ensure` doesn't know the signal, and others may need the
      // same start.
      const program = await untilAborted(ensure(ghost, entry), signal)
      // Without `await` a rejection would pass by the `catch` below.
      return await program.request({ ...asked, signal })
    } catch (error) {
      return failure(signal.aborted ? 'CANCELLED' : 'PROGRAM_FAILED', errorText(error))
    }
  }

  function startResident(ghost: InstalledGhost): void {
    const { node } = ghost.manifest
    // Asked again here because a timer may fire long after the plug-in was changed or removed.
    if (!node || isDisposed || installed.find(ghost.key)?.revision !== ghost.revision) return
    ensure(ghost, node.entry).catch(() => {}) // told already
  }

  // Waits four times longer after each recent crash: 4 × `RESTART_AFTER_MS` after the first, 16 ×
  // after the second. At `MAX_CRASHES` it gives up.
  function startResidentLater(ghost: InstalledGhost, crashCount: number): void {
    if (isDisposed || crashCount >= MAX_CRASHES) return
    clearTimeout(restarts.get(ghost.key))
    const timer = setTimeout(() => startResident(ghost), RESTART_AFTER_MS * 4 ** crashCount).unref()
    restarts.set(ghost.key, timer)
  }

  function followInstalled(): void {
    for (const place of places.values()) {
      const now = installed.find(place.ghost.key)
      if (now?.enabled && now.revision === place.ghost.revision) continue
      // Leaves `places` at once, so the loop over residents below can start the new revision in
      // the same pass; that start then waits for this end.
      end(place).catch(() => {}) // told already
    }
    // Who switches it off and on again wants it to run.
    for (const key of crashes.keys()) if (!installed.find(key)?.enabled) crashes.delete(key)
    for (const ghost of installed.list()) {
      const { node } = ghost.manifest
      if (!ghost.enabled || !node || !isResident(ghost.manifest) || places.has(idOf(ghost.key, node.entry))) continue
      // After a recent crash the restart is left to the timer, so that an unrelated change doesn't
      // cut the wait short.
      if (recentCrashes(ghost).length === 0) startResident(ghost)
    }
  }

  slots.add('node-request', async ({ ghost, message, signal }) => {
    const { method, params, entry, callId } = message
    if (
      typeof method !== 'string' ||
      !method ||
      method.length > 256 ||
      !['undefined', 'string'].includes(typeof entry)
    ) {
      return failure('INVALID_REQUEST', 'A request needs a method, and can name a program of the package as "entry".')
    }
    // An id that names no pending call is refused; without an id, the request stands on its own.
    const call = callId === undefined ? undefined : calls.findPending(ghost.key, callId)
    if (callId !== undefined && !call) return failure('CANCELLED', 'The call has ended.')
    // With a call, the request ends as soon as either the message or the call is aborted.
    return request(ghost, {
      isOfCall: call !== undefined,
      ...{ method, params, signal: call ? AbortSignal.any([signal, call.signal]) : signal },
      ...(typeof entry === 'string' && { entry }),
    })
  })
  const stopFollowing = installed.onChanged(followInstalled)
  // Starts the residents that are installed already; later changes come through the listener.
  followInstalled()

  return {
    request,
    // A program that is still starting counts as busy, since somebody has asked for it.
    isBusy: (key) =>
      placesOf(key).some(({ running, starting }) => (running ? !running.isIdle() : starting !== undefined)),
    async stop(key) {
      // Forgets the crashes and the planned restart, so nothing brings the program back by itself
      // and the next request isn't refused for old failures.
      crashes.delete(key)
      clearTimeout(restarts.get(key))
      await Promise.all(placesOf(key).map(end))
    },
    async startForRecovery(key) {
      const ghost = installed.find(key)
      // Without this, earlier failures would count towards the limit for the requests that follow.
      crashes.delete(key)
      if (isDisposed || !ghost?.enabled || !ghost.manifest.node) return { ok: false, reason: 'It has no program.' }
      return ensure(ghost, ghost.manifest.node.entry).then(
        () => ({ ok: true }),
        (error) => ({ ok: false, reason: errorText(error) }),
      )
    },
    dispose() {
      // Set first, so that no request or timer starts a program while the others are being ended.
      // Nothing here waits for them to go.
      isDisposed = true
      stopFollowing()
      for (const timer of restarts.values()) clearTimeout(timer)
      for (const place of places.values()) end(place).catch(() => {}) // told already
    },
  }
}

/**
 * Lets `ensure` tell a file that isn't there from a program that has failed.
 */
class MissingProgramError extends Error {
  override readonly name = 'MissingProgramError'
}

/** A script of the package, and nothing to which only a link leads. */
async function findProgram(ghost: InstalledGhost, entry: string): Promise<string | undefined> {
  // `tools/run.mjs` passes. `../run.js` fails on its first character, `a/../b.js` and `a//b.js` on
  // what follows the slash, and `run.ts` on its ending.
  if (!/^[\w-][\w./-]*\.[cm]?js$/.test(entry) || /\/[./]/.test(entry)) return undefined
  try {
    const request = { relativePath: entry, symlinks: 'reject', hardlinks: 'allow' } as const
    const { handle, realPath } = await openFileInRoot(await openWorkspaceRoot(ghost.dir), request)
    // Opened only to have the file checked; what the caller needs is its real path.
    await handle.close()
    return realPath
  } catch (error) {
    // Refused by the boundary check, which counts as missing; any other error goes on to the
    // caller.
    if (error instanceof FsSafeError) return undefined
    throw error
  }
}
