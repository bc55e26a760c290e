/*
 * Puts a permission request into words: permissionTitle picks the question, and permissionSentence
 * adds the subject for speech. Both look for a question from a server first and classify the tool
 * only after that, so title and subject speak of the same case. The names and the subject pass
 * through inOneLine before they are put into a sentence.
 */
import { isHostOwned, type PermissionRequest } from '@marnu/maker-shared/interactions'
import { textOf } from '@marnu/maker-shared/records'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { visibleText } from '../../common/visibleText'
import type { Translate } from '../../texts'

const MAX_SUBJECT = 300

/**
 * White space is folded before visibleText sees it, so a carriage return becomes a plain blank and
 * not a mark. 'touch a\n  rm b' gives 'touch a rm b'.
 */
export const inOneLine = (text: string) => visibleText(text.replace(/\s+/g, ' ').trim())

interface ServerQuestion {
  readonly server: string
  /** The page that the user is to see. */
  readonly address: string | undefined
}

/** A server of tools asks of its own accord; none of its tools was called. */
export function serverQuestion({ toolName, input }: PermissionRequest): ServerQuestion | undefined {
  // 'mcp:files' gives 'files'. A call of a server's tool, such as 'mcp__clock__time', does not
  // match and is classified like other tools.
  const [, server] = /^mcp:([^:]+)$/.exec(toolName) ?? []
  return server === undefined ? undefined : { server: inOneLine(server), address: textOf(input.url) }
}

/** The question that stands above what the tool would do. */
export function permissionTitle(request: PermissionRequest, t: Translate): string {
  const { toolName, input, title } = request
  // A title that comes with any other request is passed over, and the question is worded here.
  if (title && isHostOwned(request)) return title
  const asked = serverQuestion(request)
  if (asked)
    return t(asked.address ? 'chat.permission.openFor' : 'chat.permission.serverAsks', { server: asked.server })
  const descriptor = classifyToolDescriptor(toolName, input)
  const { kind } = descriptor
  if (kind === 'command') return t('chat.permission.command')
  if (kind === 'file' && descriptor.action === 'read') return t('chat.permission.read')
  if (kind === 'file' || kind === 'fileChange') return t('chat.permission.edit')
  if (kind === 'web') return t(descriptor.action === 'fetch' ? 'chat.permission.open' : 'chat.permission.searchWeb')
  // Without a name the skill falls through to the general wording below.
  if (toolName === 'Skill' && textOf(input.skill)) {
    return t('chat.permission.skill', { name: inOneLine(String(input.skill)) })
  }
  if (descriptor.kind === 'generic' && descriptor.server) {
    const { name: tool, server } = descriptor
    return t('chat.permission.serverTool', { tool: inOneLine(tool), server: inOneLine(server) })
  }
  return t('chat.permission.tool', { target: inOneLine(toolName) })
}

/** The same question as it is spoken, with the command, the files or the address that it is about. */
export function permissionSentence(request: PermissionRequest, t: Translate): string {
  // Cut after the marks are spelled out, so the limit counts what is really said. It does not
  // include the title.
  const subject = inOneLine(subjectOf(request)).slice(0, MAX_SUBJECT)
  return `${permissionTitle(request, t)} ${subject}`.trim()
}

function subjectOf(request: PermissionRequest): string {
  const asked = serverQuestion(request)
  // The address goes before the description. With neither, the sentence is the title alone, and
  // trim takes off the blank after it.
  if (asked) return asked.address ?? request.description ?? ''
  const descriptor = classifyToolDescriptor(request.toolName, request.input)
  switch (descriptor.kind) {
    case 'command':
      return descriptor.command
    case 'file':
      return descriptor.filePath
    case 'fileChange':
      // A move is said with both its paths, as in '/p/a.ts, /p/b.ts → /p/c.ts'.
      return descriptor.changes.map(({ path, movePath }) => (movePath ? `${path} → ${movePath}` : path)).join(', ')
    case 'web':
      return descriptor.target
    default:
      return ''
  }
}
