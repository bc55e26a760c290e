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
  to: number
}

/**
 * When the tools of a turn ran that can change files. What has changed at another time is the work of somebody else: the
 * user goes on writing while an agent thinks.
 */
export class WritingTimes {
  readonly #spans: Span[] = []

  get hasBegun(): boolean {
    return this.#spans.length > 0
  }

  begin(toolUseId: string | undefined, from: number): void {
    if (!this.#spans.some((span) => span.toolUseId === toolUseId && span.from <= from)) {
      this.#spans.push({ toolUseId, from, to: Number.POSITIVE_INFINITY })
    }
  }

  end(toolUseId: string): void {
    for (const span of this.#spans) if (span.toolUseId === toolUseId) span.to = Math.min(span.to, Date.now())
  }

  /** Whether the last change of a file fell into one of them. Of a file that is gone nobody knows when that was. */
  holdLastChangeOf(file: string): boolean {
    if (!this.hasBegun) return false
    const stat = lookAt(file)
    if (!stat) return true
    const time = Math.max(stat.mtimeMs, stat.ctimeMs)
    return this.#spans.some(({ from, to }) => from <= time && time <= to)
  }
}

function lookAt(file: string): fs.Stats | undefined {
  try {
    return fs.lstatSync(file, { throwIfNoEntry: false })
  } catch {
    return undefined // a file stands where its folder was
  }
}
