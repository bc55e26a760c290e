import fs from 'node:fs'
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { IncompleteReason } from '@marnu/maker-shared/channels'
import { parseGitDiffs, splitGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { isRecord } from '@marnu/maker-shared/records'
import { classifyToolDescriptor, type FileChange } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { errorCode } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import { applyHunks } from './applyHunks'
import { stateBefore } from './beforeImage'
import { pathsInCommand } from './commandPaths'
import { createCapturedFilePatch, type TextFile } from './filePatch'
import { FolderStart } from './folderStart'
import { MAX_CAPTURE_FILE_BYTES, MAX_CAPTURE_IO_BYTES, TURN_CHANGE_SET_MAX_DIFF_BYTES } from './limits'
import { isRealTargetInsideWorkspace, isSafeRelativePath, relativeWithin } from './workspacePaths'

/** Commands that are known to write nothing. */
const READING = new Set(['read', 'list', 'search', 'inspect'])

/** They run commands without waiting for the host: what it reads then may be what the command has written. */
const TELLS_LATE: ReadonlySet<AgentKind> = new Set(['codex'])

/** File systems write down times that lie a little back. */
const CLOCK_SLACK_MS = 1000
/** The host hears of a command at most so long after it has begun. What was written before is not its work. */
const TELL_LIMIT_MS = 5000

/** By their absolute paths: null for a file that was not there, nothing for one that nobody can tell of. */
export type ReadTurnStart = (
  turn: Pick<CaptureStart, 'sessionId' | 'anchorClientId' | 'cwd'>,
  files: readonly string[],
) => Promise<ReadonlyMap<string, { readonly text: string; readonly mode: number } | null>>

/** What a path stands for that must not be kept; undefined for an ordinary file. */
export type DetectSensitivePath = (path: string) => string | undefined

/** A file that can't be kept as text. It counts only when it has changed until the end of the turn. */
interface RefusedFile {
  readonly refusal: IncompleteReason
  readonly look: string
}

interface CapturedFile {
  readonly absolutePath: string
  /** Below the working directory, with forward slashes. */
  readonly path: string
  readonly before: TextFile | RefusedFile
  /** It may have been read too late. */
  readonly isLate: boolean
}

/** An agent's own diff of the whole turn, as far as it may be kept. */
interface NativeDiff {
  /** Where its paths begin. */
  readonly cwd: string
  readonly text: string
  readonly reasons: ReadonlySet<IncompleteReason>
}

export interface CaptureStart {
  readonly sessionId: string
  readonly anchorClientId: string
  readonly provider: AgentKind
  readonly cwd: string
  readonly owner: OwnerWork
}

/** The changes of a turn that runs: what the files were before its tools touched them. */
export class TurnCapture {
  readonly start: CaptureStart
  readonly createdAt = Date.now()
  readonly reasons = new Set<IncompleteReason>()
  providerTurnId: string | null = null
  readonly #isSensitive: (path: string) => boolean
  /** The folder as agents may write it: as it was given, and with its links followed. */
  readonly #roots: readonly string[]
  readonly #files = new Map<string, CapturedFile>()
  #readBytes = 0
  #shellFolder: string
  #nativeDiff: NativeDiff | undefined
  readonly #folderStart: FolderStart | undefined
  readonly #readTurnStart: ReadTurnStart

  constructor(
    start: CaptureStart,
    detectSensitivePath: DetectSensitivePath,
    readTurnStart: ReadTurnStart = async () => new Map(),
  ) {
    this.start = start
    this.#readTurnStart = readTurnStart
    this.#isSensitive = (file) => detectSensitivePath(file) !== undefined
    this.#shellFolder = path.resolve(start.cwd)
    this.#roots = [...new Set([path.resolve(start.cwd), realPath(path.resolve(start.cwd))])]
    if (TELLS_LATE.has(start.provider)) {
      const isSensitive = (file: string) => this.#isSensitive(this.#relative(file) ?? file)
      this.#folderStart = new FolderStart({ folder: start.cwd, startedAt: this.createdAt, isSensitive })
    }
  }

  /**
   * Agents report a tool before it runs, and wait for the host's leave. So the file is read at once, before anything
   * else happens.
   */
  noteTool(toolName: string, input: Readonly<Record<string, unknown>>, isOfSubagent = false): void {
    this.#folderStart?.stop()
    const descriptor = classifyToolDescriptor(toolName, input)
    if (descriptor.kind === 'file' && descriptor.action !== 'read') this.#capture(descriptor.filePath)
    if (descriptor.kind === 'fileChange') {
      for (const change of descriptor.changes) {
        this.#capture(change.path, change)
        if (change.movePath) this.#capture(change.movePath, { ...change, action: 'add' })
      }
    }
    if (descriptor.kind !== 'command') return
    // Some agents keep one shell, in which "cd" lasts; others begin anew with each command.
    const last = pathsInCommand(descriptor.command, this.#shellFolder)
    const own = pathsInCommand(descriptor.command, path.resolve(this.start.cwd, descriptor.cwd ?? ''))
    if (!isOfSubagent) this.#shellFolder = last.folder
    if (READING.has(descriptor.intent?.action ?? '')) return
    for (const file of new Set([...own.paths, ...last.paths])) {
      // Of these most are no files that the command writes, so nothing is said about those left out.
      const relative = this.#relative(file)
      if (relative !== undefined && !this.#isSensitive(relative)) this.#capture(file, undefined, this.#isLate(file))
    }
  }

  /** The turn is over, or never was one. */
  stop(): void {
    this.#folderStart?.stop()
  }

  /** The agent's own diff of all that the turn has changed so far. */
  noteNativeDiff(data: unknown): void {
    if (!isRecord(data)) return
    const { turnId, diff, cwd, isComplete } = data
    if (typeof turnId !== 'string' || typeof diff !== 'string' || typeof cwd !== 'string') return
    if (this.providerTurnId !== null && this.providerTurnId !== turnId) return
    this.providerTurnId = turnId
    const reasons = new Set<IncompleteReason>(isComplete === false ? ['provider-diff-conflict'] : [])
    const kept = this.#withoutRefusedFiles(diff, reasons)
    const isTooLarge = Buffer.byteLength(kept) > TURN_CHANGE_SET_MAX_DIFF_BYTES
    if (isTooLarge) reasons.add('diff-too-large')
    this.#nativeDiff = { cwd, text: isTooLarge ? '' : kept, reasons }
  }

  /**
   * All changes as one patch, and the folder in which its paths begin. The agent's own diff only counts as it is when no
   * tool has named a file: it lacks what commands have changed.
   */
  async buildPatch(): Promise<{ readonly cwd: string; readonly text: string }> {
    await this.#mendLateFiles()
    const native = this.#nativeDiff
    if (native && this.#files.size === 0) {
      for (const reason of native.reasons) this.reasons.add(reason)
      return native
    }
    if (native) await this.#addFilesOf(native)
    return { cwd: this.start.cwd, text: await this.#buildCapturedPatch() }
  }

  /** Some files only the agent's own diff names, such as those that its subagents have changed. */
  async #addFilesOf({ cwd, text, reasons }: NativeDiff): Promise<void> {
    // Each file is compared with what it is now, so it doesn't matter whether the changes add up.
    for (const reason of reasons) if (reason !== 'provider-diff-conflict') this.reasons.add(reason)
    for (const { path: name, oldPath, status, hunks } of parseGitDiffs(text, { source: 'commit' })) {
      const add = (file: string, before: TextFile) => {
        const absolutePath = path.resolve(cwd, file)
        const relative = this.#relative(absolutePath)
        if (relative === undefined) this.reasons.add('outside-workspace')
        else if (!this.#files.has(relative)) {
          this.#files.set(relative, { absolutePath, path: relative, before, isLate: false })
        }
      }
      // A command may have changed a file since, so that the diff fits no more. What a tool has named is known anyway.
      const isKnown = this.#files.has(this.#relative(path.resolve(cwd, oldPath ?? name)) ?? '')
      if (isKnown || status === 'added') {
        add(name, NO_FILE)
        continue
      }
      // There may be hundreds, and others wait for the host.
      await new Promise(setImmediate)
      const now = readTextFileForCapture(path.resolve(cwd, name), MAX_CAPTURE_FILE_BYTES)
      const before = 'text' in now ? applyHunks(now.text, hunks, true) : null
      if (before === null) this.reasons.add('refusal' in now ? now.refusal : 'read-failed')
      else add(oldPath ?? name, { exists: true, text: before, mode: ('mode' in now && now.mode) || 0o100644 })
      if (oldPath !== null && oldPath !== name) add(name, NO_FILE)
    }
  }

  #withoutRefusedFiles(diff: string, reasons: Set<IncompleteReason>): string {
    const blocks = splitGitDiffs(diff)
    if (blocks.length === 0) return diff
    const isKept = (block: string) => {
      const [file, ...others] = parseGitDiffs(block, { source: 'commit' })
      const names = file ? [file.path, ...(file.oldPath === null ? [] : [file.oldPath])] : []
      if (!file || others.length > 0 || !names.every(isSafeRelativePath)) {
        reasons.add('outside-workspace')
        return false
      }
      if (!names.some(this.#isSensitive)) return true
      reasons.add('sensitive-file')
      return false
    }
    return blocks.filter(isKept).join('')
  }

  #relative(file: string): string | undefined {
    return this.#roots.map((root) => relativeWithin(root, file)).find((relative) => relative !== undefined)
  }

  /** Whether its command may have changed it already. */
  #isLate(file: string): boolean {
    if (!TELLS_LATE.has(this.start.provider)) return false
    const stat = fs.statSync(file, { throwIfNoEntry: false })
    const since = Math.max(this.createdAt, Date.now() - TELL_LIMIT_MS) - CLOCK_SLACK_MS
    return !stat || (stat.isFile() && Math.max(stat.mtimeMs, stat.ctimeMs) >= since)
  }

  async #mendLateFiles(): Promise<void> {
    const late = [...this.#files.values()].filter(({ isLate }) => isLate)
    if (!late.length) return
    const paths = late.map(({ absolutePath }) => absolutePath)
    const then = await this.#readTurnStart(this.start, paths).catch((): Awaited<ReturnType<ReadTurnStart>> => new Map())
    for (const file of late) {
      const known = then.get(file.absolutePath)
      const saved = known ? { exists: true, ...known } : known === null ? NO_FILE : undefined
      const before = saved ?? this.#folderStart?.find(file.absolutePath)
      if (before) this.#files.set(file.path, { ...file, before })
      // What was written before anybody has read it stays as it is, and the user hears that something does.
      else if ('refusal' in file.before || file.before.exists) this.reasons.add('read-failed')
    }
  }

  #capture(file: string, change?: FileChange, isLate = false): void {
    const absolutePath = path.resolve(this.start.cwd, file)
    const relative = this.#relative(absolutePath)
    if (relative === undefined) this.reasons.add('outside-workspace')
    else if (this.#isSensitive(relative)) this.reasons.add('sensitive-file')
    else if (!this.#files.has(relative)) {
      const read = readTextFileForCapture(absolutePath, MAX_CAPTURE_IO_BYTES - this.#readBytes)
      if ('text' in read) this.#readBytes += Buffer.byteLength(read.text)
      const before = change && 'text' in read ? stateBefore(change, read) : read
      if (!before) this.reasons.add('read-failed')
      else this.#files.set(relative, { absolutePath, path: relative, before, isLate })
    }
  }

  async #buildCapturedPatch(): Promise<string> {
    let patch = ''
    for (const { absolutePath, path: relative, before: first } of this.#files.values()) {
      // Comparing takes a moment for each file, and others wait for the host.
      await new Promise(setImmediate)
      if (!isRealTargetInsideWorkspace(this.start.cwd, absolutePath)) {
        this.reasons.add('outside-workspace')
        continue
      }
      const last = readTextFileForCapture(absolutePath, MAX_CAPTURE_IO_BYTES - this.#readBytes)
      if ('text' in last) this.#readBytes += Buffer.byteLength(last.text)
      // Where a folder has taken the place of a file, or the other way round, that file is gone or new.
      const now = 'text' in first && isFolder(last) ? NO_FILE : last
      const before = isFolder(first) && 'text' in now && now.exists ? NO_FILE : first
      if ('refusal' in before) {
        // A folder's files speak for themselves, unless there were too many.
        const isTold = before.look === FOLDER && [...this.#files.keys()].some((file) => file.startsWith(`${relative}/`))
        if (lookOf(absolutePath) !== before.look && !isTold) this.reasons.add(before.refusal)
        continue
      }
      if ('refusal' in now) {
        this.reasons.add(now.refusal)
        continue
      }
      const isSame = before.exists === now.exists && before.text === now.text
      if (isSame) continue
      const filePatch = createCapturedFilePatch(relative, before, now)
      if (Buffer.byteLength(patch) + Buffer.byteLength(filePatch) > TURN_CHANGE_SET_MAX_DIFF_BYTES) {
        this.reasons.add('diff-too-large')
        break
      }
      patch += filePatch
    }
    return patch
  }
}

function readTextFileForCapture(file: string, budget: number): TextFile | RefusedFile {
  const refuse = (refusal: IncompleteReason): RefusedFile => ({ refusal, look: lookOf(file) })
  try {
    const stat = fs.statSync(file, { throwIfNoEntry: false })
    // A link that leads nowhere is there, but has no text.
    if (!stat) return isThere(file) ? refuse('read-failed') : NO_FILE
    if (!stat.isFile()) return refuse('read-failed')
    if (stat.size > MAX_CAPTURE_FILE_BYTES) return refuse('file-too-large')
    if (stat.size > budget) return refuse('diff-too-large')
    return { exists: true, text: decoder.decode(fs.readFileSync(file)), mode: stat.mode }
  } catch (error) {
    if (errorCode(error) === 'ENOTDIR') return NO_FILE
    return refuse(errorCode(error) === 'ERR_ENCODING_INVALID_ENCODED_DATA' ? 'binary-file' : 'read-failed')
  }
}

const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

const isThere = (file: string) => fs.lstatSync(file, { throwIfNoEntry: false }) !== undefined

/** How everything looks that is no file. A folder would change with each file in it. */
const FOLDER = 'no file'
const isFolder = (file: TextFile | RefusedFile) => 'look' in file && file.look === FOLDER

const NO_FILE: TextFile = { exists: false, text: '', mode: null }

/** Changes with the file. */
function lookOf(file: string): string {
  try {
    const stat = fs.statSync(file, { throwIfNoEntry: false })
    if (!stat) return 'missing'
    return stat.isFile() ? `${stat.ino} ${stat.size} ${stat.mtimeMs}` : FOLDER
  } catch {
    return 'unreadable'
  }
}
