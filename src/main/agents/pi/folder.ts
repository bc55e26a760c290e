import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { findRepository, isWithin, realPath } from '@marnu/host-files/places'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { AgentHomes } from '../pastSessions/types'
import { ContentMarks } from '../shared/contentMarks'
import { type FolderContents, FolderGate } from '../shared/folderGate'
import { FolderReader, statsOf, unreadPrograms } from '../shared/folderReader'
import { findCanonicalGitRoot, foldersUpToRoot } from '../shared/folderRoots'
import type { FolderTrust } from '../shared/folderTrust'
import { findGitPrograms, type GitPrograms, gitVariables } from '../shared/gitPrograms'
import type { HostFolder } from '../shared/hostFolder'
import { readRegularFile } from '../shared/readRegularFile'
import { strangeTexts } from '../shared/strangeTexts'
import { PI_GLOBAL_CONTEXT_FILE_NAMES as CONTEXT_NAMES } from './globalContext'
import { type OwnExtensions, readOwnExtensions } from './ownExtensions'

export interface PiFolderContents extends FolderContents {
  readonly git: GitPrograms
  readonly hasStrangeTexts: boolean
}

/** What a process gets of the folder, and of what the user has added to pi. */
export interface PiFolderAccess {
  /** pi may load what the project brings along. */
  readonly isTrusted: boolean
  /** Keep git from running what the folder names. */
  readonly variables: Readonly<Record<string, string>>
  /** Its instructions lead to something that the user keeps to themselves. */
  readonly hidesInstructions: boolean
  /** The user's own. */
  readonly extensions: readonly string[]
}

export interface PiFolderOptions {
  readonly workingDir: string
  readonly trust: Pick<FolderTrust, 'judge' | 'allow' | 'refuse' | 'leaveOut'>
  /** Where it lies, if not on this computer. Nothing of the user's own is loaded there. */
  readonly onHost?: HostFolder<PiFolderContents> | undefined
  readonly homes: Pick<AgentHomes, 'user' | 'pi'>
  /** It only reads: nothing is loaded, and nobody is asked. */
  readonly isReview?: boolean
}

type Ask = (request: InteractionRequest) => Promise<InteractionDecision>

/** What a project can make pi run and follow, in its ".pi" folder. Whoever wrote that may not be the user. */
export class PiFolder {
  readonly #options: PiFolderOptions
  readonly #marks = new ContentMarks()
  readonly #gate: FolderGate<PiFolderContents>
  readonly #own: FolderGate<OwnExtensions>

  constructor(options: PiFolderOptions) {
    const { workingDir, trust, homes, onHost } = options
    this.#options = options
    this.#gate = new FolderGate({ workingDir, trust, read: () => onHost?.contents ?? this.#read() })
    this.#own = new FolderGate({
      workingDir: homes.pi,
      trust,
      read: () => (onHost ? NO_EXTENSIONS : readOwnExtensions(homes.pi)),
    })
  }

  mustAsk(): boolean {
    return !this.#options.isReview && (this.#gate.mustAsk() || this.#own.mustAsk())
  }

  isTrusted(): boolean {
    return this.#gate.isTrusted()
  }

  /** Whether another process is needed: something new has come, or the user has taken an answer back. */
  hasChanged({ isTrusted, extensions }: PiFolderAccess): boolean {
    if (this.#options.isReview) return false
    return this.#gate.hasLost(isTrusted) || this.#own.hasLost(extensions.length > 0)
  }

  /** To be asked for each process. */
  async open(ask: Ask): Promise<PiFolderAccess> {
    if (this.#options.isReview) return this.access
    await this.look()
    const folder = await this.#gate.open(async (request) => {
      const answer = await ask(request)
      await this.look()
      return answer
    })
    return accessTo(folder, await this.#own.open(ask))
  }

  /** On this computer each judgement looks anew. What lies on a host is as it was when somebody looked. */
  async look(): Promise<void> {
    await this.#options.onHost?.look()
  }

  /** As it was answered, for a process that starts beside another one. */
  get access(): PiFolderAccess {
    const [folder, own] = [this.#gate.judge(), this.#own.judge()]
    const mayLoad = !this.#options.isReview
    return accessTo(
      { ...folder, isTrusted: mayLoad && folder.verdict === 'allowed' },
      { ...own, isTrusted: mayLoad && own.verdict === 'allowed' },
    )
  }

  #read(): PiFolderContents {
    return readPiFolder(this.#options, this.#marks)
  }
}

/** What lies there for pi. The marks are kept from one look to the next. */
export function readPiFolder(
  { workingDir, homes }: Pick<PiFolderOptions, 'workingDir'> & { readonly homes: Pick<AgentHomes, 'user'> },
  marks = new ContentMarks(),
): PiFolderContents {
  const reader = new FolderReader()
  const folder = realPath(path.resolve(workingDir))
  const nameOf = (file: string) => path.relative(folder, file) || file
  const root = findCanonicalGitRoot(folder) ?? folder
  const checkout = findRepository(folder) ?? folder
  let hasUnread = false
  const markOf: MarkOf = (file, isLarge) => {
    const mark = isLarge ? marks.ofTimes(file) : marks.of(file)
    hasUnread ||= mark === undefined
    return mark ?? 'too-large'
  }
  const own = readProjectPrograms(workingDir, markOf, reader)
  const git = findGitPrograms(reader, folder, realPath(homes.user))
  const strange = strangeTexts(contextFiles(folder, checkout), [checkout, root], nameOf)
  return {
    // Other agents remember their own answers for the same folder. What git runs is the same for all.
    root: path.join(path.resolve(workingDir), PROJECT_FOLDER),
    otherRoots: [root],
    programs: [...git.programs, ...own, ...strange, ...unreadPrograms(reader, nameOf)],
    hasUnread: hasUnread || reader.unread.length > 0,
    git,
    hasStrangeTexts: strange.length > 0,
  }
}

const NO_EXTENSIONS: OwnExtensions = { root: '', programs: [], hasUnread: false, extensions: [] }

type Opened<Contents> = Contents & { readonly isTrusted: boolean }

const accessTo = (
  { isTrusted, git, hasStrangeTexts }: Opened<PiFolderContents>,
  own: Opened<OwnExtensions>,
): PiFolderAccess => ({
  isTrusted,
  variables: isTrusted ? {} : gitVariables(git.without, {}),
  hidesInstructions: !isTrusted && hasStrangeTexts,
  extensions: own.isTrusted ? own.extensions : [],
})

/** The instructions that pi finds from the folder upwards. What lies above all repositories the user has put there. */
const contextFiles = (folder: string, checkout: string): readonly string[] =>
  foldersUpToRoot(folder, checkout).flatMap((at) => {
    const places = CONTEXT_NAMES.map((name) => path.join(at, name))
    return places.find((file) => statsOf(file)?.isFile()) ?? []
  })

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
export function readProjectPrograms(
  workingDir: string,
  markOf: MarkOf = () => '',
  reader = new FolderReader(),
): FolderProgram[] {
  const project = path.join(workingDir, PROJECT_FOLDER)
  const read = (name: string) => parseRecord(reader.text(path.join(project, name)))
  const settings = read('settings.json')
  const { mcpServers } = read('mcp.json')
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
    ...reader
      .names(path.join(project, 'extensions'))
      .map((name) =>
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
    ...INSTRUCTIONS.filter((name) => isFilled(reader, path.join(project, name))).map((name) =>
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
const isFilled = (reader: FolderReader, place: string) => statsOf(place)?.isFile() || reader.names(place).length > 0

const parseRecord = (text = '') => parseJsonRecord(text.replace(/^\uFEFF/, '')) ?? {}

export function readRecord(file: string): JsonRecord {
  try {
    return parseRecord(readRegularFile(file))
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
