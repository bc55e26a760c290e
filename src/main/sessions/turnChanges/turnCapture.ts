import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { AgentEventData } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { IncompleteReason } from '@marnu/maker-shared/channels'
import { parseGitDiffs, splitGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { isRecord } from '@marnu/maker-shared/records'
import {
  classifyToolDescriptor,
  type FileChange,
  type ToolDescriptor,
} from '@marnu/maker-shared/toolCalls/toolDescriptors'
import type { OwnerWork } from '../../foundation/ownerWork'
import { timeLimit } from '../../foundation/timeLimit'
import type { FileBefore, TurnFiles } from '../../foundation/turnFiles'
import { untilAborted } from '../../foundation/untilAborted'
import { applyHunks } from './applyHunks'
import { stateBefore } from './beforeImage'
import { FOLDER, isFolder, lookOf, NO_FILE, type RefusedFile, readTextFileForCapture, textFileOf } from './capturedFile'
import { pathsInCommand } from './commandPaths'
import { createCapturedFilePatch, type TextFile } from './filePatch'
import { FolderStart } from './folderStart'
import {
  MAX_CAPTURE_FILE_BYTES,
  MAX_CAPTURE_IO_BYTES,
  MAX_TURN_FILES,
  TURN_CHANGE_SET_MAX_DIFF_BYTES,
  TURN_FILES_LIMIT_MS,
} from './limits'
import { isRealTargetInsideWorkspace, isSafeRelativePath, realTargetOf, relativeWithin } from './workspacePaths'
import { mayWrite, WritingTimes } from './writingTimes'

/** They run commands without waiting for the host: what it reads then may be what the command has written. */
const TELLS_LATE: ReadonlySet<AgentKind> = new Set(['codex'])

/** File systems write down times that lie a little back. */
const CLOCK_SLACK_MS = 1000
/** The host hears of a command at most so long after it has begun. What was written before is not its work. */
const TELL_LIMIT_MS = 5000

/** What the repository tells of a turn that has ended; undefined when nobody has kept its files. */
export type ReadTurnFiles = (turn: Pick<CaptureStart, 'sessionId' | 'anchorClientId'>) => Promise<TurnFiles | undefined>

const SKIPPED: Readonly<Record<string, IncompleteReason>> = {
  'sensitive-path': 'sensitive-file',
  'large-file': 'file-too-large',
}

type NotedTool = Pick<AgentEventData['tool_use'], 'toolUseId' | 'toolName' | 'input'>

/** What a path stands for that must not be kept; undefined for an ordinary file. */
export type DetectSensitivePath = (path: string) => string | undefined

interface CapturedFile {
  readonly absolutePath: string
  /** Below the working directory, with forward slashes. */
  readonly path: string
  readonly before: TextFile | RefusedFile
  /** The turn may have changed it before somebody has read it. */
  readonly isLate: boolean
  /** Then nothing else tells what it was. */
  readonly isGuess: boolean
  /** Only a command names it, or only the repository leads to it: the user may have changed it. */
  readonly foundBy?: 'command' | 'repository'
}

export interface TurnPatch {
  /** In which its paths begin. */
  readonly cwd: string
  readonly text: string
  /** A patch for each file that the user may have changed as well. */
  readonly unclear: readonly string[]
}

/** What goes on when a command has ended. */
const LEAVES_RUNNING = /(?:^|[^&<>|])&(?=[\s)]|$)/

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
  readonly agentKind: AgentKind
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
  readonly #readTurnFiles: ReadTurnFiles
  readonly #times = new WritingTimes()
  /** Tools may have changed files that nobody has looked at before. */
  #isUnwatched = false
  #hasLeftRunning = false

  constructor(
    start: CaptureStart,
    detectSensitivePath: DetectSensitivePath,
    readTurnFiles: ReadTurnFiles = async () => undefined,
  ) {
    this.start = start
    this.#readTurnFiles = readTurnFiles
    this.#isSensitive = (file) => detectSensitivePath(file) !== undefined
    this.#shellFolder = path.resolve(start.cwd)
    this.#roots = [...new Set([path.resolve(start.cwd), realPath(path.resolve(start.cwd))])]
    if (TELLS_LATE.has(start.agentKind)) {
      const isSensitive = (file: string) => this.#isSensitive(this.#relative(file) ?? file)
      this.#folderStart = new FolderStart({ folder: start.cwd, startedAt: this.createdAt, isSensitive })
    }
  }

  /** Whether it has used a tool that can change files. */
  get hasWritten(): boolean {
    return this.#times.hasBegun || Boolean(this.#nativeDiff?.text)
  }

  /**
   * Agents report a tool before it runs, and wait for the host's leave. So the file is read at once, before anything
   * else happens.
   */
  noteTool({ toolUseId, toolName, input }: NotedTool, isOfSubagent = false): void {
    this.#folderStart?.stop()
    const tool = classifyToolDescriptor(toolName, input)
    const tellsLate = TELLS_LATE.has(this.start.agentKind)
    const heardAt = Date.now()
    const begin = () => {
      const since = Math.max(this.createdAt, heardAt - (tellsLate ? TELL_LIMIT_MS : 0))
      if (!mayWrite(tool)) return
      this.#times.begin(toolUseId, since - CLOCK_SLACK_MS, tellsLate ? since : heardAt)
      const isLeft = input.run_in_background === true || (tool.kind === 'command' && LEAVES_RUNNING.test(tool.command))
      if (!isLeft) return
      this.#hasLeftRunning = true
      this.#times.leaveRunning()
    }
    // What such a command has written already is its work, too.
    if (tellsLate && tool.kind === 'command') begin()
    if (tool.kind === 'file' && tool.action !== 'read') this.#capture(tool.filePath)
    if (tool.kind === 'fileChange') {
      for (const change of tool.changes) {
        this.#capture(change.path, change)
        if (change.movePath) this.#capture(change.movePath, { ...change, action: 'add' })
      }
    }
    if (tool.kind === 'generic' && mayWrite(tool)) this.#isUnwatched = true
    if (tool.kind === 'command') this.#captureNamed(tool, isOfSubagent)
    begin()
  }

  #captureNamed(tool: Extract<ToolDescriptor, { kind: 'command' }>, isOfSubagent: boolean): void {
    // Some agents keep one shell, in which "cd" lasts; others begin anew with each command.
    const folder = path.resolve(this.start.cwd, tool.cwd ?? '')
    const own = pathsInCommand(tool.command, folder)
    const last = folder === this.#shellFolder ? own : pathsInCommand(tool.command, this.#shellFolder)
    if (!isOfSubagent) this.#shellFolder = last.folder
    if (!mayWrite(tool)) return
    if (!own.areAll) this.#isUnwatched = true
    for (const file of new Set([...own.paths, ...last.paths])) {
      const relative = this.#relative(file)
      // Of these most are no files that the command writes, so nothing is said about those left out.
      if (relative === undefined) continue
      if (!this.#isSensitive(relative)) this.#capture(file, undefined, 'command')
      else if (!this.#files.has(relative)) {
        const before = { refusal: 'sensitive-file', look: lookOf(file) } as const
        this.#files.set(relative, { absolutePath: file, path: relative, before, isLate: false, isGuess: false })
      }
    }
  }

  /** The user has let the tool do its work. */
  noteAllowed(toolUseId: string): void {
    this.#times.allow(toolUseId)
  }

  /** The tool has done its work. What it has left running goes on. */
  noteToolEnd(toolUseId: string): void {
    this.#times.end(toolUseId)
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
  async buildPatch(): Promise<TurnPatch> {
    await this.#addTurnFiles()
    const native = this.#nativeDiff
    if (native && this.#files.size === 0) {
      for (const reason of native.reasons) this.reasons.add(reason)
      return { ...native, unclear: [] }
    }
    if (native) await this.#addFilesOf(native)
    return { cwd: this.start.cwd, ...(await this.#buildCapturedPatch()) }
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
          this.#files.set(relative, { absolutePath, path: relative, before, isLate: false, isGuess: false })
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

  /** What the repository knows of the turn: also what no tool has named, such as the work of a formatter. */
  async #addTurnFiles(): Promise<void> {
    const kept = this.hasWritten ? await this.#findTurnFiles() : undefined
    if (!kept && (this.#hasLeftRunning || this.#isUnwatched)) this.reasons.add('no-savepoint')
    const captured = new Map([...this.#files.values()].map((file) => [realTargetOf(file.absolutePath) ?? '', file]))
    const late = [...captured].filter(([, { isLate }]) => isLate)
    // Of what git can't tell now, the user hears below.
    const same = new Set(await kept?.listSame(late.map(([real]) => real)).catch(() => []))
    const before = new Map<string, TextFile | undefined>()
    const found = kept ? this.#listOwn(kept, captured) : []
    await kept?.read([...late.map(([real]) => real), ...found], (file, then) =>
      before.set(file, this.#keepBefore(then)),
    )
    for (const [real, file] of late) {
      const then = before.get(real) ?? (file.isGuess ? this.#folderStart?.find(file.absolutePath) : undefined)
      if (then) this.#files.set(file.path, { ...file, before: then })
      else if (same.has(real)) this.#files.delete(file.path)
      // What was written before anybody has read it stays as it is, and the user hears that something does.
      else if (file.isGuess && ('refusal' in file.before || file.before.exists)) this.reasons.add('read-failed')
    }
    for (const file of found) {
      const [relative, then] = [this.#relative(file), before.get(file)]
      if (!before.has(file)) this.reasons.add('read-failed')
      if (relative === undefined || !then) continue
      const found = { absolutePath: file, path: relative, before: then, foundBy: 'repository' } as const
      this.#files.set(relative, { ...found, isLate: false, isGuess: false })
    }
  }

  async #findTurnFiles(): Promise<TurnFiles | undefined> {
    try {
      return await untilAborted(this.#readTurnFiles(this.start), timeLimit(TURN_FILES_LIMIT_MS))
    } catch {
      return undefined // the user hears that more may have changed
    }
  }

  /** Files of which only the repository knows that the turn has changed them. */
  #listOwn({ changed, skipped }: TurnFiles, captured: ReadonlyMap<string, CapturedFile>): readonly string[] {
    const isOwn = (file: string) => !captured.has(file) && this.#times.holdLastChangeOf(file)
    for (const { path: file, reason } of skipped) {
      if (this.#times.holdLastChangeOf(file)) this.reasons.add(SKIPPED[reason] ?? 'read-failed')
    }
    const own = changed.filter((file) => {
      if (!isOwn(file)) return false
      const relative = this.#relative(file)
      if (relative !== undefined && !this.#isSensitive(relative)) return true
      this.reasons.add(relative === undefined ? 'outside-workspace' : 'sensitive-file')
      return false
    })
    if (own.length > MAX_TURN_FILES) this.reasons.add('diff-too-large')
    return own.slice(0, MAX_TURN_FILES)
  }

  #keepBefore(then: FileBefore | null): TextFile | undefined {
    if (then === null) return NO_FILE
    this.#readBytes += then.bytes.length
    try {
      if (this.#readBytes <= MAX_CAPTURE_IO_BYTES) return textFileOf(then.bytes, then.mode)
      this.reasons.add('diff-too-large')
    } catch {
      this.reasons.add('binary-file')
    }
    return undefined
  }

  #capture(file: string, change?: FileChange, foundBy?: 'command'): void {
    const absolutePath = path.resolve(this.start.cwd, file)
    const relative = this.#relative(absolutePath)
    if (relative === undefined) this.reasons.add('outside-workspace')
    else if (this.#isSensitive(relative)) this.reasons.add('sensitive-file')
    else if (!this.#files.has(relative)) {
      const read = readTextFileForCapture(absolutePath, MAX_CAPTURE_IO_BYTES - this.#readBytes)
      if ('text' in read) this.#readBytes += Buffer.byteLength(read.text)
      const before = change && 'text' in read ? stateBefore(change, read) : read
      // A change that was told late is the last one in any case.
      const isLate = change ? this.#times.hasBegun : this.#times.holdLastChangeOf(absolutePath)
      const known = before ?? { refusal: 'read-failed', look: 'unknown' }
      const file = {
        absolutePath,
        path: relative,
        before: known,
        isLate: isLate || !before,
        isGuess: foundBy === 'command' && isLate && TELLS_LATE.has(this.start.agentKind),
      }
      this.#files.set(relative, { ...file, ...(foundBy && { foundBy }) })
    } else if (!foundBy) {
      const { foundBy: _, ...known } = this.#files.get(relative) as CapturedFile
      this.#files.set(relative, known)
    }
  }

  async #buildCapturedPatch(): Promise<Omit<TurnPatch, 'cwd'>> {
    let text = ''
    let size = 0
    const unclear: string[] = []
    for (const { absolutePath, path: relative, before: first, foundBy } of this.#files.values()) {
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
      size += Buffer.byteLength(filePatch)
      if (size > TURN_CHANGE_SET_MAX_DIFF_BYTES) {
        this.reasons.add('diff-too-large')
        break
      }
      const isOwn = !foundBy || this.#times.whoChanged(absolutePath, foundBy === 'command') === 'turn'
      if (!isOwn) unclear.push(filePatch)
      else text += filePatch
    }
    return { text, unclear }
  }
}
