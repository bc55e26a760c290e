import type { GitSafetySettings } from '@marnu/maker-shared/channels'
import type { Locale } from '@marnu/maker-shared/texts'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { enqueueGitRepoWrite } from '../git'
import { buildAfterEditPrompt, PLAIN_LABEL, sanitizeLabel } from './changeLabels'
import { isolateGit } from './isolatedGit'
import { LABEL_LIMIT_MS, SAVEPOINT_LIMIT_MS, SLOW_REPOSITORY_REST_MS, TURN_START_LIMIT_MS } from './limits'
import { initializeProjectGit, resolveSavepointRepoRoot } from './repositoryRoot'
import { removeSavepoints } from './savepointRefs'
import { createShadowSavepoint, relabelSavepoint } from './shadowSavepoints'
import { collectTreeDiff } from './worktreeTree'

export interface GitSnapshotCoordinatorOptions {
  readonly readSettings: () => GitSafetySettings
  /** Where the agent of the session works; null when that is not on this computer. */
  readonly findWorkingDir: (sessionId: string) => Promise<string | null>
  /** Asks a small model of the session's provider. Without it savepoints say nothing about the change. */
  readonly askUtilityModel?: (prompt: string, about: LabelRequest) => Promise<string>
  /** Of the labels. */
  readonly locale?: () => Locale
  /** Tells when the agent of a session uses a tool. Without it, a baseline that comes late is none. */
  readonly watchActions?: (onAction: (sessionId: string) => void) => void
  readonly logger: Logger
  readonly turnStartLimitMs?: number
}

interface LabelRequest {
  readonly sessionId: string
  readonly signal: AbortSignal
}

/** The message that begins a turn. */
interface TurnMessage {
  readonly clientId: string
  readonly text: string
}

interface TurnStart {
  readonly mode: GitSafetySettings['mode']
  readonly message: TurnMessage
  baseline?: Promise<void>
  commit?: string | undefined
  /** The agent may have changed files. */
  hasActed?: boolean
}

const BASELINE_LABEL = '本轮开始时的工作区基线'

/** Keeps the files of a session's repository as they are before and after each turn. Never fails a turn. */
export class GitSnapshotCoordinator {
  readonly #options: GitSnapshotCoordinatorOptions
  /** Turns that were begun, by session, oldest first. */
  readonly #started = new Map<string, TurnStart[]>()
  /** Repositories whose last baseline came too late. */
  readonly #late = new Set<string>()
  /** Until when a repository is left alone that takes too long. */
  readonly #slowUntil = new Map<string, number>()

  constructor(options: GitSnapshotCoordinatorOptions) {
    this.#options = options
    options.watchActions?.((sessionId) => {
      for (const start of this.#started.get(sessionId) ?? []) start.hasActed = true
    })
  }

  /** Resolves when the files are kept, or when that takes longer than a message should wait. */
  onTurnStart(sessionId: string, message: TurnMessage): Promise<void> {
    const start: TurnStart = { mode: this.#options.readSettings().mode, message }
    this.#started.set(sessionId, [...(this.#started.get(sessionId) ?? []), start])
    start.baseline = this.#captureTurnStart(sessionId, start).catch((error) => {
      this.#options.logger.warn('[git-snapshot] onTurnStart failed (swallowed)', { sessionId, error: errorText(error) })
    })
    return start.baseline
  }

  /** The message did not reach the agent after all. */
  onTurnAbort(sessionId: string, clientId: string): void {
    const left = this.#started.get(sessionId)?.filter(({ message }) => message.clientId !== clientId) ?? []
    this.#remember(sessionId, left)
  }

  async onTurnEnd(sessionId: string): Promise<void> {
    const [start, ...others] = this.#started.get(sessionId) ?? []
    this.#remember(sessionId, others)
    // From now on nobody tells whose changes a late baseline would hold.
    if (start) start.hasActed = true
    const mode = start?.mode ?? this.#options.readSettings().mode
    if (mode === 'off') return
    try {
      await start?.baseline
      const repoRoot = await this.#findRepository(sessionId, mode)
      if (repoRoot === undefined || this.#isResting(repoRoot)) return
      const commit = await enqueueGitRepoWrite(repoRoot, () => this.#snapshotAfterEdit(sessionId, repoRoot, start))
      if (commit) await this.#describe({ sessionId, repoRoot, commit }, start)
    } catch (error) {
      this.#options.logger.warn('[git-snapshot] onTurnEnd failed (swallowed)', { sessionId, error: errorText(error) })
    }
  }

  /** The session was deleted: git may throw away what only its savepoints held. */
  async forgetSession(sessionId: string, workingDir: string): Promise<void> {
    const repoRoot = await resolveSavepointRepoRoot(workingDir)
    if (repoRoot !== undefined) await enqueueGitRepoWrite(repoRoot, () => removeSavepoints(repoRoot, sessionId))
  }

  async #captureTurnStart(sessionId: string, start: TurnStart): Promise<void> {
    if (start.mode === 'off') return
    const { turnStartLimitMs = TURN_START_LIMIT_MS } = this.#options
    const limit = AbortSignal.timeout(turnStartLimitMs)
    const isOver = new Promise<void>((resolve) => limit.addEventListener('abort', () => resolve()))
    await Promise.race([this.#writeBaseline(sessionId, start, limit), isOver])
  }

  async #writeBaseline(sessionId: string, start: TurnStart, limit: AbortSignal): Promise<void> {
    const repoRoot = await this.#findRepository(sessionId, start.mode)
    if (repoRoot === undefined || this.#isResting(repoRoot)) return
    const { logger, watchActions } = this.#options
    const anchor = start.message.clientId
    await enqueueGitRepoWrite(repoRoot, async () => {
      // It goes on when it is late: git knows the files then, and the next one is there in time. But it is no baseline
      // once it could hold the agent's first changes.
      const isStillWanted = () => !limit.aborted || (watchActions !== undefined && !start.hasActed)
      const request = { sessionId, label: BASELINE_LABEL, meta: { kind: 'turn-start', anchor }, isStillWanted } as const
      start.commit = await createShadowSavepoint(repoRoot, request, workLimit())
    }).finally(() => this.#noteDelay(repoRoot, limit.aborted))
    if (start.commit) {
      const commit = start.commit.slice(0, 8)
      logger.info('[git-snapshot] turn-start baseline created', { sessionId, repoRoot, commit, anchor })
    } else logger.warn('[git-snapshot] turn-start baseline missing commit', { sessionId, repoRoot })
  }

  #noteDelay(repoRoot: string, isLate: boolean): void {
    if (isLate && this.#late.has(repoRoot)) this.#slowUntil.set(repoRoot, Date.now() + SLOW_REPOSITORY_REST_MS)
    if (isLate) this.#late.add(repoRoot)
    else this.#late.delete(repoRoot)
  }

  #snapshotAfterEdit(sessionId: string, repoRoot: string, start: TurnStart | undefined): Promise<string | undefined> {
    const baselineCommit = start?.commit
    const meta = {
      kind: 'turn-end',
      ...(start && { anchor: start.message.clientId }),
      ...(baselineCommit && { baselineCommit }),
    } as const
    const request = { sessionId, label: PLAIN_LABEL, meta, ...(baselineCommit && { unlessSameAs: baselineCommit }) }
    return createShadowSavepoint(repoRoot, request, workLimit())
  }

  /** Says in the savepoint what the turn did. The repository is free for others while a model thinks about that. */
  async #describe(
    { sessionId, repoRoot, commit }: { readonly sessionId: string; readonly repoRoot: string; readonly commit: string },
    start: TurnStart | undefined,
  ): Promise<void> {
    const { askUtilityModel, locale, logger } = this.#options
    if (!askUtilityModel) return
    try {
      const diff = await collectTreeDiff(await isolateGit(repoRoot, workLimit()), start?.commit, commit)
      const prompt = buildAfterEditPrompt({ diff, userPrompt: start?.message.text, locale: locale?.() })
      const signal = AbortSignal.timeout(LABEL_LIMIT_MS)
      const label = sanitizeLabel(await untilAborted(askUtilityModel(prompt, { sessionId, signal }), signal))
      if (label) await enqueueGitRepoWrite(repoRoot, () => relabelSavepoint(repoRoot, { sessionId, commit, label }))
    } catch (error) {
      logger.info('[git-snapshot] no label for a change', { error: errorText(error) })
    }
  }

  async #findRepository(sessionId: string, mode: GitSafetySettings['mode']): Promise<string | undefined> {
    const folder = await this.#options.findWorkingDir(sessionId)
    if (folder === null) return undefined
    const repoRoot = await resolveSavepointRepoRoot(folder)
    if (repoRoot !== undefined || mode !== 'all-projects') return repoRoot
    await initializeProjectGit(folder)
    return resolveSavepointRepoRoot(folder)
  }

  #isResting(repoRoot: string): boolean {
    return Date.now() < (this.#slowUntil.get(repoRoot) ?? 0)
  }

  #remember(sessionId: string, started: TurnStart[]): void {
    if (started.length > 0) this.#started.set(sessionId, started)
    else this.#started.delete(sessionId)
  }
}

const workLimit = () => ({ signal: AbortSignal.timeout(SAVEPOINT_LIMIT_MS) })
