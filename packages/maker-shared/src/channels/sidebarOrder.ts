import type { TaskTag, TaskTagColor } from '../taskTags'
import { forDevices, push, request } from './define'

/** What the user has arranged of projects and pins. */
export interface SidebarSettings {
  /** Pinned projects by their keys, and pinned sessions as "session:" and their id, the first one on top. */
  readonly pinnedOrder: readonly string[]
  /** Projects that stand in the sidebar also without sessions, the latest one first. */
  readonly registeredProjectKeys: readonly string[]
  /** Removed from the sidebar, whether registered or not. */
  readonly hiddenProjectKeys: readonly string[]
  readonly projectOrder: 'activity' | 'custom'
  /** Kept while projects stand by their activity. */
  readonly manualProjectOrder: readonly string[]
}

/** Says what was done, so that a change in another window at the same time is kept, too. */
export type PinnedMutation =
  | { readonly kind: 'promote' | 'remove'; readonly entryId: string }
  /** `baseOrder`: from which the user has made the new one. */
  | { readonly kind: 'reorder'; readonly baseOrder: readonly string[]; readonly order: readonly string[] }

export interface ProjectAlias {
  readonly projectKey: string
  readonly alias: string
  readonly updatedAt: string
}

export type TaskTagCommand =
  /** All tags, and what every session has of them. */
  | { readonly action: 'list' }
  | { readonly action: 'create'; readonly name: string; readonly color: TaskTagColor }
  | {
      readonly action: 'update'
      readonly tagId: string
      /** The one that the page knows; after another change it is refused as a conflict. */
      readonly revision: number
      readonly name?: string
      readonly color?: TaskTagColor
    }
  | { readonly action: 'delete'; readonly tagId: string }
  | {
      readonly action: 'attach' | 'detach'
      readonly sessionIds: readonly string[]
      readonly tagIds: readonly string[]
    }
  | { readonly action: 'reorder'; readonly tagIds: readonly string[]; readonly expectedOrder: readonly string[] }

export interface TaskTagResult {
  readonly tags: readonly TaskTag[]
  readonly supportedColors: readonly TaskTagColor[]
  /** The sessions that the command was about. */
  readonly sessions: readonly { readonly sessionId: string; readonly tagIds: readonly string[] }[]
}

/** How the user arranges projects and sessions. */
export const sidebarOrderChannels = {
  sidebarSettings: {
    loadSnapshot: request<() => SidebarSettings>('sidebar-settings:load-snapshot'),
    savePinnedOrder: request<(mutation: PinnedMutation) => SidebarSettings>('sidebar-settings:save-pinned-order'),
    setProjectHidden: request<(projectKey: string, isHidden: boolean) => SidebarSettings>(
      'sidebar-settings:set-project-hidden',
    ),
    applySidebarProjectOrder: request<
      (order: Pick<SidebarSettings, 'projectOrder' | 'manualProjectOrder'>) => SidebarSettings
    >('sidebar-settings:apply-project-order'),
    onChanged: push<SidebarSettings>('sidebar-settings:changed'),
  },
  localDb: {
    projectAliases: {
      list: request<() => readonly ProjectAlias[]>('local-db:project-aliases:list'),
      /** An empty name gives the project its own back. */
      set: request<(name: { projectKey: string; alias: string }) => ProjectAlias | null>(
        'local-db:project-aliases:set',
      ),
      onChanged: push<readonly ProjectAlias[]>('local-db:project-aliases:changed'),
    },
    recentWorkdirs: {
      /** The keys of each project that was opened by more than one path; the folder itself comes after the links to it. */
      listLinked: request<() => readonly (readonly string[])[]>('local-db:recent-workdirs:list-linked'),
      /** An agent has added a folder to the projects. */
      onChanged: push<{ path: string }>('local-db:recent-workdirs:changed'),
    },
    taskTags: {
      /** Sessions have their tags where they live. */
      execute: request<(command: TaskTagCommand) => TaskTagResult>('local-db:task-tags:execute', forDevices),
      onChanged: push<TaskTagResult>('local-db:task-tags:changed', { topics: ['sessions'] }),
    },
  },
}
