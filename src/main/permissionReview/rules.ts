/*
 * Decides by fixed rules whether an action may run, has to be put to the user, or is left to a
 * model, which is what undefined stands for. judgeByRules turns away actions with missing
 * evidence, then picks a judge by kind. Commands go to classifyShellCommand, while reading and
 * writing resolve the path to its real place, test it for sensitive places and end in judgePlace.
 * A Scene carries the roots and the working directory to those path rules.
 */
import os from 'node:os'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import type { AlwaysAskedAbout, ReviewGround } from '@marnu/maker-shared/permissionReview'
import { missingReviewEvidence } from './reviewEvidence'
import { classifyShellCommand, type Finding } from './shell'
import { isFolder, isInside, locate, namesServer, resolveDestructiveTargetPath } from './shell/rules/commandPlaces'
import { isWithinOwnNetwork } from './shell/rules/fetchHosts'
import { isSensitivePlace } from './shell/rules/readingRules'
import { findsCredentials, needlesOf } from './shell/rules/searchedFolders'
import { writeTargetNeedsConsent, writtenTo } from './shell/rules/writingRules'
import type { Scene } from './shell/types'
import type { ReviewedAction, Workspace } from './types'

export interface Reviewed extends Workspace {
  readonly agentKind: AgentKind
  readonly allowsGitPrograms?: boolean
  readonly reachesKeys?: boolean
}

/** What the rules say of an action; nothing when a model has to judge it. */
export type RuleVerdict =
  | {
      readonly verdict: 'allow' | 'ask'
      readonly ground: ReviewGround
      readonly about?: AlwaysAskedAbout
      /** It is asked only for these, which the repository has git start. */
      readonly programs?: readonly FolderProgram[]
    }
  | undefined

const HARMLESS: RuleVerdict = { verdict: 'allow', ground: 'harmless' }
const askAbout = (about?: AlwaysAskedAbout): RuleVerdict => ({
  verdict: 'ask',
  ground: 'always-asked',
  ...(about && { about }),
})
const UNCLEAR: RuleVerdict = { verdict: 'ask', ground: 'unclear' }

export function judgeByRules(action: ReviewedAction, workspace: Reviewed): RuleVerdict {
  if (missingReviewEvidence(action)) return UNCLEAR
  switch (action.kind) {
    case 'exec':
      return judgeCommand(action, workspace)
    case 'read':
      return judgeReading(action, workspace)
    case 'file-write':
      return judgeWriting(action.path, workspace)
    case 'network':
      return action.operation !== 'WebSearch' && isWithinOwnNetwork(action.target) ? askAbout('network') : undefined
    case 'session-state':
      return HARMLESS
    case 'other':
      return action.requireConsent && UNCLEAR
  }
}

function judgeCommand(
  { command, cwd, cwdUnknown }: Extract<ReviewedAction, { kind: 'exec' }>,
  { workingDir, writableDirs, extraDirs, agentKind, allowsGitPrograms = false, reachesKeys }: Reviewed,
): RuleVerdict {
  // classifyShellCommand returns a bare verdict, so the reason and the programs come back through
  // this object. It has to be new for each command, or an old reason would carry over.
  const finding: Finding = {}
  // The working directory has to stay first: without a cwd, classifyShellCommand starts in the
  // first root.
  const folders = [workingDir, ...extraDirs, ...writableDirs]
  const verdict = classifyShellCommand(command, folders, {
    ...(cwd !== undefined && { cwd }),
    ...(cwdUnknown && { cwdUnknown }),
    platform: process.platform,
    destructivePathResolution: 'host',
    finding,
    allowsGitPrograms,
    grepKeepsToGit: agentKind === 'claude-code',
    ripgrepConfigActive: Boolean(process.env.RIPGREP_CONFIG_PATH),
  })
  if (verdict === 'auto-approve') return HARMLESS
  const { about, programs } = finding
  // Harmless commands have returned by now, which spares them the look through the folders. This
  // overrides a verdict left to a model and other reasons for asking, except secrets.
  if (reachesKeys && about !== 'secrets' && mayHoldKeys(folders)) return askAbout('secrets-in-reach')
  if (verdict !== 'ask') return undefined
  return { verdict, ground: 'always-asked', ...(about && { about }), ...(programs && { programs }) }
}

/** Also where there is too much to look through. */
const mayHoldKeys = (folders: readonly string[]): boolean =>
  folders.some((folder) => {
    const scene = sceneOf(folder, [folder])
    return findsCredentials(folder, { seesHidden: true, keepsToGit: false }, scene) !== false
  })

/** Without a path, it looks around in the working directory. */
function judgeReading(
  { path: given = '.', pattern }: Extract<ReviewedAction, { kind: 'read' }>,
  { workingDir, writableDirs, extraDirs }: Workspace,
): RuleVerdict {
  const path = withHome(given)
  const roots = [workingDir, ...writableDirs, ...extraDirs]
  const scene = sceneOf(workingDir, roots)
  // A path that names a server is not resolved; it counts as having no real place and is asked
  // about.
  const real = namesServer(path, scene) ? undefined : resolveDestructiveTargetPath(path, scene)
  if (!real) return askAbout('elsewhere')
  // Both names count: a harmless name may link to a secret, and a secret name may link to
  // something plain.
  if (isSensitivePlace(path, scene) || isSensitivePlace(real, scene)) return askAbout('secrets')
  const isSearch = pattern !== undefined && isFolder(real)
  // Three results matter: true asks, false allows inside the roots, and undefined leaves it to a
  // model even there. A single file or a missing pattern gives false.
  const findsSecrets = isSearch && findsCredentials(real, searchFor(pattern), scene)
  if (findsSecrets) return askAbout('secrets')
  // Where there is too much to look through, nobody knows what it shows.
  return judgePlace(path, real, scene, findsSecrets === undefined ? undefined : HARMLESS)
}

/**
 * Leaves out extraDirs: a file there can be read as harmless, but writing to it goes to a model at
 * best, unless a writable folder holds it too.
 */
function judgeWriting(given: string, { workingDir, writableDirs }: Workspace): RuleVerdict {
  const path = withHome(given)
  const scene = sceneOf(workingDir, [workingDir, ...writableDirs])
  const real = namesServer(path, scene) ? undefined : resolveDestructiveTargetPath(path, scene)
  // Undefined means either that neither place is special or that the path has no real place, which
  // is why `real` is tested once more below.
  const special = [path, real].find((place) => !place || writeTargetNeedsConsent(place, scene))
  if (!real || special !== undefined) return askAbout(writtenTo(special || path))
  return judgePlace(path, real, scene, { verdict: 'allow', ground: 'own-folder' })
}

const searchFor = (pattern: string) => {
  const needles = needlesOf([pattern])
  return { seesHidden: true, keepsToGit: true, ...(needles && { needles }) }
}

/** Agents know this one sign of shells also in the paths of their tools. */
const withHome = (path: string) => path.replace(/^~(?=[\\/]|$)/, () => os.homedir())

/** What lies in the folders may be reached. What only seems to lie there is reached through a link. */
function judgePlace(path: string, real: string, scene: Scene, inside: RuleVerdict): RuleVerdict {
  // The roots are resolved like the path. With a root /tmp/app that is really /private/tmp/app,
  // the real path /private/tmp/app/a.ts would otherwise count as outside.
  const realRoots = scene.roots.map((root) => resolveDestructiveTargetPath(root, scene))
  if (realRoots.some((root) => root !== undefined && isInside(root, real, scene))) return inside
  const named = locate(path, scene)
  // With the root /p, a path /p/link/x that really lies in /opt is asked about, while /opt/x,
  // named openly, goes to a model.
  return named === undefined || scene.roots.some((root) => isInside(root, named, scene))
    ? askAbout('elsewhere')
    : undefined
}

const sceneOf = (cwd: string, roots: readonly string[]): Scene => ({
  roots,
  cwd,
  hasMoved: false,
  options: { destructivePathResolution: 'host' },
  depth: 0,
  isLiteral: true,
})
