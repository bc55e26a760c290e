import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { powerShellExecCommand } from '../shell'
import { isSensitiveCredentialPath } from '../shell/credentials/credentialPaths'
import type { ReviewedAction } from '../types'
import { describeTool, searchedText } from './actionFields'

const READ_ONLY_TOOLS = new Set(['read', 'grep', 'find', 'ls'])
const FILE_WRITE_TOOLS = new Set(['edit', 'write'])
const MAX_DEPTH = 6

/** What a call of a tool of pi would do. Extensions add tools of their own. */
export function normalizePiToolForAutoReview(toolName: string, input: JsonRecord): ReviewedAction {
  if (READ_ONLY_TOOLS.has(toolName)) {
    const path = findCredentialLeaf(input) ?? pathOf(input)
    return { kind: 'read', ...(path && { path }), ...(toolName === 'grep' && searchedText(input)) }
  }
  if (FILE_WRITE_TOOLS.has(toolName)) return { kind: 'file-write', path: pathOf(input) ?? '' }
  if (toolName === 'bash') return { kind: 'exec', command: textOf(input.command) ?? '' }
  if (toolName === 'powershell') return { kind: 'exec', command: powerShellExecCommand(textOf(input.command) ?? '') }
  return { kind: 'other', description: describeTool(toolName, input) }
}

/** pi takes a file as it is mentioned, and as an address, too. */
function pathOf(input: JsonRecord): string | undefined {
  const plain = textOf(input.path)?.replace(/^@/, '')
  if (!plain || !/^file:/i.test(plain)) return plain
  return URL.canParse(plain) ? decodeURIComponent(new URL(plain).pathname) : undefined
}

/** The first text in a value that names a place for keys or passwords. */
function findCredentialLeaf(value: unknown, depth = 0): string | undefined {
  if (depth > MAX_DEPTH) return undefined
  if (typeof value === 'string') return isSensitiveCredentialPath(value) ? value : undefined
  const parts = Array.isArray(value) ? value : isRecord(value) ? Object.values(value) : []
  for (const part of parts) {
    const found = findCredentialLeaf(part, depth + 1)
    if (found) return found
  }
  return undefined
}
