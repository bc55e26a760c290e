import fs from 'node:fs'
import path from 'node:path'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { askForPrograms, type FolderJudgement, type FolderTrust } from '../shared/folderTrust'
import { ContentMarks } from './contentMarks'

interface FolderState extends Pick<FolderJudgement, 'verdict' | 'wasAllowedBefore'> {
  readonly programs: readonly FolderProgram[]
  /** Where the answer is kept. */
  readonly root: string
}

/** What a project can make pi run, in its ".pi" folder. Whoever wrote that may not be the user. */
export class PiFolder {
  readonly #workingDir: string
  readonly #trust: FolderTrust
  readonly #marks = new ContentMarks()
  /** The user was asked for the process of now. */
  #wasAsked = false
  /** Just now. A process that starts in the same moment need not look through all extensions once more. */
  #judged: FolderState | undefined

  constructor(workingDir: string, trust: FolderTrust) {
    this.#workingDir = workingDir
    this.#trust = trust
  }

  /** pi may not start here before the user has answered. */
  mustAsk(): boolean {
    this.#judged = this.#judge()
    setImmediate(() => {
      this.#judged = undefined
    })
    return this.#judged.verdict === 'unknown'
  }

  isTrusted(): boolean {
    return this.#judge().verdict === 'allowed'
  }

  /** True when pi may load what the project brings along. To be asked for each process. */
  async open(ask: (request: InteractionRequest) => Promise<InteractionDecision>): Promise<boolean> {
    this.#wasAsked = false
    const { verdict, ...question } = this.#judged ?? this.#judge()
    if (verdict !== 'unknown') return verdict === 'allowed'
    const isTrusted = await askForPrograms(this.#trust, { workingDir: this.#workingDir, ...question }, ask)
    this.#wasAsked = true
    return isTrusted
  }

  #judge(): FolderState {
    let hasUnread = false
    const programs = readProjectPrograms(this.#workingDir, (file) => {
      const mark = this.#marks.of(file)
      hasUnread ||= mark === undefined
      return mark ?? 'too-large'
    })
    // Other agents remember their own answers for the same folder.
    const root = path.join(path.resolve(this.#workingDir), PROJECT_FOLDER)
    const { verdict, wasAllowedBefore } = this.#trust.judge(root, programs)
    // Nobody can tell whether it is still what was allowed.
    const isStale = verdict === 'allowed' && hasUnread && !this.#wasAsked
    return { programs, root, wasAllowedBefore, verdict: isStale ? 'unknown' : verdict }
  }
}

const PROJECT_FOLDER = '.pi'
const COMMAND_SETTINGS = ['npmCommand', 'shellPath', 'shellCommandPrefix']

/** What tells one content of a file or a folder from another. */
type MarkOf = (file: string) => string

/** Extensions, packages and servers that pi would start, and commands that it would use. */
export function readProjectPrograms(workingDir: string, markOf: MarkOf = () => ''): FolderProgram[] {
  const project = path.join(workingDir, PROJECT_FOLDER)
  const settings = readRecord(path.join(project, 'settings.json'))
  const { mcpServers } = readRecord(path.join(project, 'mcp.json'))
  const helper = (name: string, command: string): FolderProgram => ({
    kind: 'helper',
    name,
    command,
    source: `${PROJECT_FOLDER}/settings.json`,
  })
  return [
    ...namesIn(path.join(project, 'extensions')).map((name) =>
      extension(workingDir, path.join(project, 'extensions', name), `${PROJECT_FOLDER}/extensions`, markOf),
    ),
    ...listOf(settings.extensions)
      .filter((entry) => typeof entry === 'string')
      .map((entry) => extension(workingDir, path.resolve(project, entry), `${PROJECT_FOLDER}/settings.json`, markOf)),
    ...listOf(settings.packages).map((entry) => helper('package', textFor(entry))),
    ...COMMAND_SETTINGS.flatMap((name) => (settings[name] === undefined ? [] : helper(name, textFor(settings[name])))),
    ...Object.entries(isRecord(mcpServers) ? mcpServers : {}).map(
      ([name, server]): FolderProgram => ({
        kind: 'mcp_server',
        name,
        command: commandLine(server),
        source: `${PROJECT_FOLDER}/mcp.json`,
      }),
    ),
  ]
}

/** Named with a mark of its content: a changed extension is another program. */
function extension(workingDir: string, file: string, source: string, markOf: MarkOf): FolderProgram {
  const name = path.relative(workingDir, file) || file
  return { kind: 'helper', name: 'extension', command: `${name} #${markOf(file)}`, source }
}

function namesIn(folder: string): string[] {
  try {
    return fs.readdirSync(folder).sort()
  } catch {
    return [] // Most projects have none.
  }
}

function readRecord(file: string): JsonRecord {
  try {
    return parseJsonRecord(fs.readFileSync(file, 'utf8').replace(/^\uFEFF/, '')) ?? {}
  } catch {
    return {} // Most projects have none.
  }
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
const textFor = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

function commandLine(server: unknown): string {
  if (!isRecord(server)) return textFor(server)
  const { command, args, url, ...more } = server
  const line = [command, ...listOf(args), url].filter((part) => typeof part === 'string').join(' ')
  if (!line) return textFor(server)
  return Object.keys(more).length ? `${line} ${JSON.stringify(more)}` : line
}
