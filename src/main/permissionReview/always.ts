import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { textOf } from '@marnu/maker-shared/records'
import { displayCommand, displayCommandFromPosixShellWrapper } from '@marnu/maker-shared/toolCalls/shellWords'
import type { PermissionReview, ReviewedCall } from '../agents/types'
import { runsInterpreter } from '../foundation/commandInterpreters'
import type { Allowed, StandingPermissions } from './standing'
import type { ReviewedAction } from './types'

/** What "always" means for a call: exactly this, in this folder. Nothing where that can't be said. */
export function alwaysFor(
  { toolName, input }: PermissionRequest,
  { workingDir, cwd }: ReviewedCall,
  actions: readonly ReviewedAction[],
): Allowed | undefined {
  const [action] = actions
  if (!action) return undefined
  // The same words in another folder are another command.
  if (action.kind === 'exec') {
    const { command } = action
    const isClear = cwd !== null && !runsInterpreter(displayCommand(command))
    return isClear ? { folder: cwd, toolName: 'Bash', content: command } : undefined
  }
  const inFolder = { folder: workingDir }
  if (action.kind === 'read') return { ...inFolder, toolName: 'Read', content: action.path ?? '.' }
  if (action.kind === 'network') return { ...inFolder, toolName, content: action.target }
  // A server that names no tool asks for one thing after the other.
  if (/^mcp:[^:]*$/.test(toolName)) return undefined
  if (toolName === 'permissions') return { ...inFolder, toolName, content: JSON.stringify(input.permissions) }
  const skill = toolName === 'Skill' && textOf(input.skill)
  if (action.kind !== 'file-write') return { ...inFolder, toolName, ...(skill && { content: skill }) }
  const paths = actions.flatMap((one) => (one.kind === 'file-write' ? [one.path] : []))
  return { ...inFolder, toolName: 'Edit', content: paths.join('\n') }
}

/** The button that the question gets for it. */
export function offerAlways(allowed: Allowed, standing: StandingPermissions): NonNullable<PermissionReview['always']> {
  const { toolName, content } = allowed
  const shown = content && (displayCommandFromPosixShellWrapper(content) ?? content)
  const rule = { toolName, ...(shown !== undefined && { ruleContent: shown }) }
  return {
    grant: { type: 'addRules', behavior: 'allow', destination: 'marnu', rules: [rule] },
    keep: () => standing.add(allowed),
  }
}
