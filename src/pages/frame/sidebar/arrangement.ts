import type { PinnedMutation, SidebarSettings, TaskTagCommand, TaskTagResult } from '@marnu/maker-shared/channels'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import { normalizeTaskTags, type TaskTag } from '@marnu/maker-shared/taskTags'
import { bridgeOfDevice, followSessionsOf, hostBridge, sessionPlaces, withEachComputer } from '../../host'
import { createPageLogger } from '../../log'
import { sessionStore } from '../../stores/sessions'
import { Store } from '../../ui/Store'
import { projectKeyOf } from './projectKeyOf'

const log = createPageLogger('renderer/sidebar')

export interface ArrangementState extends SidebarSettings {
  /** False until the host has answered, with what there is or with a failure. */
  readonly isLoaded: boolean
  /** The keys of each project that has several, because links lead to its folder. */
  readonly linkedProjects: readonly (readonly string[])[]
  /** The user's names of projects, by comparison key. */
  readonly aliases: ReadonlyMap<string, string>
  readonly tags: readonly TaskTag[]
  /** Other computers keep the tags of their sessions themselves. */
  readonly tagsElsewhere: ReadonlyMap<string, readonly TaskTag[]>
  /** The tags of each session that has any. */
  readonly tagIds: ReadonlyMap<string, readonly string[]>
}

export const NOTHING_ARRANGED: ArrangementState = {
  isLoaded: false,
  pinnedOrder: [],
  registeredProjectKeys: [],
  hiddenProjectKeys: [],
  projectOrder: 'activity',
  manualProjectOrder: [],
  linkedProjects: [],
  aliases: new Map(),
  tags: [],
  tagsElsewhere: new Map(),
  tagIds: new Map(),
}

type Host = Pick<typeof hostBridge, 'sidebarSettings' | 'localDb'>
type Aliases = Awaited<ReturnType<Host['localDb']['projectAliases']['list']>>

/** How the owner has arranged projects and sessions. The host keeps it, so that all windows show the same. */
class Arrangement extends Store<ArrangementState> {
  readonly #host: Host

  constructor(host: Host) {
    super(NOTHING_ARRANGED)
    this.#host = host
  }

  /** Reads it and keeps it in step until the answer is called. */
  start(): () => void {
    const { sidebarSettings, localDb } = this.#host
    let isOver = false
    /** The folders whose links were followed for a new session. */
    const followed = new Set<string>()
    // The list doesn't wait for it: few have such projects, and a disk can be slow.
    const readLinks = () =>
      localDb.recentWorkdirs.listLinked().then(
        (linkedProjects) => {
          if (!isOver) this.#change({ linkedProjects })
        },
        (failure: unknown) => {
          followed.clear()
          log.warn('links to projects are unknown', failure)
        },
      )
    let links = readLinks()
    const stops = [
      sidebarSettings.onChanged((settings) => this.#change(settings)),
      localDb.projectAliases.onChanged((aliases) => this.#takeAliases(aliases)),
      localDb.recentWorkdirs.onChanged(() => {
        links = readLinks()
      }),
      localDb.taskTags.onChanged((result) => this.#takeTags(result)),
      withEachComputer((deviceId) => this.#followTagsOf(deviceId)),
      // Who starts something in a project wants to see it. What schedules, teams and imports make there is no such wish.
      localDb.sessionsPush.onCreated(({ session }) => {
        if (session.workspaceKind !== 'project') return
        const isOfUser = sessionStore.getSnapshot(session.id).historyLoaded
        const folder = projectFolderOf(session.workingDir)
        if (!followed.has(folder)) links = readLinks()
        followed.add(folder)
        void links.then(() => {
          if (isOver || !isOfUser) return
          const identity = projectKeyComparisonKey(projectKeyOf(session.workingDir, this.getSnapshot()) ?? '')
          const hidden = this.getSnapshot().hiddenProjectKeys.find((key) => projectKeyComparisonKey(key) === identity)
          if (hidden) this.hideProject(hidden, false).catch(() => {}) // the menu of the sidebar has it, too
        })
      }),
    ]
    const reads = [
      sidebarSettings.loadSnapshot().then((settings) => () => this.#change(settings)),
      localDb.projectAliases.list().then((aliases) => () => this.#takeAliases(aliases)),
      localDb.taskTags.execute({ action: 'list' }).then((result) => () => this.#takeTags(result)),
    ]
    void Promise.allSettled(reads).then((answers) => {
      if (isOver) return
      for (const answer of answers) {
        if (answer.status === 'fulfilled') answer.value()
        else log.warn('a part of the arrangement was not read', answer.reason)
      }
      this.#change({ isLoaded: true })
    })
    return () => {
      isOver = true
      for (const stop of stops) stop()
      this.replace(NOTHING_ARRANGED)
    }
  }

  readonly changePins = async (mutation: PinnedMutation): Promise<void> =>
    this.#change(await this.#host.sidebarSettings.savePinnedOrder(mutation))

  readonly orderProjects = async (
    order: Pick<SidebarSettings, 'projectOrder' | 'manualProjectOrder'>,
  ): Promise<void> => {
    // A project stays where it was dropped while the host writes it down.
    const { projectOrder, manualProjectOrder } = this.getSnapshot()
    this.#change(order)
    try {
      this.#change(await this.#host.sidebarSettings.applySidebarProjectOrder(order))
    } catch (failure) {
      this.#change({ projectOrder, manualProjectOrder })
      throw failure
    }
  }

  readonly hideProject = async (projectKey: string, isHidden: boolean): Promise<void> =>
    this.#change(await this.#host.sidebarSettings.setProjectHidden(projectKey, isHidden))

  readonly nameProject = async (projectKey: string, alias: string): Promise<void> => {
    await this.#host.localDb.projectAliases.set({ projectKey, alias })
  }

  readonly changeTags = async (command: TaskTagCommand, deviceId?: string): Promise<TaskTagResult> => {
    const { localDb } = deviceId ? bridgeOfDevice(deviceId) : this.#host
    const result = await localDb.taskTags.execute(command)
    this.#takeTags(result, deviceId)
    return result
  }

  #followTagsOf(deviceId: string): () => void {
    const { taskTags } = bridgeOfDevice(deviceId).localDb
    let isOver = false
    const take = (result: TaskTagResult) => {
      if (!isOver) this.#takeTags(result, deviceId)
    }
    const stops = [
      taskTags.onChanged(take),
      followSessionsOf(deviceId, () => {
        taskTags
          .execute({ action: 'list' })
          .then(take, (failure: unknown) => log.info('the tags of another computer are unknown', failure))
      }),
    ]
    return () => {
      isOver = true
      for (const stop of stops) stop()
      // Nothing is left that could have them: else a list that is narrowed by them stays empty.
      const tagsElsewhere = new Map(this.getSnapshot().tagsElsewhere)
      tagsElsewhere.delete(deviceId)
      this.#change({ tagsElsewhere })
    }
  }

  #change(change: Partial<ArrangementState>): void {
    this.replace({ ...this.getSnapshot(), ...change })
  }

  #takeAliases(aliases: Aliases): void {
    this.#change({
      aliases: new Map(aliases.map(({ projectKey, alias }) => [projectKeyComparisonKey(projectKey), alias])),
    })
  }

  #takeTags({ tags, sessions }: TaskTagResult, deviceId?: string): void {
    const { tagIds: known, tagsElsewhere } = this.getSnapshot()
    const tagIds = new Map(known)
    for (const session of sessions) {
      if (deviceId && !sessionPlaces.claim(deviceId, session.sessionId)) continue
      if (session.tagIds.length) tagIds.set(session.sessionId, session.tagIds)
      else tagIds.delete(session.sessionId)
    }
    this.#change(
      deviceId
        ? { tagIds, tagsElsewhere: new Map(tagsElsewhere).set(deviceId, normalizeTaskTags(tags)) }
        : { tagIds, tags },
    )
  }
}

type KnownTags = Pick<ArrangementState, 'tags' | 'tagsElsewhere'>

/** Those that the sessions of a computer can have. */
export const tagsOn = ({ tags, tagsElsewhere }: KnownTags, deviceId: string | undefined): readonly TaskTag[] =>
  deviceId ? (tagsElsewhere.get(deviceId) ?? []) : tags

/** Those of all computers. The ones that everybody has are the same everywhere. */
export function allTags({ tags, tagsElsewhere }: KnownTags): readonly TaskTag[] {
  const ids = new Set(tags.map(({ id }) => id))
  const others = [...tagsElsewhere.values()].flat().filter(({ id }) => !ids.has(id) && ids.add(id))
  return others.length ? [...tags, ...others] : tags
}

export const arrangement = new Arrangement(hostBridge)
