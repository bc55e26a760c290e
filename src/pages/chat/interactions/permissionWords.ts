import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { visibleText } from '../../common/visibleText'
import type { Translate } from '../../texts'

const MAX_SUBJECT = 300

export const inOneLine = (text: string) => visibleText(text.replace(/\s+/g, ' ').trim())

/** The question that stands above what the tool would do. */
export function permissionTitle({ toolName, input }: PermissionRequest, t: Translate): string {
  const descriptor = classifyToolDescriptor(toolName, input)
  const { kind } = descriptor
  if (kind === 'command') return t('chat.permission.command')
  if (kind === 'file' && descriptor.action === 'read') return t('chat.permission.read')
  if (kind === 'file' || kind === 'fileChange') return t('chat.permission.edit')
  if (kind === 'web') return t(descriptor.action === 'fetch' ? 'chat.permission.open' : 'chat.permission.searchWeb')
  return t('chat.permission.tool', { target: inOneLine(toolName) })
}

/** The same question as it is spoken, with the command, the files or the address that it is about. */
export function permissionSentence(request: PermissionRequest, t: Translate): string {
  const subject = inOneLine(subjectOf(request)).slice(0, MAX_SUBJECT)
  return `${permissionTitle(request, t)} ${subject}`.trim()
}

function subjectOf({ toolName, input }: PermissionRequest): string {
  const descriptor = classifyToolDescriptor(toolName, input)
  switch (descriptor.kind) {
    case 'command':
      return descriptor.command
    case 'file':
      return descriptor.filePath
    case 'fileChange':
      return descriptor.changes.map(({ path, movePath }) => (movePath ? `${path} → ${movePath}` : path)).join(', ')
    case 'web':
      return descriptor.target
    default:
      return ''
  }
}
