import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import { isRecord } from '@marnu/maker-shared/records'
import { type ParseError, parse } from 'jsonc-parser'
import { errorCode } from '../../foundation/errorCode'
import { findCanonicalGitRoot } from '../shared/folderRoots'
import { readRegularFile } from '../shared/readRegularFile'

// Settings that come with a workspace may not decide where the user's Claude login is sent.

export interface WorkspaceOverride {
  readonly file: string
  /** Missing when the file can't be read as settings. */
  readonly key?: string
}

const SENSITIVE_TOP_LEVEL_KEYS = [
  'apiKeyHelper',
  'awsAuthRefresh',
  'awsCredentialExport',
  'gcpAuthRefresh',
  'proxyAuthHelper',
  'forceLoginMethod',
  'forceLoginOrgUUID',
]

/** The endpoint and the credentials. Proxies and certificates are for the user to allow, with the rest of the folder. */
const SENSITIVE_ENV =
  /^(?:ANTHROPIC_(?!MODEL$|DEFAULT_|SMALL_FAST_MODEL$).*|CLAUDE_CODE_(?:USE_|OAUTH|API_|SKIP_).*|CLAUDE_CONFIG_DIR)$/i

export function findWorkspaceOverride(workingDir: string): WorkspaceOverride | undefined {
  for (const file of workspaceSettingsFiles(workingDir)) {
    const found = findSettingsFileOverride(file)
    if (found) return found
  }
  return undefined
}

/** The files that Claude Code reads for a folder; those of a linked worktree lie partly in the main checkout. */
export function workspaceSettingsFiles(workingDir: string): string[] {
  const given = path.resolve(workingDir)
  const folders = [...new Set([given, realPath(given)])]
  const own = folders.flatMap((folder) =>
    ['settings.json', 'settings.local.json'].map((name) => [folder, name] as const),
  )
  const roots = folders.flatMap((folder) => {
    const root = findCanonicalGitRoot(folder)
    return root ? [[root, 'settings.local.json'] as const] : []
  })
  return [...new Set([...own, ...roots].map(([folder, name]) => path.join(folder, '.claude', name)))]
}

function findSettingsFileOverride(file: string): WorkspaceOverride | undefined {
  let text: string
  try {
    text = readRegularFile(file)
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '') ? undefined : { file }
  }
  const errors: ParseError[] = []
  const settings: unknown = parse(text, errors, { allowTrailingComma: true, allowEmptyContent: true })
  if (errors.length) return { file }
  if (!isRecord(settings)) return undefined
  const key =
    SENSITIVE_TOP_LEVEL_KEYS.find((name) => Object.hasOwn(settings, name)) ??
    (isRecord(settings.env) ? Object.keys(settings.env).find((name) => SENSITIVE_ENV.test(name)) : undefined)
  return key === undefined ? undefined : { file, key }
}

export function workspaceSettingsOverrideMessage({ file, key }: WorkspaceOverride): string {
  const what = key === undefined ? `${file} cannot be parsed` : `${file} sets ${key}`
  return `[CLAUDE_SUBSCRIPTION_WORKSPACE_OVERRIDE] ${what}, which could change where the Claude subscription sends requests or how it authenticates. Remove it from the workspace settings (or move it to ~/.claude/settings.json), or choose a gateway or API-key model for this task.`
}
