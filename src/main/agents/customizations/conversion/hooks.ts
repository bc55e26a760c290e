/*
 * Plans the merge of one agent's hooks into the settings of the other, along with the scripts they
 * run. `convertHooks` reads both settings first, then has `copyHookScripts` find out which scripts
 * the target will have. Only with those names can `moveScripts` decide which paths in a command
 * may change, so that order matters. `addHooks` picks the hooks that both agents understand and
 * passes their commands through the `move` callback. What the target already holds is kept, and
 * new groups go behind it.
 */
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { ConversionNote } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { errorText } from '../../../foundation/errorCode'
import { parseObject, toJson } from './mcp'
import type { ProjectFiles } from './project'
import { type Conversion, type Direction, failed, type PlannedFile, skipped } from './types'

/** Both agents tell of these. */
const EVENTS = new Set([
  'PreToolUse',
  'PermissionRequest',
  'PostToolUse',
  'PreCompact',
  'PostCompact',
  'SessionStart',
  'SessionEnd',
  'UserPromptSubmit',
  'SubagentStart',
  'SubagentStop',
  'Stop',
  'Interrupt',
])
/** What a hook says, for both. One that says more would do something else without it. */
const FIELDS = new Set(['type', 'command', 'timeout', 'statusMessage', 'async'])
const MAX_SCRIPTS = 200

/**
 * Both paths are relative to the project and written with forward slashes, since `moveScripts`
 * also looks for the scripts folder as plain text within commands.
 */
interface HookPlaces {
  readonly settings: string
  readonly scripts: string
}

const PLACES: Readonly<Record<'claude' | 'codex', HookPlaces>> = {
  claude: { settings: '.claude/settings.json', scripts: '.claude/hooks' },
  codex: { settings: '.codex/hooks.json', scripts: '.codex/hooks' },
}

/** The hooks of one agent for the other, added to those that it has, with the scripts that they run. */
export function convertHooks(project: ProjectFiles, direction: Direction): Conversion {
  const [from, to] = direction === 'to-codex' ? [PLACES.claude, PLACES.codex] : [PLACES.codex, PLACES.claude]
  let offered: JsonRecord
  try {
    offered = hooksIn(parseObject(project.readText(project.pathOf(from.settings))))
  } catch (error) {
    return failed('customizations.conversion.details.sourceUnreadable', errorText(error))
  }
  const target = project.pathOf(to.settings)
  // The raw text is kept next to the parsed settings: it goes into the plan as `before`, where
  // null marks a file that is new.
  let before: string | null
  let settings: JsonRecord
  try {
    before = project.readText(target)
    settings = parseObject(before)
  } catch (error) {
    return failed('customizations.conversion.details.targetJson', errorText(error))
  }
  const scripts = copyHookScripts(project, from.scripts, to.scripts)
  // For Codex, `$CLAUDE_PROJECT_DIR/.claude/hooks/check.sh` first becomes
  // `$CLAUDE_PROJECT_DIR/.codex/hooks/check.sh` if that script is carried over, and then
  // `$PWD/.codex/hooks/check.sh`. For Claude, only the path changes.
  const move = (command: string) => {
    const moved = moveScripts(command, project, { from: from.scripts, to: to.scripts, names: scripts.names })
    if (direction === 'to-claude') return moved
    // The variable is exported where a script may still read it: the command still points below
    // `.claude/`, or it runs a moved script while at least one of the carried scripts mentions the
    // variable.
    const mayUseVariable = moved.includes('.claude/') || (moved !== command && scripts.useVariable)
    return (mayUseVariable ? `export ${VARIABLE}="$PWD"; ` : '') + moved.replace(VARIABLE_IN_COMMAND, () => '$PWD')
  }
  const { added, notes } = addHooks(offered, hooksIn(settings), move)
  // Counts the added matcher groups; a group counts once, however many commands it holds.
  const hooks = Object.values(added).flat().length
  const allNotes = [...notes, ...scripts.notes]
  // Scripts alone are enough to go on. The settings file is then left out of the plan.
  if (!hooks && !scripts.files.length) return skipped('customizations.conversion.details.existing', allNotes)
  // A shallow copy, so that `settings` keeps its own record. Groups of the same event are joined,
  // with the existing ones first.
  const merged = { ...hooksIn(settings) }
  for (const [event, groups] of Object.entries(added)) merged[event] = [...listOf(merged[event]), ...groups]
  // The content holds the whole settings file, other keys included, while the page is shown only
  // the added hooks, redacted.
  const config: PlannedFile = {
    path: target,
    content: toJson({ ...settings, hooks: merged }),
    before,
    shown: redactSensitiveText(toJson({ hooks: added })),
  }
  return {
    // The scripts come first: a hook never names one that isn't there yet.
    files: [...scripts.files, ...(hooks ? [config] : [])],
    notes: allNotes,
    outcome: {
      status: 'success',
      detail: {
        key: 'customizations.conversion.details.hooksAdded',
        values: { hooks, scripts: scripts.files.length },
      },
    },
  }
}

/** Those that are there already stay as they are. The names are those that the other agent will find as they are here. */
function copyHookScripts(project: ProjectFiles, from: string, to: string) {
  const files: PlannedFile[] = []
  const notes: ConversionNote[] = []
  const names: string[] = []
  let useVariable = false
  for (const name of project.filesBelow(from, MAX_SCRIPTS)) {
    const source = project.pathOf(path.join(from, name))
    const target = project.pathOf(path.join(to, name))
    try {
      const bytes = project.readBytes(source)
      if (!bytes) continue
      // An identical script needs no copy, but its name is still listed, so commands may point to
      // it. One that differs is kept and its name left out, so commands go on using the source's
      // script.
      const existing = project.readBytes(target)
      if (existing && !bytes.equals(existing)) {
        notes.push({ reason: 'already-there', name: `${to}/${name}` })
        continue
      }
      names.push(name)
      // One flag for all scripts: a single one that mentions the variable sets it for every moved
      // command.
      useVariable ||= bytes.includes(VARIABLE)
      if (existing) continue
      // A zero byte is taken as a sign of binary content, for which no text is shown.
      const shown = bytes.includes(0) ? null : redactSensitiveText(bytes.toString('utf8'))
      files.push({ path: target, content: bytes, before: null, shown, isExecutable: project.isExecutable(source) })
    } catch {
      notes.push({ reason: 'unreadable', name: `${from}/${name}` })
    }
  }
  return { files, notes, names, useVariable }
}

/**
 * Works through the hooks one by one, so a group with one unfit hook still passes on its others.
 * Each unfit hook leaves a note, and a group with none left is dropped.
 */
function addHooks(offered: JsonRecord, existing: JsonRecord, move: (command: string) => string) {
  const notes: ConversionNote[] = []
  const added: Record<string, JsonRecord[]> = {}
  for (const [event, groups] of Object.entries(offered)) {
    for (const group of listOf(groups).filter(isRecord)) {
      const hooks = listOf(group.hooks).filter(isRecord)
      const fitting = hooks.filter((hook) => EVENTS.has(event) && isCommand(hook))
      for (const hook of hooks.filter((one) => !fitting.includes(one))) notes.push(noteOf(event, hook))
      if (!fitting.length) continue
      const matcher = textOf(group.matcher)
      // A timeout is rounded up to at least 1: 0.5 becomes 1 and 2.3 becomes 3. One that isn't a
      // number is left out.
      const converted = {
        ...(matcher && { matcher }),
        hooks: fitting.map(({ timeout, ...hook }) => ({
          ...hook,
          command: move(String(hook.command)),
          // Codex refuses the whole file for anything but whole seconds.
          ...(typeof timeout === 'number' && { timeout: Math.max(1, Math.ceil(timeout)) }),
        })),
      }
      // Compared after conversion, with paths already rewritten, so that a group carried over
      // earlier is recognized and not added twice.
      if (listOf(existing[event]).some((one) => isDeepStrictEqual(one, converted))) {
        notes.push({ reason: 'already-there', name: event })
      } else {
        added[event] = [...(added[event] ?? []), converted]
      }
    }
  }
  return { added, notes }
}

/**
 * A single unknown field is enough to refuse a hook.
 */
const isCommand = (hook: JsonRecord) =>
  hook.type === 'command' && Boolean(textOf(hook.command)) && Object.keys(hook).every((field) => FIELDS.has(field))

function noteOf(event: string, hook: JsonRecord): ConversionNote {
  const name = `${event}: ${redactSensitiveText(textOf(hook.command) ?? textOf(hook.type) ?? '')}`
  const settings = Object.keys(hook).filter((field) => !FIELDS.has(field))
  // Field names are listed only if the event and the type are known to both agents; otherwise the
  // hook as a whole doesn't fit, and its fields explain nothing.
  const isOfBoth = EVENTS.has(event) && hook.type === 'command'
  return { reason: 'unknown-kind', name, ...(isOfBoth && settings.length && { settings }) }
}

/** Codex runs hooks in the folder of the project, and has no variable for it. Scripts may read it as well. */
const VARIABLE = 'CLAUDE_PROJECT_DIR'
/**
 * Takes `$NAME` and `${NAME}`, but no form with a default such as `${NAME:-x}`. The `\b` keeps
 * longer names that begin the same way out.
 */
const VARIABLE_IN_COMMAND = /\$(?:CLAUDE_PROJECT_DIR\b|\{CLAUDE_PROJECT_DIR\})/g

/** The ways in which a command names the folder that it runs in, before the rest of a path. */
const OWN_FOLDER = /(?:^|[\s;&|(=])(?:\.\/|\$(?:PWD|CLAUDE_PROJECT_DIR|\{(?:PWD|CLAUDE_PROJECT_DIR)[^}]{0,200}\})\/)?$/
/**
 * Git prints the top folder of the repository here, so this counts as the project's own folder
 * only if `project.isRoot` holds.
 */
const REPOSITORY = '$(git rev-parse --show-toplevel)/'

interface MovedScripts {
  readonly from: string
  readonly to: string
  readonly names: readonly string[]
}

/** Only what has moved gets its new name. Scripts elsewhere, as in the user's home, run from where they are. */
function moveScripts(command: string, project: ProjectFiles, { from, to, names }: MovedScripts): string {
  // In `bash "$CLAUDE_PROJECT_DIR"/.claude/hooks/a.sh` the split leaves `bash
  // "$CLAUDE_PROJECT_DIR"/` and `a.sh`. Without its quotes the first piece ends in the project's
  // folder, so the path becomes `.codex/hooks/a.sh` if `a.sh` is among the names. With `~/` in
  // front it would stay.
  const [start = '', ...rest] = command.split(`${from}/`)
  // `before` grows with the original text and `result` with the rewritten one, so each later path
  // is judged by what really stood in front of it.
  let before = start
  let result = start
  for (const part of rest) {
    const place = before.replace(/["']/g, '')
    const isOwn =
      OWN_FOLDER.test(place) || place.endsWith(`${project.folder}/`) || (project.isRoot && place.endsWith(REPOSITORY))
    // The character behind the name must end it: `a.sh` doesn't match in `a.sh.bak`.
    const isMoved = isOwn && names.some((name) => part.startsWith(name) && !/[\w./-]/.test(part.charAt(name.length)))
    result += `${isMoved ? to : from}/${part}`
    before += `${from}/${part}`
  }
  return result
}

const hooksIn = ({ hooks }: JsonRecord): JsonRecord => (isRecord(hooks) ? hooks : {})
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
