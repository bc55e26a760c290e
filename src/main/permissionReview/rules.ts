import os from 'node:os'
import type { ReviewGround } from '@marnu/maker-shared/permissionReview'
import { missingReviewEvidence } from './evidence'
import { classifyShellCommand } from './shell'
import { isWithinOwnNetwork } from './shell/rules/fetchHosts'
import { isInside, locate, resolveDestructiveTargetPath } from './shell/rules/places'
import { isSensitivePlace } from './shell/rules/reads'
import { writeTargetNeedsConsent } from './shell/rules/writes'
import type { Scene } from './shell/types'
import type { ReviewedAction, Workspace } from './types'

/** What the rules say of an action; nothing when a model has to judge it. */
type RuleVerdict = { readonly verdict: 'allow' | 'ask'; readonly ground: ReviewGround } | undefined

const HARMLESS: RuleVerdict = { verdict: 'allow', ground: 'harmless' }
const ALWAYS_ASKED: RuleVerdict = { verdict: 'ask', ground: 'always-asked' }
const UNCLEAR: RuleVerdict = { verdict: 'ask', ground: 'unclear' }

export function judgeByRules(action: ReviewedAction, workspace: Workspace): RuleVerdict {
  if (missingReviewEvidence(action)) return UNCLEAR
  switch (action.kind) {
    case 'exec':
      return judgeCommand(action, workspace)
    case 'read':
      return judgeReading(action.path, workspace)
    case 'file-write':
      return judgeWriting(action.path, workspace)
    case 'network':
      return action.operation !== 'WebSearch' && isWithinOwnNetwork(action.target) ? ALWAYS_ASKED : undefined
    case 'session-state':
      return HARMLESS
    case 'other':
      return action.requireConsent && UNCLEAR
  }
}

function judgeCommand(
  { command, cwd, cwdUnknown }: Extract<ReviewedAction, { kind: 'exec' }>,
  { workingDir, writableDirs, extraDirs }: Workspace,
): RuleVerdict {
  const verdict = classifyShellCommand(command, [workingDir, ...extraDirs, ...writableDirs], {
    ...(cwd !== undefined && { cwd }),
    ...(cwdUnknown && { cwdUnknown }),
    platform: process.platform,
    destructivePathResolution: 'host',
    ripgrepConfigActive: Boolean(process.env.RIPGREP_CONFIG_PATH),
  })
  if (verdict === 'auto-approve') return HARMLESS
  return verdict === 'ask' ? ALWAYS_ASKED : undefined
}

/** Without a path, it looks around in the working directory. */
function judgeReading(given = '.', { workingDir, writableDirs, extraDirs }: Workspace): RuleVerdict {
  const path = withHome(given)
  const roots = [workingDir, ...writableDirs, ...extraDirs]
  const scene = sceneOf(workingDir, roots)
  const real = resolveDestructiveTargetPath(path, scene)
  if (!real || isSensitivePlace(path, scene) || isSensitivePlace(real, scene)) return ALWAYS_ASKED
  return judgePlace(path, real, scene, HARMLESS)
}

function judgeWriting(given: string, { workingDir, writableDirs }: Workspace): RuleVerdict {
  const path = withHome(given)
  const scene = sceneOf(workingDir, [workingDir, ...writableDirs])
  const real = resolveDestructiveTargetPath(path, scene)
  if (!real || writeTargetNeedsConsent(path, scene) || writeTargetNeedsConsent(real, scene)) return ALWAYS_ASKED
  return judgePlace(path, real, scene, { verdict: 'allow', ground: 'own-folder' })
}

/** Agents know this one sign of shells also in the paths of their tools. */
const withHome = (path: string) => path.replace(/^~(?=[\\/]|$)/, () => os.homedir())

/** What lies in the folders may be reached. What only seems to lie there is reached through a link. */
function judgePlace(path: string, real: string, scene: Scene, inside: RuleVerdict): RuleVerdict {
  const realRoots = scene.roots.map((root) => resolveDestructiveTargetPath(root, scene))
  if (realRoots.some((root) => root !== undefined && isInside(root, real, scene))) return inside
  const named = locate(path, scene)
  return named === undefined || scene.roots.some((root) => isInside(root, named, scene)) ? ALWAYS_ASKED : undefined
}

const sceneOf = (cwd: string, roots: readonly string[]): Scene => ({
  roots,
  cwd,
  hasMoved: false,
  options: { destructivePathResolution: 'host' },
  depth: 0,
  isLiteral: true,
})
