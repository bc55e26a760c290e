import type { AgentStartOptions } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { ProcessLink } from '../shared/processLink'
import type { OpenClaude } from './openProcess'
import { toSdkEffort } from './translate'

export interface ClaudeSettingsOptions {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly link: ProcessLink<OpenClaude>
  readonly hasBackgroundWork: () => boolean
  /** A process that waits for the user's answer reads its settings afterwards. */
  readonly isHeldByQuestion: () => boolean
}

/** What the user has chosen for a conversation. The running process is told; where it can't be, the next one knows. */
export class ClaudeSettings {
  readonly #options: ClaudeSettingsOptions
  #model: string
  #providerId: string | null
  #effort: string | null
  #isFast: boolean
  #extraDirs: readonly string[]
  #writableDirs: readonly string[]

  constructor(options: ClaudeSettingsOptions) {
    const { model, providerId, effort, fastMode, extraDirs, writableDirs } = options.start
    this.#options = options
    this.#model = model
    this.#providerId = providerId ?? null
    this.#effort = effort
    this.#isFast = fastMode ?? false
    this.#extraDirs = extraDirs ?? []
    this.#writableDirs = writableDirs ?? []
  }

  get model(): string {
    return this.#model
  }

  /** For a new process. */
  get current() {
    return {
      model: this.#model,
      providerId: this.#providerId,
      effort: toSdkEffort(this.#effort),
      fastMode: this.#isFast,
      extraDirs: this.#extraDirs,
      writableDirs: this.#writableDirs,
    }
  }

  async setModel(model: string, providerId: string | null = this.#providerId): Promise<void> {
    if (model === this.#model && providerId === this.#providerId) return
    const before = { model: this.#model, providerId: this.#providerId }
    this.#model = model
    this.#providerId = providerId
    if (await this.#tell((open) => open.setModel(model, providerId))) return
    if (!this.#options.hasBackgroundWork()) return this.#options.link.markStale()
    this.#model = before.model
    this.#providerId = before.providerId
    throw new Error(
      'These models need another process, and Claude Code still works in the background. Stop that first.',
    )
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#effort = effort
    await this.change(({ connection }) =>
      connection.query.applyFlagSettings({ effortLevel: toSdkEffort(effort) ?? null }),
    )
  }

  async setFastMode(isFast: boolean): Promise<void> {
    if (isFast === this.#isFast) return
    this.#isFast = isFast
    await this.change(({ connection }) => connection.query.applyFlagSettings({ fastMode: isFast }))
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    if (dirs.join('\n') === this.#extraDirs.join('\n')) return
    this.#extraDirs = [...dirs]
    await this.#changeFolders()
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    if (dirs.join('\n') === this.#writableDirs.join('\n')) return
    this.#writableDirs = [...dirs]
    await this.#changeFolders()
  }

  /** Only a new process is told of them in words. */
  async #changeFolders(): Promise<void> {
    this.#options.link.markStale()
    await this.tellAccess()
  }

  /** What may be done unasked is another thing now, also in the turn that runs. */
  async tellAccess(): Promise<void> {
    await this.change((open) => open.setAccess({ extraDirs: this.#extraDirs, writableDirs: this.#writableDirs }))
  }

  /** Changes the running process; where that can't be done, the next turn gets another one. */
  async change(apply: (open: OpenClaude) => Promise<void>): Promise<void> {
    if (!(await this.#tell((open) => apply(open).then(() => true)))) this.#options.link.markStale()
  }

  /** False when the running process can't take it. */
  async #tell(apply: (open: OpenClaude) => Promise<boolean>): Promise<boolean> {
    const { link, log, isHeldByQuestion } = this.#options
    const open = isHeldByQuestion() ? undefined : await link.opened()
    if (!open) return true
    try {
      return await open.connection.inTime(apply(open))
    } catch (error) {
      log.warn('a setting is applied with the next process', { error: errorText(error) })
      return false
    }
  }
}
