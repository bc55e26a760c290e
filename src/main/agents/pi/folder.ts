import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { isWithin } from '@marnu/host-files/places'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { askForPrograms, type FolderJudgement, type FolderTrust } from '../shared/folderTrust'
import { readRegularFile } from '../shared/readRegularFile'
import { ContentMarks } from './contentMarks'

interface FolderState extends Pick<FolderJudgement, 'verdict' | 'wasAllowedBefore'> {
  readonly programs: readonly FolderProgram[]
  /** Where the answer is kept. */
  readonly root: string
}

/** What a project can make pi run and follow, in its ".pi" folder. Whoever wrote that may not be the user. */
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
    let state = this.#judged ?? this.#judge()
    while (state.verdict === 'unknown') {
      const isTrusted = await askForPrograms(this.#trust, { workingDir: this.#workingDir, ...state }, ask)
      this.#wasAsked = true
      if (!isTrusted) return false
      // What has changed while the user was thinking about it was not seen.
      state = this.#judge()
    }
    return state.verdict === 'allowed'
  }

  #judge(): FolderState {
    let hasUnread = false
    const programs = readProjectPrograms(this.#workingDir, (file, isLarge) => {
      const mark = isLarge ? this.#marks.ofTimes(file) : this.#marks.of(file)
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
/** Where pi installs the packages of a project. */
const NPM_FOLDER = 'npm/node_modules'
const COMMAND_SETTINGS = ['npmCommand', 'shellPath', 'shellCommandPrefix']
/** Only pi reads them, and by itself it wouldn't without being told to. What several agents read is nothing of its own. */
const INSTRUCTIONS = ['skills', 'prompts', 'SYSTEM.md', 'APPEND_SYSTEM.md']

const FROM_GIT = /^\s*(?:git|https?|ssh):/i

/** What tells one content of a file or a folder from another. */
type MarkOf = (file: string, isLarge?: boolean) => string

/** Extensions, packages and servers that pi would start, commands that it would use, and instructions for it. */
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
  // They are asked about once, and not with each word that changes in them.
  const instructions = (name: string, command: string, source: string): FolderProgram => ({
    kind: 'instructions',
    name,
    command,
    source,
  })
  return [
    ...namesIn(path.join(project, 'extensions')).map((name) =>
      extension(workingDir, path.join(project, 'extensions', name), `${PROJECT_FOLDER}/extensions`, markOf),
    ),
    ...entriesOf(settings.extensions).map((entry) =>
      extension(workingDir, placeOf(project, textFor(entry)), `${PROJECT_FOLDER}/settings.json`, markOf),
    ),
    ...entriesOf(settings.packages).map((entry) => {
      // One in the project can change like an extension.
      const marks = packagePlaces(project, textFor(isRecord(entry) ? entry.source : entry)).map((place) =>
        markOf(place),
      )
      return helper('package', [textFor(entry), ...marks.map((mark) => `#${mark}`)].join(' '))
    }),
    // What the packages need lies beside them.
    ...(entriesOf(settings.packages).length && fs.existsSync(path.join(project, NPM_FOLDER))
      ? [helper('package', `${PROJECT_FOLDER}/${NPM_FOLDER} #${markOf(path.join(project, NPM_FOLDER), true)}`)]
      : []),
    ...COMMAND_SETTINGS.flatMap((name) => (settings[name] === undefined ? [] : helper(name, textFor(settings[name])))),
    ...Object.entries(isRecord(mcpServers) ? mcpServers : {}).map(
      ([name, server]): FolderProgram => ({
        kind: 'mcp_server',
        name,
        command: commandLine(server),
        source: `${PROJECT_FOLDER}/mcp.json`,
      }),
    ),
    ...INSTRUCTIONS.filter((name) => isFilled(path.join(project, name))).map((name) =>
      instructions(name, `${PROJECT_FOLDER}/${name}`, PROJECT_FOLDER),
    ),
    ...['skills', 'prompts'].flatMap((name) =>
      entriesOf(settings[name]).map((entry) => instructions(name, textFor(entry), `${PROJECT_FOLDER}/settings.json`)),
    ),
  ]
}

/** Named with a mark of its content: a changed extension is another program. */
function extension(workingDir: string, file: string, source: string, markOf: MarkOf): FolderProgram {
  const name = path.relative(workingDir, file) || file
  return { kind: 'helper', name: 'extension', command: `${name} #${markOf(file)}`, source }
}

/** Where pi looks for what its settings name. */
function placeOf(project: string, entry: string): string {
  const place = entry.trim().replace(/^~(?=$|\/)/, () => os.homedir())
  try {
    return path.resolve(project, place.startsWith('file://') ? fileURLToPath(place) : place)
  } catch {
    return path.resolve(project, place) // Such an address leads nowhere.
  }
}

/** What is there of a package. One from elsewhere isn't fetched when the project has brought it along. */
function packagePlaces(project: string, source: string): readonly string[] {
  const [, name] = (source.startsWith('npm:') && /^(@?[^@]+)/.exec(source.slice(4).trim())) || []
  const places = [
    placeOf(project, source),
    ...(name ? [path.join(project, NPM_FOLDER, name)] : []),
    ...(FROM_GIT.test(source) ? [path.join(project, 'git')] : []),
  ]
  // The project as a whole changes with all that is done in it.
  return places.filter((place) => !isWithin(place, project) && fs.existsSync(place))
}

/** What can't be reached, pi can't read either. */
const isFilled = (place: string) => fs.existsSync(place) && (fs.statSync(place).isFile() || namesIn(place).length > 0)

function namesIn(folder: string): string[] {
  try {
    return fs.readdirSync(folder).sort()
  } catch {
    return [] // Most projects have none.
  }
}

export function readRecord(file: string): JsonRecord {
  try {
    return parseJsonRecord(readRegularFile(file).replace(/^\uFEFF/, '')) ?? {}
  } catch {
    return {} // Most projects have none.
  }
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** pi checks no forms: it takes a text sign by sign, and still knows older ones. */
function entriesOf(value: unknown): readonly unknown[] {
  if (value === undefined || value === null) return []
  return Array.isArray(value) || typeof value === 'string' ? [...value] : [value]
}

const textFor = (value: unknown) => (typeof value === 'string' ? value : String(JSON.stringify(value)))

function commandLine(server: unknown): string {
  if (!isRecord(server)) return textFor(server)
  const { command, args, url, ...more } = server
  const line = [command, ...listOf(args), url].filter((part) => typeof part === 'string').join(' ')
  if (!line) return textFor(server)
  return Object.keys(more).length ? `${line} ${JSON.stringify(more)}` : line
}
