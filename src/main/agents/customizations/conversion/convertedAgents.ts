/*
 * Plans how sub-agent definitions move between Markdown with front matter and TOML. `detectAgents`
 * scans the source folder and pairs each definition with a target path, and `convertAgents` takes
 * those pairs. Each source is parsed into one common shape, `AgentDefinition`, and rendered from
 * there, so neither format needs to know the other. The result is a list of planned files with
 * notes on what was left behind; nothing is written here.
 */
import path from 'node:path'
import type { ConversionNote, ConversionSubItem } from '@marnu/maker-shared/channels'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { parse as parseToml, stringify as toToml } from 'smol-toml'
import { stringify as toYaml } from 'yaml'
import { parseFrontmatter, textBelowHead } from '../../../foundation/frontMatter'
import { projectRoot } from '../customizationSources'
import { scanCustomizationSources } from '../scanSources'
import type { ProjectFiles } from './project'
import { type Conversion, type Direction, type PlannedFile, skipped } from './types'

/**
 * What both formats can express. `toDefinition` builds it only with a name and a description, so
 * the renderers needn't check for either.
 */
interface AgentDefinition {
  readonly name: string
  readonly description: string
  readonly instructions: string
  /** Settings that only this agent knows. */
  readonly others: readonly string[]
}

const FORMATS = {
  'to-codex': { agentKind: 'claude-code', from: '.claude/agents', to: '.codex/agents', extension: '.toml' },
  'to-claude': { agentKind: 'codex', from: '.codex/agents', to: '.claude/agents', extension: '.md' },
} as const

/** The definitions that the other agent doesn't have yet. */
export function detectAgents(project: ProjectFiles, direction: Direction): readonly ConversionSubItem[] {
  const { agentKind, from, to, extension } = FORMATS[direction]
  const dir = project.pathOf(from)
  const containWithin = projectRoot(project.folder)
  const { items } = scanCustomizationSources([{ agentKind, kind: 'agent', scope: 'project', dir, containWithin }])
  return items.flatMap(({ absolutePath: sourcePath }) => {
    // The subfolder is kept: `.claude/agents/review/lint.md` gives folder `review` and name
    // `lint`, and so the target `.codex/agents/review/lint.toml`.
    const { dir: folder, name } = path.parse(path.relative(dir, sourcePath))
    const targetPath = path.join(project.pathOf(to), folder, `${name}${extension}`)
    return isThere(project, targetPath) ? [] : [{ name, sourcePath, targetPath }]
  })
}

/**
 * A definition that can't be read costs only itself: it leaves a note, and the others are still
 * planned.
 */
export function convertAgents(
  project: ProjectFiles,
  direction: Direction,
  subItems: readonly ConversionSubItem[],
): Conversion {
  if (!subItems.length) return skipped('customizations.conversion.details.noSubItems')
  const files: PlannedFile[] = []
  const notes: ConversionNote[] = []
  for (const subItem of subItems) {
    const converted = convertOne(project, direction, subItem)
    notes.push(...converted.notes)
    if (converted.file) files.push(converted.file)
  }
  // With three sub-items of which one is unreadable, two files are planned and `left` is 1, so the
  // detail is `agentsAddedSome` with count 2 and skipped 1.
  const left = subItems.length - files.length
  if (!files.length) return skipped('customizations.conversion.details.agentsSkipped', notes, { count: left })
  const values = { count: files.length, skipped: left }
  const key = left
    ? 'customizations.conversion.details.agentsAddedSome'
    : 'customizations.conversion.details.agentsAdded'
  return { files, notes, outcome: { status: 'success', detail: { key, values } } }
}

function convertOne(
  project: ProjectFiles,
  direction: Direction,
  { name, sourcePath, targetPath }: ConversionSubItem,
): { readonly file?: PlannedFile; readonly notes: readonly ConversionNote[] } {
  const [parse, render] = direction === 'to-codex' ? [parseClaudeMd, renderCodexToml] : [parseCodexToml, renderClaudeMd]
  let definition: AgentDefinition | undefined
  try {
    // A missing file is parsed as empty text. That yields no name, so it ends in the same
    // `unreadable` note as a file that fails to parse.
    definition = parse(project.readText(sourcePath) ?? '')
  } catch {
    definition = undefined
  }
  if (!definition) return { notes: [{ reason: 'unreadable', name }] }
  // These settings aren't rendered. Their names go into a note, so that the user learns what the
  // new file lacks.
  const { others } = definition
  const content = render(definition)
  return {
    file: { path: targetPath, content, before: null, shown: content },
    notes: others.length ? [{ reason: 'settings', name, settings: others }] : [],
  }
}

function parseClaudeMd(text: string): AgentDefinition | undefined {
  const { name, description, ...others } = parseFrontmatter(text).frontmatter ?? {}
  return toDefinition(name, description, textBelowHead(text), others)
}

function parseCodexToml(text: string): AgentDefinition | undefined {
  const { name, description, developer_instructions: instructions, ...others } = parseToml(text)
  return toDefinition(name, description, instructions, others)
}

/** Neither agent takes one without a name or a description. */
function toDefinition(
  name: unknown,
  description: unknown,
  instructions: unknown,
  others: JsonRecord,
): AgentDefinition | undefined {
  const title = textOf(name)
  const summary = textOf(description)
  if (!title || !summary) return undefined
  // Where `textOf` finds no instructions, the description stands in for them.
  const text = textOf(instructions)?.trim() ?? summary
  return { name: title, description: summary, instructions: text, others: Object.keys(others) }
}

/** Codex refuses a definition with a field that it doesn't know. */
const renderCodexToml = ({ name, description, instructions }: AgentDefinition) =>
  toToml({ name, description, developer_instructions: instructions })

/**
 * `toYaml` ends its text with a line break, which puts the closing `---` on a line of its own.
 */
const renderClaudeMd = ({ name, description, instructions }: AgentDefinition) =>
  `---\n${toYaml({ name, description })}---\n\n${instructions}\n`

function isThere(project: ProjectFiles, file: string): boolean {
  try {
    // Only null means that the file is absent; an empty one counts as there and keeps its place.
    return project.readText(file) !== null
  } catch {
    return true // Something that isn't for us to replace.
  }
}
