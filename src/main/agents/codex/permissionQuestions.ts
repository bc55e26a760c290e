import type { JsonRecord } from '@marnu/maker-shared/records'
import type { CodexFileChange } from './appServer/protocol'
import { COMMAND_TOOL, FILE_TOOL } from './toolCalls'

// How the user is asked, whoever has noticed that a question is needed.

export const askForCommand = (command: string, more: JsonRecord = {}) =>
  ({
    kind: 'permission',
    toolName: COMMAND_TOOL,
    input: { command, ...more },
    title: 'Allow Codex to run this command?',
  }) as const

export const askForChanges = (changes: readonly CodexFileChange[]) =>
  ({
    kind: 'permission',
    toolName: FILE_TOOL,
    input: { changes },
    title: 'Allow Codex to change these files?',
  }) as const
