import fs from 'node:fs'
import type { ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'

/** Commands that are known to write nothing. */
const READING: ReadonlySet<string> = new Set([
  ...['read', 'list', 'search', 'inspect', 'parseJson', 'showCurrentDirectory'],
  ...['inspectRepository', 'gitStatus', 'gitDiff', 'gitLog', 'gitShow', 'gitBranch', 'gitAdd', 'gitPush'],
  ...['inspectEnvironment', 'showVersion', 'findProgram', 'ghAuthStatus', 'ghPrRead', 'ghPrChecks'],
])
/** Tools of the agents themselves that change no files of the project. */
const HARMLESS: ReadonlySet<string> = new Set([
  ...['AskUserQuestion', 'EnterPlanMode', 'ExitPlanMode', 'Skill', 'ToolSearch', 'SendMessage'],
  ...['BashOutput', 'KillShell', 'KillBash', 'TaskOutput', 'TaskStop', 'ListMcpResourcesTool', 'ReadMcpResourceTool'],
])

/** Whether a tool can change files. What the subagents do that it starts, their own tools tell. */
export function mayWrite(tool: ToolDescriptor): boolean {
  if (tool.kind === 'file') return tool.action !== 'read'
  if (tool.kind === 'command') return !READING.has(tool.intent?.action ?? '')
  if (tool.kind === 'generic') return tool.server !== undefined || !HARMLESS.has(tool.name)
  return tool.kind === 'fileChange'
}

interface Span {
  readonly toolUseId: string | undefined
  readonly from: number
  /** Without what was added because file systems write down times that lie a little back. */
  begunAt: number
  /** It has waited for the user's leave. */
  hasWaited?: true
  to: number
}

/** While a tool works for longer, the user saves files, too. */
const OWN_TIME_MS = 15_000

/** So exact are the times of files on most systems. */
const TICK_MS = 20

/** "unclear": the user may have done it as well. */
export type Writer = 'turn' | 'unclear' | 'other'

/**
 * When the tools of a turn ran that can change files. What has changed at another time is the work of somebody else: the
 * user goes on writing while an agent thinks.
 */
export class WritingTimes {
  readonly #spans: Span[] = []
  #leftAt: number | undefined

  get hasBegun(): boolean {
    return this.#spans.length > 0
  }

  begin(toolUseId: string | undefined, from: number, begunAt: number): void {
    if (!this.#spans.some((span) => span.toolUseId === toolUseId && span.from <= from)) {
      this.#spans.push({ toolUseId, from, begunAt, to: Number.POSITIVE_INFINITY })
    }
  }

  /** What was begun goes on beside the turn, and nobody tells when it writes. */
  leaveRunning(): void {
    this.#leftAt ??= Date.now()
  }

  /** Only now the tool may do its work. */
  allow(toolUseId: string): void {
    for (const span of this.#spans) {
      if (span.toolUseId === toolUseId) Object.assign(span, { begunAt: Date.now(), hasWaited: true })
    }
  }

  end(toolUseId: string): void {
    for (const span of this.#spans) if (span.toolUseId === toolUseId) span.to = Math.min(span.to, Date.now())
  }

  /** Whether the last change of a file fell into one of them. */
  holdLastChangeOf(file: string): boolean {
    return this.whoChanged(file) !== 'other'
  }

  /** Who has changed a file last. Of one that is gone nobody knows when that was. */
  whoChanged(file: string, isNamed = false): Writer {
    if (!this.hasBegun) return 'other'
    const stat = lookAt(file)
    const time = stat && Math.max(stat.mtimeMs, stat.ctimeMs)
    const spans = this.#spans.filter(({ from, to }) => time === undefined || (from <= time && time <= to))
    if (isNamed && spans.length) return 'turn'
    const isLeft = this.#leftAt !== undefined && (time === undefined || time >= this.#leftAt)
    const isShared = isLeft || !spans.every(isShort)
    const isOwn = (span: Span) => {
      const isExact = isShared || span.hasWaited
      return isShort(span) && (!isExact || (time === undefined ? !isShared : time >= span.begunAt - TICK_MS))
    }
    if (time === undefined ? spans.every(isOwn) : spans.some(isOwn)) return 'turn'
    return spans.length || isLeft ? 'unclear' : 'other'
  }
}

/** What works on when its turn has ended does so beside the user. */
const isShort = ({ toolUseId, begunAt, to }: Span) =>
  toolUseId === undefined ? Date.now() - begunAt <= OWN_TIME_MS : to - begunAt <= OWN_TIME_MS

function lookAt(file: string): fs.Stats | undefined {
  try {
    return fs.lstatSync(file, { throwIfNoEntry: false })
  } catch {
    return undefined // a file stands where its folder was
  }
}
