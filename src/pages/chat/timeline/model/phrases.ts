/*
 * Turns what an agent did with its tools into short translated lines, one for a single activity or
 * a few for a whole group of work. For a group, calls without a fault are sorted into categories
 * and told in order of weight, and faulty calls follow with their state. Each activity is worded
 * by the kind of its tool descriptor, and commands and searches share wording, so a command whose
 * intent is a search reads like a search tool. Names, commands and patterns come from the agent,
 * so phrases holding them pass through `visible` before they leave this module.
 */
import { groupBy } from '@marnu/maker-shared/groupBy'
import { baseName } from '@marnu/maker-shared/paths'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { TextKey } from '@marnu/maker-shared/texts'
import type { CommandIntent } from '@marnu/maker-shared/toolCalls/commandIntents'
import type { ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { visibleText } from '../../../common/visibleText'
import type { Translate } from '../../../texts'
import type { ToolActivity } from './activities'
import { type FileDiff, toolCallDiffs } from './fileDiffs'
import { describePluginTool } from './pluginPhrases'
import { readable } from './readable'
import { type CallFault, faultOf, readToolCall, type ToolCall } from './toolCalls'

/** A few words on what was done, with the lines that it added and removed. */
export interface Phrase {
  readonly text: string
  /** The part of the text that is code. */
  readonly code?: string
  /**
   * Set only by `editPhrase`. A lone deletion carries `removed` without `added`, and a file edit
   * that still runs has neither.
   */
  readonly added?: number
  readonly removed?: number
  /** Told behind the text. */
  readonly state?: CallFault
}

/**
 * `edit` covers both the `file` and `fileChange` descriptors, and `tool` stands for `generic`; the
 * other names are also descriptor kinds or exploration kinds.
 */
type Category = 'edit' | 'command' | 'web' | 'agent' | 'tool' | 'plan' | 'read' | 'search' | 'list'

/** What weighs most comes first. */
const ORDER: readonly Category[] = ['edit', 'command', 'agent', 'web', 'tool', 'read', 'search', 'list', 'plan']

/** The server of the app's own through which agents use plug-ins. */
const PLUGIN_SERVER = 'marnu'

/**
 * Texts for a category with more than one entry. `edit` is left out because `editPhrase` words any
 * number of files, and `satisfies` makes a new category without a text a compile error.
 */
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

/** One line on a whole group of work: what was done, then what was not. */
export function summarizeWork(activities: readonly ToolActivity[], t: Translate): readonly Phrase[] {
  // Calls with a fault are kept out here, or they would be told as done; `summarizeFaults` tells
  // them at the end instead.
  const byCategory = groupBy(
    activities.filter(({ call }) => !faultOf(call)),
    categoryOf,
  )
  // Walking `ORDER` and not the map fixes the order of the lines, whatever came first in the work.
  // A category without activities gives no line.
  const done = ORDER.flatMap((category): readonly Phrase[] => {
    const list = byCategory.get(category) ?? []
    const [first] = list
    if (!first) return []
    // All edits go into one phrase, so the line counts of several calls add up. Returning here
    // also narrows `category` to the keys of `SEVERAL`.
    if (category === 'edit') {
      const diffs = list.flatMap(({ call }) => toolCallDiffs(call))
      return [visible(editPhrase(diffs, t))]
    }
    // Reads count by what was read, not by how often: two reads with the same `readKey` and one
    // without any give 2. An activity without a `readKey` counts by its own key.
    const readKeys = new Set(
      list.map((one) => (one.exploration?.kind === 'read' && one.exploration.readKey) || one.key),
    )
    const count = category === 'read' ? readKeys.size : list.length
    // A count of 1 names the thing itself, even when one file was read three times. The status is
    // forced to `done` because a summary tells of finished work, which also passes by the wording
    // for running calls and for those that wait for permission.
    return [count === 1 ? describeActivity({ ...first, status: 'done' }, t) : { text: t(SEVERAL[category], { count }) }]
  })
  return [...done, ...summarizeFaults(activities, t)]
}

/**
 * Each text takes the number of calls and the list of their names. A new `CallFault` without an
 * entry here doesn't compile.
 */
const FAULT_COUNTS = {
  failed: 'chat.work.countFailed',
  refused: 'chat.work.countRefused',
  stopped: 'chat.work.countStopped',
  'not-run': 'chat.work.countNotRun',
  'cut-off': 'chat.work.countUnfinished',
} as const satisfies Record<CallFault, TextKey>

/**
 * Up to two faulty calls get a line each; from three on, there is one line for each kind of fault.
 */
const MAX_NAMED_FAULTS = 2
/**
 * The most names that one fault line lists before it ends in an ellipsis.
 */
const MAX_LISTED = 4

/**
 * Keyed by call, so that a call with several activities is told once, at the place of its first
 * activity but worded by its last. The number of calls, not of activities, decides between single
 * lines and counts.
 */
function summarizeFaults(activities: readonly ToolActivity[], t: Translate): readonly Phrase[] {
  // A command can have several activities.
  const calls = new Map(activities.filter(({ call }) => faultOf(call)).map((activity) => [activity.call, activity]))
  if (calls.size <= MAX_NAMED_FAULTS) {
    return [...calls].map(([call, activity]) => {
      // Set again here because `phraseOf` leaves the state out for subagents, and without it their
      // line in a summary wouldn't tell of the fault.
      const state = faultOf(call)
      return { ...describeActivity(activity, t), ...(state && { state }) }
    })
  }
  // Only calls with a fault are in the map, so the fallback merely satisfies the type.
  const byFault = groupBy([...calls.keys()], (call) => faultOf(call) ?? 'failed')
  return [...byFault].map(([fault, failed]) => {
    // The count is of calls, the names are of distinct things: six failed calls named a, b, a, c,
    // d, e give the count 6 and the names "a, b, c, d …".
    const names = [...new Set(failed.map((call) => nameActivity(call, t).text))]
    const shown = names.slice(0, MAX_LISTED).join(', ') + (names.length > MAX_LISTED ? ' …' : '')
    return visible({ text: t(FAULT_COUNTS[fault], { count: failed.length, names: shown }) })
  })
}

/** What weighs most in a group of work. */
export function mainCategory(activities: readonly ToolActivity[]): Category | undefined {
  // Faulty calls count here too, unlike in `summarizeWork`. An empty list gives undefined.
  const found = new Set(activities.map(categoryOf))
  return ORDER.find((category) => found.has(category))
}

/** One line on one activity. */
export const describeActivity = (activity: ToolActivity, t: Translate): Phrase => visible(phraseOf(activity, t))

/** Names and commands come from the agent: nothing in them may hide a part of the line. */
const visible = ({ text, code, ...rest }: Phrase): Phrase => ({
  ...rest,
  text: visibleText(text),
  ...(code && { code: visibleText(code) }),
})

/**
 * Returns raw text from the agent, so callers go through `describeActivity`. The order of the
 * checks matters: waiting for permission comes first, then a fault, and only then the wording for
 * done or doing.
 */
function phraseOf(activity: ToolActivity, t: Translate): Phrase {
  const { call, status, intentOverride } = activity
  const { descriptor, input } = readToolCall(call.message)
  const running = status === 'running'
  // What still waits for permission does nothing yet.
  if (running && call.message.agentMeta?.awaitsPermission === true) return nameActivity(call, t)
  // A call that still runs isn't asked for a fault, so it keeps its wording for work under way.
  const state = running ? undefined : faultOf(call)
  // Subagents tell on a line of their own what has become of them.
  if (state && descriptor.kind !== 'agent') return { ...nameActivity(call, t), state }
  const say = (done: TextKey, doing: TextKey, target = ''): Phrase => ({ text: t(running ? doing : done, { target }) })
  // One command can stand for several activities, each with an override of its own, which
  // therefore wins over the intent of the whole command. Only the `command` case uses it.
  const intent = intentOverride ?? (descriptor.kind === 'command' ? descriptor.intent : undefined)
  switch (descriptor.kind) {
    case 'file':
      if (descriptor.action === 'read') return say('chat.work.read', 'chat.work.reading', baseName(descriptor.filePath))
      // Line counts are told only once the edit is done.
      return running
        ? { text: t('chat.work.editing', { target: baseName(descriptor.filePath) }) }
        : editPhrase(toolCallDiffs(call), t)
    case 'fileChange':
      return editPhrase(toolCallDiffs(call), t)
    case 'search':
      return searchPhrase(descriptor.pattern, descriptor.path, running, t)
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
      // Plug-in tools bring their own wording for both states; any other generic tool falls back
      // to its server and name.
      const work = pluginWork(descriptor, input, t)
      if (work) return { text: running ? work.doing : work.done }
      return say('chat.work.used', 'chat.work.using', toolTitle(descriptor))
    }
  }
}

/** What an activity is about, without saying that it was done. */
function nameActivity({ message }: ToolCall, t: Translate): Phrase {
  const { descriptor, input } = readToolCall(message)
  switch (descriptor.kind) {
    case 'command': {
      const text = shownCommand(descriptor.command)
      return { text, code: text }
    }
    case 'file':
      return { text: baseName(descriptor.filePath) }
    case 'fileChange':
      return { text: descriptor.changes.map(({ fileName }) => fileName).join(', ') }
    case 'search':
      return searchPhrase(descriptor.pattern, descriptor.path, false, t)
    case 'list':
      return listPhrase(descriptor.path, false, t)
    case 'web':
      return { text: descriptor.action === 'search' ? descriptor.target : hostName(descriptor.target) }
    case 'agent':
      return { text: descriptor.title }
    case 'plan':
      return { text: t('chat.work.plan') }
    case 'generic':
      return { text: pluginWork(descriptor, input, t)?.title ?? toolTitle(descriptor) }
  }
}

/** Undefined for what has nothing to do with plug-ins. */
const pluginWork = (
  { name, server }: ToolDescriptor & { readonly kind: 'generic' },
  input: JsonRecord,
  t: Translate,
) => (server === PLUGIN_SERVER ? describePluginTool(name, input, t) : undefined)

/**
 * With a server, `create_issue` on `my-tracker` becomes "my tracker: create issue".
 */
function toolTitle({ name, server }: { readonly name: string; readonly server?: string }): string {
  return server ? `${readable(server)}: ${readable(name)}` : readable(name)
}

/** The first line, without the way to the folder that it runs in. */
function shownCommand(command: string): string {
  return withoutFolder(command).split('\n', 1)[0] ?? ''
}

/**
 * Strips one leading `cd`, and only where the path has no spaces: `cd /app && npm test` becomes
 * `npm test`, while `cd "my app" && npm test` stays whole.
 */
const withoutFolder = (command: string) => command.trim().replace(/^cd\s+\S+\s*&&\s*/, '')

/**
 * Reads, searches and lists are told as such, however long the command is. Any other command shows
 * its first line as code, unless it is done, too long or multi-line, and its intent has a text.
 */
function commandPhrase(command: string, intent: CommandIntent | undefined, running: boolean, t: Translate): Phrase {
  const target = intent?.target ?? ''
  if (intent?.action === 'read') return { text: t(running ? 'chat.work.reading' : 'chat.work.read', { target }) }
  if (intent?.action === 'search') return searchPhrase(target, intent.path, running, t)
  if (intent?.action === 'list') return listPhrase(target, running, t)
  const shown = withoutFolder(command)
  // `Object.hasOwn` keeps an action such as `constructor` from finding an inherited member instead
  // of a text.
  const known = intent && Object.hasOwn(INTENT_TEXTS, intent.action) ? INTENT_TEXTS[intent.action] : undefined
  // The length is measured without the leading `cd`, so a long folder path alone doesn't hide a
  // short command behind a general text.
  if (known && !isShortCommand(shown) && !running) return { text: t(known, { target }) }
  const code = shownCommand(command)
  return { text: t(running ? 'chat.work.running' : 'chat.work.ran', { target: code }), code }
}

function searchPhrase(pattern: string, path: string | undefined, running: boolean, t: Translate): Phrase {
  // A missing or empty path counts as the current folder, which the line doesn't name. While the
  // search runs, the place is left out as well.
  const place = baseName(path || '.')
  const text =
    running || place === '.'
      ? t(running ? 'chat.work.searching' : 'chat.work.searched', { target: pattern })
      : t('chat.work.searchedIn', { target: pattern, place })
  return { text, code: pattern }
}

function listPhrase(path: string | undefined, running: boolean, t: Translate): Phrase {
  const target = baseName(path || '.')
  if (target === '.') return { text: t(running ? 'chat.work.listingHere' : 'chat.work.listedHere') }
  return { text: t(running ? 'chat.work.listing' : 'chat.work.listed', { target }) }
}

/** Whether the line on a command shows all of it: not what it looked for, and not without the folder that it went to. */
export function isToldWhole({ command, intent, actions }: ToolDescriptor & { readonly kind: 'command' }): boolean {
  // For these the line tells the target of the intent and not the command, so the command itself
  // would be lost to the reader.
  const isRetold = actions.length > 0 || /^(read|search|list)$/.test(intent?.action ?? '')
  // The last comparison fails when a `cd` or further lines were cut off. `cd /app && ls` is short,
  // but its line shows only `ls`, so it isn't told whole.
  return !isRetold && isShortCommand(command) && shownCommand(command) === command.trim()
}

/** A command that is its own best description. */
function isShortCommand(command: string): boolean {
  // Sixty characters still count as short. Only a line break inside the command makes it long, not
  // one at its end.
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

/**
 * Several diffs can touch one file, so files are counted by path while lines are summed over all
 * diffs: +3 −1 and +2 −0 on one file give one "edited" phrase with +5 −1. No diffs at all give the
 * phrase for several files with a count of 0.
 */
function editPhrase(diffs: readonly FileDiff[], t: Translate): Phrase {
  const files = new Set(diffs.map(({ path }) => path))
  const [first] = diffs
  const added = diffs.reduce((sum, diff) => sum + diff.added, 0)
  const removed = diffs.reduce((sum, diff) => sum + diff.removed, 0)
  if (!first || files.size > 1) return { text: t('chat.work.editedFiles', { count: files.size }), added, removed }
  const target = baseName(first.path)
  // Deleting or writing is told only for a single diff; with more on the same file, "edited"
  // covers their mix.
  const isOnly = diffs.length === 1
  if (isOnly && first.action === 'delete') return { text: t('chat.work.deleted', { target }), removed }
  if (isOnly && first.action === 'write') return { text: t('chat.work.wrote', { target }), added, removed }
  return { text: t('chat.work.edited', { target }), added, removed }
}

export function categoryOf({ call, exploration }: ToolActivity): Category {
  // An exploration decides before the tool does, so a command that explores counts by what it
  // explored and not as a command.
  if (exploration) return exploration.kind
  const { kind } = readToolCall(call.message).descriptor
  if (kind === 'file' || kind === 'fileChange') return 'edit'
  return kind === 'generic' ? 'tool' : kind
}

function hostName(address: string): string {
  return URL.canParse(address) ? new URL(address).hostname : address
}
