import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import type { SkillDraft, SkillPreview } from '@marnu/maker-shared/channels'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { stringify } from 'yaml'
import { parseFrontmatter, textBelowHead } from '../foundation/frontMatter'
import { SkillError } from './refusal'
import { type ArchivedFile, openArchive } from './skillArchive'
import { readFiles, type SkillFile } from './skillFiles'

export const SKILL_FILE = 'SKILL.md'
export const isSkillFile = (file: string) => file.toLowerCase() === 'skill.md'
const MAX_TEXT_BYTES = 1024 * 1024
const MAX_DESCRIPTION = 1024

export interface SkillPackage extends SkillDraft {
  readonly fields: JsonRecord
  readonly files: readonly SkillFile[]
  /** Its head can't be read. */
  readonly parseError?: string
}

/** Reads a skill from a folder, a zip archive or a single Markdown file. It is fit for every agent, but perhaps for its name. */
export async function readPackage(source: string): Promise<SkillPackage> {
  const { files, name } = await readSource(source)
  const skill = parseSkill(files, name)
  if (skill.parseError) throw new SkillError('damaged', SKILL_FILE)
  // Without one no agent knows when to use it.
  if (!skill.description) throw new SkillError('description')
  return skill
}

/** Only what it says, without its other files. No link leads out of its folder. */
export async function readSkillText(folder: string): Promise<SkillPackage> {
  const place = await fs.realpath(folder)
  const file = (await fs.readdir(place)).find(isSkillFile)
  const bytes =
    file && (await readBoundedFileFollowLinks(path.join(place, file), MAX_TEXT_BYTES, { containWithin: place }))
  if (!bytes) throw new SkillError('no-skill', folder)
  return parseSkill([{ path: SKILL_FILE, bytes, isExecutable: false }], path.basename(folder))
}

interface Source {
  readonly files: readonly SkillFile[]
  /** For a skill that doesn't tell its own. */
  readonly name: string
}

async function readSource(source: string): Promise<Source> {
  const place = await fs.realpath(source).catch(() => {
    throw new SkillError('gone', source)
  })
  const stats = await fs.stat(place)
  const fileName = path.basename(source)
  if (stats.isDirectory()) return { files: await readSkillFolder(place), name: fileName }
  const name = path.parse(fileName).name
  if (!/\.md$/i.test(place)) return readArchive(place, name)
  if (stats.size > MAX_TEXT_BYTES) throw new SkillError('too-large', source)
  const file = { path: SKILL_FILE, bytes: await fs.readFile(place), isExecutable: false }
  return { files: [file], name: isSkillFile(fileName) ? path.basename(path.dirname(place)) : name }
}

async function readSkillFolder(folder: string): Promise<readonly SkillFile[]> {
  // Whoever chose the folder above it must not wait until all of that is read.
  if (!(await fs.readdir(folder)).some(isSkillFile)) throw new SkillError('no-skill', folder)
  return readFiles(folder)
}

async function readArchive(archive: string, name: string): Promise<Source> {
  const archived = await openArchive(archive)
  const root = findPackageRoot(archived)
  const files: SkillFile[] = []
  for (const file of archived.filter((one) => one.path.startsWith(root))) {
    files.push({ ...(await file.read()), path: file.path.slice(root.length) })
  }
  return { files, name: root.slice(0, -1) || name }
}

/** The folder of the archive that is the skill, with a slash behind it; empty when the archive itself is one. */
export function findPackageRoot(files: readonly Pick<ArchivedFile, 'path'>[]): string {
  const found = files.map((file) => file.path.split('/')).filter((parts) => isSkillFile(parts.at(-1) ?? ''))
  if (!found.length) throw new SkillError('no-skill')
  const atTop = found.filter(({ length }) => length === 1)
  if (atTop.length === 1) return ''
  const folders = new Set(found.map(([folder]) => folder))
  const inFolder = found.filter(({ length }) => length === 2)
  if (atTop.length || folders.size > 1 || inFolder.length > 1) throw new SkillError('several-skills')
  const [folder] = inFolder[0] ?? []
  if (!folder) throw new SkillError('no-skill')
  return `${folder}/`
}

export function parseSkill(files: readonly SkillFile[], fallbackName: string): SkillPackage {
  const skill = files.find((file) => isSkillFile(file.path))
  if (!skill) throw new SkillError('no-skill')
  if (skill.bytes.length > MAX_TEXT_BYTES) throw new SkillError('too-large', SKILL_FILE)
  const text = Buffer.from(skill.bytes).toString('utf8')
  const { frontmatter: fields = {}, parseError } = parseFrontmatter(text)
  return {
    name: textOf(fields.name)?.trim() || fallbackName,
    description: textOf(fields.description)?.trim() ?? '',
    instructions: textBelowHead(text).trim(),
    fields,
    files,
    ...(parseError && { parseError }),
  }
}

/** The files of a skill with this text in place of theirs. What else stands in its head stays. */
export function withDraft(
  { files, fields }: Pick<SkillPackage, 'files' | 'fields'>,
  { name, description, instructions }: SkillDraft,
): readonly SkillFile[] {
  const said = description.trim().slice(0, MAX_DESCRIPTION)
  if (!said) throw new SkillError('description')
  const head = stringify({ ...fields, name, description: said }, { lineWidth: 0 })
  const text = `---\n${head}---\n\n${instructions.trim()}\n`
  return [
    { path: SKILL_FILE, bytes: Buffer.from(text), isExecutable: false },
    ...files.filter((file) => !isSkillFile(file.path)),
  ]
}

export const previewOf = (skill: SkillPackage): SkillPreview => ({
  ok: true,
  name: skill.name,
  description: skill.description,
  instructions: skill.instructions,
  files: skill.files.map((file) => file.path),
  wishes: wishesOf(skill),
})

/** What Claude Code would run or allow because the skill says so. */
export function wishesOf({ fields, instructions }: Pick<SkillPackage, 'fields' | 'instructions'>): readonly string[] {
  const named = ['allowed-tools', 'hooks', 'mcpServers'].flatMap((name) => {
    const value = fields[name]
    return value ? [`${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`] : []
  })
  // Such lines run before the agent reads the text.
  return [...named, ...(instructions.match(/!`[^`\n]+`/g) ?? [])].slice(0, 20)
}
