import { createHash } from 'node:crypto'
import { readFile, realpath } from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import type { StandingPermission } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { applyEdits, modify, parse } from 'jsonc-parser'

// What the user allows for good outside of the automatic mode, Claude Code keeps in a file of the project.

const settingsOf = (folder: string) => path.join(folder, '.claude/settings.local.json')

export async function readClaudeRules(folders: readonly string[]): Promise<readonly StandingPermission[]> {
  const read = await Promise.all(
    folders.map(async (folder) => {
      const rules = rulesIn(await readFile(settingsOf(folder), 'utf8').catch(() => ''))
      return rules.flatMap((rule) => (typeof rule === 'string' ? describeRule(folder, rule) : []))
    }),
  )
  return read.flat()
}

export async function removeClaudeRule({ folder, id }: StandingPermission): Promise<void> {
  const file = await realpath(settingsOf(folder))
  const text = await readFile(file, 'utf8')
  const place = rulesIn(text).findIndex((rule) => typeof rule === 'string' && describeRule(folder, rule).id === id)
  if (place < 0) return
  const edits = modify(text, ['permissions', 'allow', place], undefined, {})
  await replaceFileDurably(file, applyEdits(text, edits))
}

function rulesIn(settings: string): readonly unknown[] {
  const { permissions } = (parse(settings) ?? {}) as { permissions?: unknown }
  return isRecord(permissions) && Array.isArray(permissions.allow) ? permissions.allow : []
}

function describeRule(folder: string, rule: string): StandingPermission {
  const [, toolName = rule, content] = /^([^(]+)\((.*)\)$/s.exec(rule) ?? []
  const id = createHash('sha256').update(`${folder}\n${rule}`).digest('base64url')
  return { id, folder, toolName, ...(content !== undefined && { content: content.replace(/\\([\\()])/g, '$1') }) }
}
