import { groupBy } from '@marnu/maker-shared/groupBy'
import { baseName } from '@marnu/maker-shared/paths'
import type { TextKey } from '@marnu/maker-shared/texts'
import type { CommandIntent } from '@marnu/maker-shared/toolCalls/commandIntents'
import type { Translate } from '../../../texts'
import type { ToolActivity } from './activities'
import { type FileDiff, fileDiffs } from './fileDiffs'
import { isFailedCall, readToolCall } from './toolCalls'

/** A few words on what was done, with the lines that it added and removed. */
export interface Phrase {
  readonly text: string
  readonly added?: number
  readonly removed?: number
  readonly isFailed?: boolean
}

type Category = 'edit' | 'command' | 'web' | 'agent' | 'tool' | 'plan' | 'read' | 'search' | 'list'

/** What weighs most comes first. */
const ORDER: readonly Category[] = ['edit', 'command', 'agent', 'web', 'tool', 'read', 'search', 'list', 'plan']

const SEVERAL = {
  command: 'chat.work.ranCommands',
  web: 'chat.work.usedWeb',
  agent: 'chat.work.ranAgents',
  tool: 'chat.work.usedTools',
  plan: 'chat.work.plan',
  read: 'chat.work.readFiles',
  search: 'chat.work.searchedTimes',
  list: 'chat.work.listedFolders',
} as const satisfies Record<Exclude<Category, 'edit'>, TextKey>

/** One line on a whole group of work. */
export function summarizeWork(activities: readonly ToolActivity[], t: Translate): readonly Phrase[] {
  const byCategory = groupBy(activities, categoryOf)
  return ORDER.flatMap((category): readonly Phrase[] => {
    const list = byCategory.get(category) ?? []
    const [first] = list
    if (!first) return []
    if (category === 'edit')
      return [
        editPhrase(
          list.flatMap(({ call }) => diffsOf(call)),
          t,
        ),
      ]
    const phrase = describeActivity({ ...first, status: 'done' }, t)
    const readKeys = new Set(
      list.map((one) => (one.exploration?.kind === 'read' && one.exploration.readKey) || one.key),
    )
    const count = category === 'read' ? readKeys.size : list.length
    if (count === 1) return [{ ...phrase, isFailed: list.some(({ call }) => isFailedCall(call)) }]
    return [{ text: t(SEVERAL[category], { count }) }]
  })
}

/** What weighs most in a group of work. */
export function mainCategory(activities: readonly ToolActivity[]): Category | undefined {
  const found = new Set(activities.map(categoryOf))
  return ORDER.find((category) => found.has(category))
}

/** One line on one activity. */
export function describeActivity(activity: ToolActivity, t: Translate): Phrase {
  const { call, status, intentOverride } = activity
  const { descriptor } = readToolCall(call.message)
  const running = status === 'running'
  const say = (done: TextKey, doing: TextKey, target = ''): Phrase => ({ text: t(running ? doing : done, { target }) })
  const intent = intentOverride ?? (descriptor.kind === 'command' ? descriptor.intent : undefined)
  switch (descriptor.kind) {
    case 'file':
      if (descriptor.action === 'read') return say('chat.work.read', 'chat.work.reading', baseName(descriptor.filePath))
      return running
        ? { text: t('chat.work.editing', { target: baseName(descriptor.filePath) }) }
        : editPhrase(fileDiffs(descriptor), t)
    case 'fileChange':
      return editPhrase(fileDiffs(descriptor), t)
    case 'search':
      return say('chat.work.searched', 'chat.work.searching', descriptor.pattern)
    case 'list':
      return listPhrase(descriptor.path, running, t)
    case 'command':
      return commandPhrase(descriptor.command, intent, running, t)
    case 'web':
      return descriptor.action === 'search'
        ? say('chat.work.webSearched', 'chat.work.webSearching', descriptor.target)
        : say('chat.work.webRead', 'chat.work.webReading', hostName(descriptor.target))
    case 'agent':
      return say('chat.work.agent', 'chat.work.agent', descriptor.title)
    case 'plan':
      return { text: t('chat.work.plan') }
    case 'generic': {
      const name = readable(descriptor.name)
      return say(
        'chat.work.used',
        'chat.work.using',
        descriptor.server ? `${readable(descriptor.server)}: ${name}` : name,
      )
    }
  }
}

function commandPhrase(command: string, intent: CommandIntent | undefined, running: boolean, t: Translate): Phrase {
  const target = intent?.target ?? ''
  if (intent?.action === 'read') return { text: t(running ? 'chat.work.reading' : 'chat.work.read', { target }) }
  if (intent?.action === 'search')
    return { text: t(running ? 'chat.work.searching' : 'chat.work.searched', { target }) }
  if (intent?.action === 'list') return listPhrase(target, running, t)
  const shown = command.trim().replace(/^cd\s+\S+\s*&&\s*/, '')
  const known = intent && Object.hasOwn(INTENT_TEXTS, intent.action) ? INTENT_TEXTS[intent.action] : undefined
  if (known && !isShortCommand(shown) && !running) return { text: t(known, { target }) }
  return { text: t(running ? 'chat.work.running' : 'chat.work.ran', { target: shown.split('\n', 1)[0] ?? '' }) }
}

function listPhrase(path: string | undefined, running: boolean, t: Translate): Phrase {
  const target = baseName(path || '.')
  if (target === '.') return { text: t(running ? 'chat.work.listingHere' : 'chat.work.listedHere') }
  return { text: t(running ? 'chat.work.listing' : 'chat.work.listed', { target }) }
}

/** A command that is its own best description. */
export function isShortCommand(command: string): boolean {
  return command.length <= 60 && !command.trim().includes('\n')
}

/** What a long command did; a short one speaks for itself. */
const INTENT_TEXTS: Readonly<Record<string, TextKey>> = {
  test: 'chat.intent.test',
  lint: 'chat.intent.lint',
  typecheck: 'chat.intent.typecheck',
  checkFormatting: 'chat.intent.lint',
  checkSyntax: 'chat.intent.checkSyntax',
  build: 'chat.intent.build',
  install: 'chat.intent.install',
  verify: 'chat.intent.verify',
  runScript: 'chat.work.ran',
  runNodeScript: 'chat.intent.script',
  runPerlScript: 'chat.intent.script',
  runPythonScript: 'chat.intent.script',
  parseJson: 'chat.intent.inspect',
  queryDatabase: 'chat.intent.queryDatabase',
  inspect: 'chat.intent.inspect',
  inspectRepository: 'chat.intent.inspectRepository',
  inspectEnvironment: 'chat.intent.inspectEnvironment',
  showVersion: 'chat.intent.inspectEnvironment',
  gitStatus: 'chat.intent.inspectRepository',
  gitDiff: 'chat.intent.inspectRepository',
  gitLog: 'chat.intent.inspectRepository',
  gitShow: 'chat.intent.inspectRepository',
  gitBranch: 'chat.intent.inspectRepository',
  gitAdd: 'chat.intent.modifyRepository',
  gitCommit: 'chat.intent.commit',
  gitPush: 'chat.intent.push',
  gitPull: 'chat.intent.modifyRepository',
  gitCheckout: 'chat.intent.modifyRepository',
  gitStash: 'chat.intent.modifyRepository',
  modifyRepository: 'chat.intent.modifyRepository',
  ghPrCreate: 'chat.intent.createPullRequest',
  ghPrRead: 'chat.intent.readGithub',
  ghPrChecks: 'chat.intent.readGithub',
  ghIssueRead: 'chat.intent.readGithub',
  ghRunRead: 'chat.intent.readGithub',
  ghApiQuery: 'chat.intent.readGithub',
  ghSearch: 'chat.intent.readGithub',
  ghRepoList: 'chat.intent.readGithub',
  ghRepoView: 'chat.intent.readGithub',
  ghApiMutation: 'chat.intent.changeGithub',
  ghPrChange: 'chat.intent.changeGithub',
  ghPrMerge: 'chat.intent.changeGithub',
  ghIssueCreate: 'chat.intent.changeGithub',
  ghIssueChange: 'chat.intent.changeGithub',
  ghRunChange: 'chat.intent.changeGithub',
}

function editPhrase(diffs: readonly FileDiff[], t: Translate): Phrase {
  const files = new Set(diffs.map(({ path }) => path))
  const [first] = diffs
  const added = diffs.reduce((sum, diff) => sum + diff.added, 0)
  const removed = diffs.reduce((sum, diff) => sum + diff.removed, 0)
  if (!first || files.size > 1) return { text: t('chat.work.editedFiles', { count: files.size }), added, removed }
  const target = baseName(first.path)
  const isOnly = diffs.length === 1
  if (isOnly && first.action === 'delete') return { text: t('chat.work.deleted', { target }), removed }
  if (isOnly && first.action === 'write') return { text: t('chat.work.wrote', { target }), added, removed }
  return { text: t('chat.work.edited', { target }), added, removed }
}

export function categoryOf({ call, exploration }: ToolActivity): Category {
  if (exploration) return exploration.kind
  const { kind } = readToolCall(call.message).descriptor
  if (kind === 'file' || kind === 'fileChange') return 'edit'
  return kind === 'generic' ? 'tool' : kind
}

function diffsOf({ message }: ToolActivity['call']): readonly FileDiff[] {
  return fileDiffs(readToolCall(message).descriptor)
}

function hostName(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : address
}

/** "create_issue" is "create issue". */
function readable(name: string): string {
  return name.replace(/[_-]+/g, ' ').trim()
}
