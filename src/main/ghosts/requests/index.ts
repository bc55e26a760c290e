/*
 * Answers the requests that windows send on the ghosts channels and pushes lists and run states
 * back to them. A handler first checks its raw arguments with the require helpers, then hands the
 * work to installations, builtin, runtime, preferences or visibility, and turns an installed ghost
 * into its view before it leaves. Changes travel the other way: a change of the installations
 * updates the set of known keys, pushes a fresh list and reports changed access. Installs and
 * updates also carry a prompt bound to the asking window, and that window's answer comes back as a
 * request of its own. Subscriptions, handlers and open questions share one collection of stops,
 * which dispose runs.
 */
import path from 'node:path'
import { ghostChannels } from '@marnu/maker-shared/channels'
import { isGhostId, isGhostKey } from '@marnu/maker-shared/ghosts/identity'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ShellDialogs } from '../../../shell/types'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import { assertTrustedAppRendererEvent, type Caller, type Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { Logger } from '../../foundation/types'
import type { BuiltinGhosts } from '../builtin'
import type { GhostConsentPolicy, GhostInstallations } from '../installed'
import { GhostInstallError } from '../packages'
import type { GhostPreferences } from '../preferences'
import type { GhostRuntime, InstalledGhost } from '../types'
import type { GhostVisibility } from '../visibility'
import { createConsentQuestions } from './consentQuestions'

const MAX_PATH_CHARS = 32_768

/**
 * All of these are optional, so an empty object is a valid result and stands for having nothing to
 * tell.
 */
type LoginNotices = Pick<InstalledGhostView, 'oauthAuthorizationExpired' | 'oauthScopeStale' | 'hasLoginRunOut'>

export interface GhostRequestsDeps {
  readonly router: Pick<Router, 'serve' | 'pushTo'>
  /** Whose plug-ins they are. */
  readonly owner: Pick<OwnerWork, 'push'>
  readonly installations: GhostInstallations
  readonly builtin: BuiltinGhosts
  readonly runtime: Pick<GhostRuntime, 'spawn' | 'stop' | 'stateOf' | 'states' | 'onStateChanged' | 'resetFuse'>
  readonly preferences: GhostPreferences
  readonly visibility: GhostVisibility
  readonly dialogs: Pick<ShellDialogs, 'openFile'>
  /** What the user should know of a plug-in's logins. */
  readonly loginNotices: (ghost: InstalledGhost) => LoginNotices
  /** Lets a plug-in start tasks, if the user agrees. */
  readonly approveTasks: (ghost: InstalledGhost) => Promise<boolean>
  readonly forbidTasks: (ghost: InstalledGhost) => Promise<void>
  /** Another set of plug-ins can be used, everywhere or in a project. Agents learn of that when their process starts. */
  readonly onAccessChanged: () => void
  readonly log: Logger
}

/** Serves what the windows ask of plug-ins, and tells them what changes. */
export function createGhostRequests(deps: GhostRequestsDeps) {
  const { router, owner, installations, builtin, runtime, preferences, visibility, dialogs, log } = deps
  const { ghosts: pushes } = ghostChannels
  const stops = createStops(log)
  const questions = createConsentQuestions(router)
  // Without this, an install still waiting for its answer would hang on after dispose until the
  // question's own timer ran out.
  stops.add(questions.dispose)

  // Falsy optional fields are left out of the view rather than sent as undefined or false, so a
  // window tests for their presence.
  function project(ghost: InstalledGhost): InstalledGhostView {
    const { key, manifest, enabled, builtin, namespace, trust, revision, iconDataUrl, retirement } = ghost
    let notices: LoginNotices = {}
    // A failure here costs one ghost its notices only. Thrown further, it would break the whole
    // list, since list maps every ghost through this function.
    try {
      notices = deps.loginNotices(ghost)
    } catch (error) {
      log.warn('ghost oauth renderer projection omitted', { ghostId: key, error: errorText(error) })
    }
    return {
      ...{ key, manifest, namespace, trust, revision, isEnabled: enabled, isBuiltin: builtin, ...notices },
      ...(iconDataUrl && { iconDataUrl }),
      ...(retirement && { retirement }),
      ...(ghost.taskCapabilityApproved && { mayStartTasks: true }),
    }
  }

  const list = () => installations.list().map(project)
  const tell = () => owner.push(pushes.onChanged, { ghosts: list() })

  // For changes to what can be used. News that touches only the views goes through tell alone, so
  // agents are not bothered with it.
  function tellAccess() {
    tell()
    deps.onAccessChanged()
  }

  // Seeded with what is installed at the start, so those keys never count as new. With known {a}
  // and a change to [a, b], only b is noted, and known becomes {a, b}.
  let known = new Set(installations.list().map(({ key }) => key))
  function noteNew(ghosts: readonly InstalledGhost[]) {
    for (const { key, builtin } of ghosts) {
      if (known.has(key) || builtin) continue
      // Not awaited: the push to the windows does not wait for the preference, and a failure ends
      // in the log.
      preferences
        .noteInstalled(key)
        .catch((error) => log.warn('a new plug-in is not suggested', { key, error: errorText(error) }))
    }
    // Replaced, not extended: a key that was uninstalled drops out, so installing it again counts
    // as new.
    known = new Set(ghosts.map(({ key }) => key))
  }
  stops.add(
    installations.onChanged((ghosts) => {
      // Runs ahead of the push, so that noting a new key has begun before windows hear of the
      // change and ask again.
      noteNew(ghosts)
      tellAccess()
    }),
    runtime.onStateChanged(() => owner.push(pushes.onStates, runtime.states())),
  )

  // Turns a raw key into the installed ghost. A malformed key and a well-formed one that is not
  // installed fail with different codes. Handlers pass on the key of the ghost found here.
  function requireGhost(key: unknown): InstalledGhost {
    if (!isGhostKey(key)) throwIpcError('INVALID_PARAMS', 'id must be a valid Ghost id')
    return installations.find(key) ?? throwIpcError('NOT_FOUND', `意识 ${key} 未安装`)
  }

  /** The installed copy that a package is meant for, as the window has seen it. */
  function requireExpected(value: unknown): InstalledGhost {
    const { expectedInstalledInstanceId, expectedInstalledApproval } = requireObject(value, 'options')
    const ghost = requireGhost(expectedInstalledInstanceId)
    // The revision must be exactly the one the window was shown; any change since then means the
    // window decided on old facts.
    if (ghost.revision === expectedInstalledApproval) return ghost
    throw new GhostInstallError('state-changed', '插件实例已变化，请刷新后重试')
  }

  // Binds the question to the window that sent the request, so its consent can come from nowhere
  // else.
  const askedIn = (caller: Caller): { readonly consent: GhostConsentPolicy; readonly origin: 'local-file' } => ({
    consent: { mode: 'prompt', initiator: 'user', origin: 'local-file', prompt: questions.promptIn(windowOf(caller)) },
    origin: 'local-file',
  })

  stops.add(
    router.serve(ghostChannels, {
      ghosts: {
        list,
        async pickFile(caller) {
          const filters = [{ name: 'Marnu Ghost', extensions: ['marnu'] }]
          const filePath = await dialogs.openFile({ parent: windowOf(caller), filters })
          // Only the path goes back. The window sends it again with inspect or install, where it
          // is checked like any other argument.
          return filePath === null ? { canceled: true } : { filePath }
        },
        async inspect(_, filePath, expected) {
          // Left out for a first install. When given, a stale view is refused before the package
          // is opened.
          if (expected !== undefined) requireExpected(expected)
          const found = await installations.open(requirePath(filePath))
          return { manifest: installations.readManifest(found), packageSha256: found.packageSha256 }
        },
        async install(caller, filePath, options) {
          const given = requireObject(options, 'options')
          const enable = requireBoolean(given.enable, 'enable')
          // The hash the window got from inspect. The file is opened anew below and may have been
          // replaced meanwhile, so the hash goes along with the request.
          const expectedPackageSha256 = requireString(given.expectedPackageSha256, 'expectedPackageSha256')
          const found = await installations.open(requirePath(filePath))
          const request = { ...askedIn(caller), enable, expectedPackageSha256 }
          return { ghost: project(await installations.install(found, request)) }
        },
        async update(caller, filePath, options) {
          // Opening the package is awaited after this check, and the ghost may change in that
          // time. The revision therefore travels on as expectedRevision.
          const { key, revision: expectedRevision } = requireExpected(options)
          const given = requireObject(options, 'options')
          const expectedPackageSha256 = requireString(given.expectedPackageSha256, 'expectedPackageSha256')
          const found = await installations.open(requirePath(filePath))
          const request = { ...askedIn(caller), expectedRevision, expectedPackageSha256 }
          return { ghost: project(await installations.update(key, found, request)) }
        },
        // Goes through builtin for every ghost, including those that were installed from a file.
        uninstall: (_, key) => builtin.uninstall(requireGhost(key).key),
        async setEnabled(_, key, isEnabled, approval) {
          const isOn = requireBoolean(isEnabled, 'isEnabled')
          const revision = requireString(approval, 'approval')
          return project(await installations.setEnabled(requireGhost(key).key, isOn, revision))
        },
        async reload(_, given) {
          const { key, enabled } = requireGhost(given)
          // Refused before anything is stopped, so a disabled ghost is left as it was.
          if (!enabled) throwIpcError('INVALID_PARAMS', `意识 ${key} 处于沉睡态`)
          // The order matters: the running instance has to be gone and the fuse reset before the
          // new spawn, and the state is read only after that spawn succeeded.
          await runtime.stop(key)
          runtime.resetFuse(key)
          const started = await runtime.spawn(key)
          return started.ok ? { state: runtime.stateOf(key) } : throwIpcError('INTERNAL', started.reason)
        },
        states: runtime.states,

        composerEntries: (_, folder) =>
          visibility.composerEntries(folder === undefined ? undefined : requireFolder(folder)),
        listDisabledIn: (_, folder) => preferences.disabledIn(requireFolder(folder)),
        async setDisabledIn(_, folder, key, isDisabled) {
          const disabled = requireBoolean(isDisabled, 'disabled')
          // The preference reports whether anything changed. Setting the same value twice gives
          // the same answer but pushes nothing the second time.
          if (await preferences.setDisabledIn(requireFolder(folder), requireGhost(key).key, disabled)) tellAccess()
          return { disabled }
        },
        suggestions: visibility.suggestions,
        async markUsed(_, key) {
          // The catch covers only the storing: a failure there yields an empty list, while an
          // unknown key still rejects the request.
          const ids = await preferences.noteUsed(requireGhost(key).key).catch((error) => {
            log.warn('ghost recent usage 写入失败', { error: errorText(error) })
            return []
          })
          return { ids }
        },
        readTaskConfig: (_, key) => preferences.taskConfigOf(requireGhost(key).key),
        async setTaskConfig(_, key, config) {
          // Null is let through as a value of its own; anything else has to be an object. The
          // answer is what the preferences return, not the input.
          if (config !== null) requireObject(config, 'config')
          return { config: await preferences.setTaskConfig(requireGhost(key).key, config) }
        },
        async requestTaskApproval(_, key) {
          return { granted: await deps.approveTasks(requireGhost(key)) }
        },
        withdrawTaskApproval: (_, key) => deps.forbidTasks(requireGhost(key)),

        listRestorable: builtin.restorable,
        async restoreBuiltin(_, id) {
          // Takes a ghost id rather than a key, and skips requireGhost, which would refuse a ghost
          // that is not installed.
          if (!isGhostId(id)) throwIpcError('INVALID_PARAMS', 'id must be a valid Ghost id')
          // The inner await is needed: a bare promise is truthy, so the check would pass for every
          // id.
          if (!(await builtin.isShipped(id))) throwIpcError('NOT_FOUND', `意识 ${id} 不是内置种子`)
          await builtin.restore(id)
        },
        acknowledgeRetirement: (_, key) => builtin.acknowledgeRetirement(requireGhost(key).key),
        resolveConsent(caller, answer) {
          const { requestId, confirmed } = requireObject(answer, 'answer')
          const id = requireString(requestId, 'requestId', { maxLength: 128 })
          // False for an unknown id, for another window's question and for a second answer. The
          // confirmed flag is checked before resolve runs, so a malformed answer throws and leaves
          // the question open.
          return { handled: questions.resolve(windowOf(caller), id, requireBoolean(confirmed, 'confirmed')) }
        },
      },
    }),
  )
  return {
    /** For news of their logins. */
    tellViews: tell,
    dispose: stops.dispose,
  }
}

/**
 * The assertion comes first, so a caller that fails it never gets as far as a window, a dialog or
 * a question.
 */
function windowOf(caller: Caller) {
  assertTrustedAppRendererEvent(caller)
  return caller.window
}

function requirePath(value: unknown): string {
  const file = requireString(value, 'filePath', { maxLength: MAX_PATH_CHARS })
  // A relative path would depend on the working directory of the main process, which the window
  // does not know.
  return path.isAbsolute(file) ? file : throwIpcError('INVALID_PARAMS', 'filePath must be an absolute path')
}

function requireFolder(value: unknown): string {
  const folder = requireString(value, 'workdir', { maxLength: MAX_PATH_CHARS })
  // Blank text and text with a NUL character are refused. What passes is returned as given, not
  // trimmed.
  return folder.includes('\0') || !folder.trim() ? throwIpcError('INVALID_PARAMS', 'Invalid working directory') : folder
}
