import type { GitSafetySettings } from '@marnu/maker-shared/channels'
import type { Locale } from '@marnu/maker-shared/texts'
import { errorText } from '../../foundation/errorCode'
import type { TurnFiles } from '../../foundation/turnFiles'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { enqueueGitRepoWrite } from '../git'
import { buildAfterEditPrompt, PLAIN_LABEL, sanitizeLabel } from './changeLabels'
import { haveChangedSince } from './filePlaces'
import { isolateGit } from './isolatedGit'
import { LABEL_LIMIT_MS, SAVEPOINT_LIMIT_MS, SLOW_REPOSITORY_REST_MS, TURN_START_LIMIT_MS } from './limits'
import {
  findProjectRepository,
  initializeProjectGit,
  type ProjectRepository,
  resolveSavepointRepoRoot,
} from './repositoryRoot'
import { refOf, removeSavepoints } from './savepointRefs'
import { createShadowSavepoint, keepForTurn, relabelSavepoint, type ShadowSavepoint } from './shadowSavepoints'
import { type KeptTurn, readTurnFiles } from './turnFiles'
import { collectTreeDiff, type KeptFiles } from './worktreeTree'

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
  readonly startedAt: number
  before?: ShadowSavepoint | undefined
  /** The agent may have changed files. */
  hasActed?: boolean
}

interface EndedTurn {
  readonly anchor: string
  readonly kept: Promise<KeptTurn | undefined>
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
  /** By session: the turn that has ended last. */
  readonly #ended = new Map<string, EndedTurn>()

  constructor(options: GitSnapshotCoordinatorOptions) {
    this.#options = options
    options.watchActions?.((sessionId) => {
      for (const start of this.#started.get(sessionId) ?? []) start.hasActed = true
    })
  }

  /** Resolves when the files are kept, or when that takes longer than a message should wait. */
  onTurnStart(sessionId: string, message: TurnMessage): Promise<void> {
    const start: TurnStart = { mode: this.#options.readSettings().mode, message, startedAt: Date.now() }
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
    const kept = this.#keepEnd(sessionId, mode, start).catch((error) => {
      this.#options.logger.warn('[git-snapshot] onTurnEnd failed (swallowed)', { sessionId, error: errorText(error) })
    })
    if (!start) return void (await kept)
    this.#ended.set(sessionId, { anchor: start.message.clientId, kept: kept.then((turn) => turn ?? undefined) })
    const turn = await kept
    if (turn) await this.#describe(sessionId, turn, start)
  }

  /** What the session's last turn has changed in its repository; undefined when nobody has kept the files. */
  async readTurnFiles(sessionId: string, anchor: string): Promise<TurnFiles | undefined> {
    const ended = this.#ended.get(sessionId)
    const turn = ended?.anchor === anchor ? await ended.kept : undefined
    return turn && readTurnFiles(turn)
  }

  /** The session was deleted: git may throw away what only its savepoints held. */
  async forgetSession(sessionId: string, workingDir: string): Promise<void> {
    this.#ended.delete(sessionId)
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
    const repository = await this.#findRepository(sessionId, start.mode)
    if (!repository || this.#isResting(repository.root)) return
    const { root: repoRoot, isLinked } = repository
    const { logger, watchActions } = this.#options
    const anchor = start.message.clientId
    const sentAt = start.startedAt + (this.#options.turnStartLimitMs ?? TURN_START_LIMIT_MS)
    await enqueueGitRepoWrite(repoRoot, async () => {
      // It goes on when it is late: git knows the files then, and the next one is there in time. But it is no baseline
      // once it could hold the agent's first changes.
      const isStillWanted = async ({ changed }: KeptFiles) => {
        if (!limit.aborted) return true
        // Some agents tell of a command only when it has run.
        return watchActions !== undefined && !start.hasActed && !(await haveChangedSince(repoRoot, changed, sentAt))
      }
      const request = { sessionId, label: BASELINE_LABEL, meta: { kind: 'turn-start', anchor }, isStillWanted } as const
      const before = isLinked
        ? await keepForTurn(repoRoot, workLimit())
        : await createShadowSavepoint(repoRoot, request, workLimit())
      if (before && (!isLinked || (await isStillWanted(before)))) start.before = before
    }).finally(() => this.#noteDelay(repoRoot, limit.aborted))
    if (start.before?.commit) {
      const commit = start.before.commit.slice(0, 8)
      logger.info('[git-snapshot] turn-start baseline created', { sessionId, repoRoot, commit, anchor })
    } else if (!isLinked) logger.warn('[git-snapshot] turn-start baseline missing commit', { sessionId, repoRoot })
  }

  #noteDelay(repoRoot: string, isLate: boolean): void {
    if (isLate && this.#late.has(repoRoot)) this.#slowUntil.set(repoRoot, Date.now() + SLOW_REPOSITORY_REST_MS)
    if (isLate) this.#late.add(repoRoot)
    else this.#late.delete(repoRoot)
  }

  async #keepEnd(
    sessionId: string,
    mode: GitSafetySettings['mode'],
    start: TurnStart | undefined,
  ): Promise<KeptTurn | undefined> {
    if (mode === 'off') return undefined
    await start?.baseline
    const repository = await this.#findRepository(sessionId, mode)
    if (!repository || this.#isResting(repository.root)) return undefined
    const { root: repoRoot, isLinked } = repository
    const before = start?.before
    if (isLinked && !before) return undefined
    const after = await enqueueGitRepoWrite(repoRoot, () =>
      isLinked ? keepForTurn(repoRoot, workLimit()) : this.#snapshotAfterEdit(sessionId, repoRoot, start),
    )
    return start && before && after && { repoRoot, startedAt: start.startedAt, before, after }
  }

  #snapshotAfterEdit(
    sessionId: string,
    repoRoot: string,
    start: TurnStart | undefined,
  ): Promise<ShadowSavepoint | undefined> {
    const baselineCommit = start?.before?.commit
    const meta = {
      kind: 'turn-end',
      ...(start && { anchor: start.message.clientId }),
      ...(baselineCommit && { baselineCommit }),
    } as const
    // A turn that has begun by itself has no baseline. What lies there can be in the newest savepoint already.
    const unlessSameAs = baselineCommit ?? refOf(sessionId)
    return createShadowSavepoint(repoRoot, { sessionId, label: PLAIN_LABEL, meta, unlessSameAs }, workLimit())
  }

  /** Says in the savepoint what the turn did. The repository is free for others while a model thinks about that. */
  async #describe(sessionId: string, { repoRoot, before, after }: KeptTurn, { message }: TurnStart): Promise<void> {
    const { askUtilityModel, locale, logger } = this.#options
    if (!askUtilityModel || !before.commit || !after.commit) return
    const { commit } = after
    try {
      const diff = await collectTreeDiff(await isolateGit(repoRoot, workLimit()), before.commit, commit)
      const prompt = buildAfterEditPrompt({ diff, userPrompt: message.text, locale: locale?.() })
      const signal = AbortSignal.timeout(LABEL_LIMIT_MS)
      const label = sanitizeLabel(await untilAborted(askUtilityModel(prompt, { sessionId, signal }), signal))
      if (label) await enqueueGitRepoWrite(repoRoot, () => relabelSavepoint(repoRoot, { sessionId, commit, label }))
    } catch (error) {
      logger.info('[git-snapshot] no label for a change', { error: errorText(error) })
    }
  }

  async #findRepository(sessionId: string, mode: GitSafetySettings['mode']): Promise<ProjectRepository | undefined> {
    const folder = await this.#options.findWorkingDir(sessionId)
    if (folder === null) return undefined
    const repository = await findProjectRepository(folder)
    if (repository || mode !== 'all-projects') return repository
    await initializeProjectGit(folder)
    return findProjectRepository(folder)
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
